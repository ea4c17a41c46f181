// Delivers one mail over SMTP. The three steps are those that an operator can set right separately:
//
//   SmtpSession session(server);
//   TRY(session.Connect(context.WithTimeout(10s)));
//   TRY(session.LogIn(context));
//   TRY(session.Deliver(context, mail));
//
// Destroying the session takes leave of the server, for a second at most, and closes the connection. No error
// holds the password.
#pragma once

#include "net/client_stream.h"

namespace notify {

struct SmtpServer {
  std::string Host;
  std::uint16_t Port = 587;
  // "tls", or "starttls" to use TLS if the server offers it. So does "none", but it accepts any certificate
  // unless a password goes to another machine.
  std::string Security = "starttls";
  std::string Username;  // logs in only with both name and password
  std::string Password;

  bool operator==(const SmtpServer&) const = default;
};

struct Mail {
  std::string From;  // the bare address
  std::vector<std::string> To;
  std::string Message;  // headers and body
};

struct RefusedRecipient {
  std::string Address;
  std::string Reason;  // in the server's words, behind its code

  // Whether the server will refuse him again.
  bool IsForGood() const { return Reason.starts_with('5'); }
};

class SmtpSession {
 public:
  explicit SmtpSession(SmtpServer server) : server_(std::move(server)) {}
  ~SmtpSession();

  // Connects, including the TLS handshake with "tls".
  Result<void> Connect(const Context& context);

  // Exchanges greetings and sends name and password, but never in clear text to another machine. Fails with
  // InVain if the server refuses them for good: many lock an account after a few wrong passwords.
  Result<void> LogIn(const Context& context);

  // Returns the recipients that the server refuses. The others get the mail, if there are any. Fails with
  // InVain if the server refuses the sender for good, and with Unwanted if it refuses this mail.
  Result<std::vector<RefusedRecipient>> Deliver(const Context& context, const Mail& mail);

 private:
  struct Reply {
    int Code = 0;
    std::vector<std::string> Lines;  // without the code
  };

  Result<Reply> greet(const Context& context);
  Result<void> handOver(const Context& context, const std::string& message);
  Result<void> authenticate(const Context& context);
  Result<void> askSecretly(const Context& context, const std::string& command, const std::string& secret,
                           int wanted);
  Result<Reply> ask(const Context& context, std::string_view line, int wanted = 2);
  Result<void> send(const Context& context, const std::string& bytes);
  Result<Reply> readReply(const Context& context, int wanted);
  Result<std::string> readLine(const Context& context);
  Error lose(Error error);
  bool offers(std::string_view extension) const;
  bool offersLogin(std::string_view mechanism) const;

  const SmtpServer server_;
  std::optional<net::ClientStream> stream_;
  bool isLost_ = false;
  std::string received_;
  std::vector<std::string> extensions_;
};

}  // namespace notify
