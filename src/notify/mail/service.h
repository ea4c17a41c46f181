// Sends HTML mails as the settings say, which are read for each mail. Thread-safe: mails don't wait for one
// another.
#pragma once

#include "base/threads/guarded.h"
#include "notify/mail/smtp.h"
#include "store/panel/settings.h"

namespace notify {

// The outcome of a test mail, as the settings page shows it.
struct MailTest {
  bool Success = false;
  std::string Stage;  // "connect", "auth" or "send"
  std::string Msg;  // the id of a text, without "pages.settings."
  std::vector<std::string> Refused;  // recipients, each with the server's reason

  static std::span<const Field> Fields();
};

class EmailService {
 public:
  EmailService(const store::Settings& settings, Clock clock)
      : settings_(settings), clock_(std::move(clock)) {}

  // Succeeds if the server takes the mail for any recipient; the log names the others. Fails with InVain if
  // it refuses them all, the login or the sender for good, and with Unwanted if it refuses this mail. Takes
  // at most 30 s.
  Result<void> Send(const Context& context, const std::vector<std::string>& recipients,
                    const std::string& subject, const std::string& html) const;

  // Sends a test mail in the same way as others, and tells in which stage it failed. The cause goes to the
  // log. Takes at most 35 s.
  MailTest TestConnection(const Context& context) const;

  // Returns why the last mail didn't leave, unless the server or the login has been changed since. If it did,
  // returns which of the operator's recipients the server has refused for good when they were tried last,
  // with its reasons, or "".
  std::string Trouble() const;

 private:
  struct Failure {
    SmtpServer Server;
    std::string Reason;  // "" after a success
  };

  void note(const std::vector<std::string>& tried, const std::vector<RefusedRecipient>& refused) const;

  const store::Settings& settings_;
  const Clock clock_;
  mutable Guarded<Failure> failure_;
  mutable Guarded<std::map<std::string, std::string>> refusals_;  // for good, by address
};

}  // namespace notify
