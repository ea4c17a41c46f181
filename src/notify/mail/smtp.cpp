/*
 * Speaks the client's side of SMTP over one connection. Commands go through ask, which writes a
 * line and lets readReply gather the answer from the lines that readLine cuts out of received_.
 * LogIn fills extensions_, on which Deliver relies, so Connect, LogIn and Deliver must run in this
 * order. The kind Refused marks a plain no from the server, after which the dialogue can go on.
 * When reading, writing or a TLS handshake fails, lose marks the connection, and the destructor
 * then skips its farewell.
 */
#include "notify/mail/smtp.h"

#include <cassert>

#include "base/encoding/encoding.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/dial.h"
#include "notify/outbox.h"

namespace notify {
namespace {

constexpr std::chrono::seconds longestLeave(1);
constexpr std::size_t longestReplyLine = 8 << 10;
// Together with the limit on a line, this bounds the memory that one reply can take.
constexpr std::size_t mostLines = 100;

// The server has answered with another code than that of success.
constexpr ErrorKind Refused;

// Only these exact spellings count. Another loopback address is treated as a remote machine, which
// is the stricter case.
bool isLoopback(std::string_view host) { return host == "localhost" || host == "127.0.0.1" || host == "::1"; }

// Where char is signed, bytes from 128 up are negative and would pass without the cast.
bool isAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 128; });
}

// Ends each line with CR LF and doubles the dots that begin one, as a line with a single dot ends the mail.
// A lone CR counts as a line's end too, since some servers take it for one.
std::string transparent(std::string_view message) {
  std::string text;
  for (std::size_t i = 0; i < message.size(); ++i) {
    const char c = message[i];
    // Looks at the output, where each kind of line end is already CR LF, so a dot after a lone CR
    // is doubled too: a CR . CR b becomes a CR LF .. CR LF b CR LF.
    if (c == '.' && (text.empty() || text.ends_with('\n'))) text += '.';
    if (c == '\r' && i + 1 < message.size() && message[i + 1] == '\n') ++i;
    if (c == '\r' || c == '\n') text += "\r\n";
    else text += c;
  }
  // The dot that handOver appends ends the mail only if it stands on a line of its own.
  if (!text.ends_with("\r\n")) text += "\r\n";
  return text;
}

}  // namespace

SmtpSession::~SmtpSession() {
  // Uses a fresh context, as the caller's may have ended by now. On a lost connection there is
  // nobody to answer.
  if (stream_ && !isLost_) std::ignore = ask(Context().WithTimeout(longestLeave), "QUIT");
}

Result<void> SmtpSession::Connect(const Context& context) {
  if (server_.Security != "tls" && server_.Security != "starttls" && server_.Security != "none")
    return Fail("unknown SMTP encryption type: {}", server_.Security);
  auto socket = net::Dial(context, server_.Host, server_.Port, net::Reach::Private);
  if (!socket && socket.error().Is(Expired)) return FailAs(Expired, "connection timeout");
  if (!socket) return Wrap(socket.error(), "dial {}", server_.Host);
  stream_.emplace(*std::move(socket));
  if (server_.Security != "tls") return {};
  if (const auto session = stream_->StartTls(context, {.Host = server_.Host}); !session)
    return tl::unexpected(lose(session.error()));
  return {};
}

Result<void> SmtpSession::LogIn(const Context& context) {
  assert(stream_);
  // The server speaks first. If its greeting were left unread, each later reply would be taken for
  // the answer to the command before.
  TRY(readReply(context, 2));
  extensions_ = TRY(greet(context)).Lines;
  const bool logsIn = !server_.Username.empty() && !server_.Password.empty();
  if (server_.Security != "tls" && offers("STARTTLS")) {
    TRY(ask(context, "STARTTLS"));
    received_.clear();  // whatever came in clear text with the reply is not the server's word
    const bool needsTrust = server_.Security == "starttls" || (logsIn && !isLoopback(server_.Host));
    const net::TlsOffer offer{.Host = server_.Host, .AnyCertificate = !needsTrust};
    if (const auto session = stream_->StartTls(context, offer); !session)
      return tl::unexpected(lose(session.error()));
    // What the server offered before TLS no longer counts, and many servers offer AUTH only now.
    extensions_ = TRY(greet(context)).Lines;
  }
  return logsIn ? authenticate(context) : Result<void>();
}

Result<std::vector<RefusedRecipient>> SmtpSession::Deliver(const Context& context, const Mail& mail) {
  assert(!extensions_.empty());  // what LogIn has read
  std::string options = offers("8BITMIME") ? " BODY=8BITMIME" : "";
  // Only addresses beyond ASCII need this option; the message itself is not looked at.
  if (!isAscii(mail.From + Join(mail.To, "")) && offers("SMTPUTF8")) options += " SMTPUTF8";
  TRY(ask(context, fmt::format("MAIL FROM:<{}>{}", mail.From, options)));
  std::vector<RefusedRecipient> refused;
  for (const std::string& address : mail.To) {
    const auto taken = ask(context, fmt::format("RCPT TO:<{}>", address));
    if (taken) continue;
    // Only a refusal leaves the dialogue in step. A lost connection, or an address with a line
    // break, ends the whole delivery.
    if (!taken.error().Is(Refused)) return tl::unexpected(taken.error());
    refused.push_back({address, taken.error().Text});
  }
  // DATA makes no sense without a recipient. An empty list of recipients also ends here, with
  // nothing sent.
  if (refused.size() == mail.To.size()) return refused;
  if (auto taken = handOver(context, mail.Message); !taken) {
    // A permanent refusal at this point concerns the content. As InVain it would make the outbox
    // drop all that waits for the recipient, as Unwanted it costs only this alert.
    if (taken.error().Is(InVain)) taken.error().Kinds = {&Unwanted};
    return tl::unexpected(taken.error());
  }
  return refused;
}

Result<void> SmtpSession::handOver(const Context& context, const std::string& message) {
  // The server answers DATA with 354, and the text may follow only after that. The 2xx after the
  // final dot means that it has taken the mail.
  TRY(ask(context, "DATA", 3));
  TRY(send(context, transparent(message) + ".\r\n"));
  TRY(readReply(context, 2));
  return {};
}

Result<SmtpSession::Reply> SmtpSession::greet(const Context& context) {
  // A server that doesn't know EHLO gets the older HELO. A successful reply has at least one line,
  // on which the assert in Deliver counts.
  auto reply = ask(context, "EHLO localhost");
  if (reply || context.Ended()) return reply;
  return ask(context, "HELO localhost");
}

Result<void> SmtpSession::authenticate(const Context& context) {
  // Checked before any login command, and true after either way of starting TLS.
  if (!stream_->OverTls() && !isLoopback(server_.Host))
    return Fail("the password is not sent over an unencrypted connection");
  if (!offers("AUTH")) return Fail("the server offers no login");
  // Large providers offer nothing but LOGIN.
  if (offersLogin("LOGIN") && !offersLogin("PLAIN")) {
    // The server asks for name and password in turn, each with a 3xx reply, and closes with 2xx.
    TRY(ask(context, "AUTH LOGIN", 3));
    TRY(askSecretly(context, "", Base64Encode(server_.Username), 3));
    return askSecretly(context, "", Base64Encode(server_.Password), 2);
  }
  // A literal "\0" would make an empty string. PLAIN puts a NUL before the name and before the
  // password: u and p give the bytes 0 u 0 p, in Base64 AHUAcA==.
  const std::string nul(1, '\0');
  return askSecretly(context, "AUTH PLAIN ", Base64Encode(nul + server_.Username + nul + server_.Password),
                     2);
}

// Some servers repeat a command that they refuse.
Result<void> SmtpSession::askSecretly(const Context& context, const std::string& command,
                                      const std::string& secret, int wanted) {
  const auto reply = ask(context, command + secret, wanted);
  if (reply) return {};
  Error error = reply.error();
  // Keeps the code and the error's kinds: a 535 that echoes the secret becomes "535 login refused"
  // and still counts as InVain.
  if (error.Text.contains(secret)) error.Text = error.Text.substr(0, 3) + " login refused";
  return tl::unexpected(std::move(error));
}

Result<SmtpSession::Reply> SmtpSession::ask(const Context& context, std::string_view line, int wanted) {
  // Without this check, an address with a line break could add a command of its own.
  if (line.find_first_of("\r\n") != line.npos) return Fail("an address holds a line break");
  TRY(send(context, std::string(line) + "\r\n"));
  return readReply(context, wanted);
}

Result<void> SmtpSession::send(const Context& context, const std::string& bytes) {
  if (const auto sent = stream_->Write(context, bytes); !sent) return tl::unexpected(lose(sent.error()));
  return {};
}

// `wanted` is the first digit of the code that means success.
Result<SmtpSession::Reply> SmtpSession::readReply(const Context& context, int wanted) {
  Reply reply;
  for (bool goesOn = true; goesOn;) {
    const std::string line = TRY(readLine(context));
    reply.Code = static_cast<int>(ParseInteger(line.substr(0, 3)).value_or(0));
    if (reply.Code < 100 || reply.Lines.size() == mostLines) return Fail("not an SMTP server");
    // A hyphen behind the code announces another line: "250-STARTTLS" goes on, "250 OK" ends the
    // reply. Code keeps that of the last line.
    goesOn = line.size() > 3 && line[3] == '-';
    reply.Lines.push_back(line.size() > 4 ? line.substr(4) : "");
  }
  if (reply.Code / 100 == wanted) return reply;
  auto refusal = FailAs(Refused, "{} {}", reply.Code, Join(reply.Lines, " "));
  // 550 is final and gets InVain as well, 451 remains a mere refusal that may pass later.
  if (reply.Code / 100 == 5) refusal.value().Kinds.push_back(&InVain);
  return refusal;
}

Result<std::string> SmtpSession::readLine(const Context& context) {
  std::size_t end;
  while ((end = received_.find('\n')) == received_.npos) {
    if (received_.size() > longestReplyLine) return Fail("not an SMTP server");
    const auto more = stream_->Read(context);
    if (!more) return tl::unexpected(lose(more.error()));
    // An empty read means that the server has closed the connection. The settings page recognizes
    // this text.
    if (more->empty()) return Fail("EOF");
    received_ += *more;
  }
  // Trim also takes the CR. Bytes behind the line stay in received_ for the next call.
  const std::string line = Trim(std::string_view(received_).substr(0, end));
  received_.erase(0, end + 1);
  return line;
}

// Returns the error in readable words. A server that waits for TLS says nothing, so the port helps to tell
// what is wrong.
Error SmtpSession::lose(Error error) {
  isLost_ = true;
  if (!error.Is(Expired)) return error;
  if (stream_->OverTls()) return Error{"timeout: the server is silent", {&Expired}};
  return Error{fmt::format("timeout: {} is silent", JoinHostPort(server_.Host, server_.Port)), {&Expired}};
}

bool SmtpSession::offers(std::string_view extension) const {
  return std::ranges::any_of(extensions_, [&](const std::string& line) {
    // Only the first word names the extension, so "AUTH PLAIN LOGIN" offers AUTH.
    return EqualIgnoringCase(Split(line, ' ').front(), extension);
  });
}

bool SmtpSession::offersLogin(std::string_view mechanism) const {
  return std::ranges::any_of(extensions_, [&](const std::string& line) {
    const std::vector<std::string> words = Split(line, ' ');
    return EqualIgnoringCase(words.front(), "AUTH") &&
           std::ranges::any_of(words, [&](const auto& word) { return EqualIgnoringCase(word, mechanism); });
  });
}

}  // namespace notify
