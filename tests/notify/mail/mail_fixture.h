// A real SMTP server on 127.0.0.1 and 127.0.0.2, Debian's aiosmtpd. It accepts the login "me" with the
// password "secret" and relays nothing for addresses that begin with "refused". Those that begin with "late"
// are greylisted.
#pragma once

#include <condition_variable>

#include "base/process/child_process.h"
#include "net/certificates.h"
#include "support/ports.h"
#include "support/temporary_folder.h"

namespace test {

class MailServer {
 public:
  enum Security { Plain, Upgrades, Tls };
  enum Login { AnyMechanism, OnlyLogin };

  struct Mail {
    bool OverTls = false;
    std::string Login;  // "" if the client has not logged in
    std::string From;
    std::string To;  // all recipients
    std::string Headers;  // "Name: value" lines as a mail program shows them
    std::string Body;
  };

  explicit MailServer(Security security, Login login = AnyMechanism);

  // Waits up to 30 s for the next mail.
  Mail Next();

  const std::int64_t Port = FreePort();
  const net::KeyPair Certificate = net::SelfSigned({"localhost", "127.0.0.1"}).value();

 private:
  const TemporaryFolder folder_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> lines_;
  std::unique_ptr<ChildProcess> process_;
};

}  // namespace test
