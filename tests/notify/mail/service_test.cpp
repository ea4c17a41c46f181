/*
 * Drives EmailService against real and scripted SMTP servers and checks what arrives, how a
 * failure is worded and whether it is worth another try. MailServer covers logins, TLS and refused
 * recipients; SmallServer, mostly with `speak`, plays chosen answers up to a chosen step. The
 * fixture keeps one service for a whole test while Set changes the settings beneath it, so its
 * later answers also show what it remembers of earlier failures.
 */
#include "notify/mail/service.h"

#include <future>

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "notify/mail/mail_fixture.h"
#include "notify/outbox.h"
#include "notify/settings_fixture.h"
#include "support/small_server.h"
#include "support/trusted_certificate.h"

namespace {

using namespace std::chrono_literals;
using test::MailServer;
using test::Peer;
using testing::HasSubstr;
using testing::StartsWith;

class EmailServiceTest : public testing::Test {
 protected:
  void Set(const store::Settings::Texts& texts) { stored.Set(texts); }
  void SetServer(std::int64_t port, const char* security, const char* host = "127.0.0.1") {
    Set({{"smtpHost", host}, {"smtpPort", std::to_string(port)}, {"smtpEncryptionType", security}});
  }

  std::string Test() const { return told(service.TestConnection({})); }
  std::string Send() const {
    // Send takes its recipients as an argument, so the setting is split here. The fixture's value,
    // with its stray blanks and commas, yields just ann and bob.
    const std::vector<std::string> all = CommaList(stored.Settings.GetString("smtpTo").value());
    const auto sent = service.Send({}, all, "subject", "<p>text</p>");
    return sent ? "sent" : sent.error().Text;
  }

  // Gives "stage message", with "!" at the end for success, as in "send smtpTestSuccess!". The
  // loop over the ways of security relies on that mark.
  static std::string told(const notify::MailTest& test) {
    return fmt::format("{} {}{}", test.Stage, test.Msg, test.Success ? "!" : "");
  }

  test::StoredSettings stored{
      {{"smtpFrom", "Panel <panel@example.org>"}, {"smtpTo", " ann@example.org ,, bob@example.org, "}}};
  // Declared after `stored`, whose settings it needs on construction.
  const notify::EmailService service{stored.Settings, SystemClock};
};

TEST_F(EmailServiceTest, DeliversInEachWayOfSecurity) {
  Set({{"smtpUsername", "me"}, {"smtpPassword", "secret"}});
  const struct {
    MailServer::Security Server;
    const char* Setting;
    std::string Sent;
    std::string Tested;
    bool OverTls;
  } cases[] = {
      {MailServer::Upgrades, "starttls", "sent", "send smtpTestSuccess!", true},
      {MailServer::Upgrades, "none", "sent", "send smtpTestSuccess!", true},
      {MailServer::Tls, "tls", "sent", "send smtpTestSuccess!", true},
      {MailServer::Plain, "starttls", "sent", "send smtpTestSuccess!", false},
      {MailServer::Plain, "none", "sent", "send smtpTestSuccess!", false},
      {MailServer::Plain, "", "unknown SMTP encryption type: ", "connect smtpErrorUnknown", false},
      {MailServer::Plain, "tls", "tls: wrong version number", "connect smtpErrorTls", false},
  };
  for (const auto& [kind, setting, sent, tested, overTls] : cases) {
    MailServer server(kind);
    // Each server makes its own certificate, so trust is set up anew in each round, before the
    // first connection.
    const test::TrustedCertificate trusted(server.Certificate);
    SetServer(server.Port, setting);
    EXPECT_EQ(Send(), sent);
    if (sent == "sent") {
      const MailServer::Mail mail = server.Next();
      EXPECT_EQ(mail.OverTls, overTls);
      EXPECT_EQ(mail.Login, "me");
      EXPECT_EQ(mail.From, "panel@example.org");
      EXPECT_EQ(mail.To, "ann@example.org bob@example.org");
      EXPECT_THAT(mail.Headers, HasSubstr("\nTo: ann@example.org, bob@example.org\n"));
      EXPECT_EQ(mail.Body, "<p>text</p>\r\n");
    }
    EXPECT_EQ(Test(), tested) << kind << " " << setting;
    // A failed test sent no mail, and Next would wait out its 30 s.
    if (!tested.ends_with('!')) continue;
    EXPECT_THAT(server.Next().Body, HasSubstr("Test email from korvo"));
  }
}

// Mail servers on the panel's machine often have a certificate that nobody vouches for.
TEST_F(EmailServiceTest, WithNoneACertificateCountsOnlyForAPasswordThatLeavesTheMachine) {
  MailServer server(MailServer::Upgrades);
  const auto test = [&](const char* host, const char* security) {
    SetServer(server.Port, security, host);
    return Test();
  };
  EXPECT_EQ(test("127.0.0.2", "none"), "send smtpTestSuccess!");
  // Unlike "none", "starttls" insists on a valid certificate even without a password to protect.
  EXPECT_EQ(test("127.0.0.2", "starttls"), "auth smtpErrorTls");
  Set({{"smtpUsername", "me"}, {"smtpPassword", "secret"}});
  EXPECT_EQ(test("127.0.0.1", "none"), "send smtpTestSuccess!");
  EXPECT_EQ(test("127.0.0.2", "none"), "auth smtpErrorTls");
}

TEST_F(EmailServiceTest, TellsWhatTheServerRefuses) {
  MailServer server(MailServer::Upgrades);
  SetServer(server.Port, "starttls");
  EXPECT_EQ(Test(), "auth smtpErrorTls");  // nobody knows its certificate
  const test::TrustedCertificate trusted(server.Certificate);
  Set({{"smtpUsername", "me"}, {"smtpPassword", "wrong"}});
  EXPECT_EQ(Test(), "auth smtpErrorAuth");
  EXPECT_THAT(Send(), StartsWith("535 "));
  Set({{"smtpPassword", "secret"}, {"smtpTo", "refused@example.org"}});
  EXPECT_EQ(Test(), "send smtpErrorRelay");
  EXPECT_EQ(Send(), "550 5.7.1 relaying denied");
  EXPECT_TRUE(service.Send({}, {"refused@example.org"}, "", "").error().Is(notify::InVain));
  // A 451 asks for patience, so unlike the 550 above it is not in vain.
  EXPECT_FALSE(service.Send({}, {"late@example.org"}, "", "").error().Is(notify::InVain));
  // Trouble stays silent until mail is enabled, but the refusal is remembered meanwhile: the next
  // lines get it without sending again. The later greylisting has not replaced it.
  EXPECT_EQ(service.Trouble(), "");
  Set({{"smtpEnable", "true"}});
  EXPECT_EQ(service.Trouble(), "refused@example.org: 550 5.7.1 relaying denied");
  // The refusal concerns an address that is no longer a recipient, so it is no trouble any more.
  Set({{"smtpTo", "ann@example.org"}});
  EXPECT_EQ(service.Trouble(), "");
  // Nothing listens on a free port, which makes the connection itself fail.
  SetServer(test::FreePort(), "starttls");
  EXPECT_EQ(Test(), "connect smtpErrorRefused");
}

// Many servers lock the account after a few.
TEST_F(EmailServiceTest, AWrongPasswordIsToldAndNotTriedAgain) {
  MailServer server(MailServer::Plain);
  SetServer(server.Port, "none");
  Set({{"smtpEnable", "true"}, {"smtpUsername", "me"}, {"smtpPassword", "expired"}});
  EXPECT_TRUE(service.Send({}, {"ann@example.org"}, "", "").error().Is(notify::InVain));
  EXPECT_THAT(service.Trouble(), StartsWith("535 "));
  // A changed password is enough to drop the complaint about the old one, without a new attempt.
  Set({{"smtpPassword", "secret"}});
  EXPECT_EQ(service.Trouble(), "");

  SetServer(test::FreePort(), "none");
  // A refused connection is reported as trouble like the wrong password, but is worth another try.
  EXPECT_FALSE(service.Send({}, {"ann@example.org"}, "", "").error().Is(notify::InVain));
  EXPECT_THAT(service.Trouble(), HasSubstr("connection refused"));
  SetServer(server.Port, "ssl");
  EXPECT_EQ(Send(), "unknown SMTP encryption type: ssl");
  EXPECT_EQ(service.Trouble(), "unknown SMTP encryption type: ssl");
  SetServer(server.Port, "none");
  EXPECT_EQ(Send(), "sent");
  EXPECT_EQ(service.Trouble(), "");
}

TEST_F(EmailServiceTest, ARefusedRecipientCostsTheOthersNothing) {
  MailServer server(MailServer::Plain);
  SetServer(server.Port, "none");
  Set({{"smtpTo", "refused1@example.org, ann@example.org, refused2@example.org, bob@example.org"}});
  // One accepted recipient is enough for "sent"; the refused ones show up in the result of
  // TestConnection below, with the server's answer.
  EXPECT_EQ(Send(), "sent");
  EXPECT_EQ(server.Next().To, "ann@example.org bob@example.org");
  const notify::MailTest test = service.TestConnection({});
  EXPECT_TRUE(test.Success);
  EXPECT_THAT(test.Refused, testing::ElementsAre("refused1@example.org (550 5.7.1 relaying denied)",
                                                 "refused2@example.org (550 5.7.1 relaying denied)"));
}

TEST_F(EmailServiceTest, LogsInWhereOnlyLoginIsOffered) {
  MailServer server(MailServer::Plain, MailServer::OnlyLogin);
  SetServer(server.Port, "none");
  // The script compares the name with exactly "me", so the blanks must be gone before the login.
  Set({{"smtpUsername", " me "}, {"smtpPassword", "secret"}});
  EXPECT_EQ(Send(), "sent");
  EXPECT_EQ(server.Next().Login, "me");
  Set({{"smtpPassword", "wrong"}});
  EXPECT_EQ(Test(), "auth smtpErrorAuth");
}

TEST_F(EmailServiceTest, NeedsItsSettings) {
  // No server runs here: the answers come from the settings alone. They are checked in the order
  // host, sender, recipients, and a lone comma counts as no recipient.
  Set({{"smtpFrom", ""}, {"smtpTo", ","}});
  EXPECT_EQ(Test(), "connect smtpHostNotConfigured");
  EXPECT_EQ(Send(), "smtp host not configured");
  Set({{"smtpHost", "127.0.0.1"}});
  EXPECT_EQ(Test(), "send smtpFromNotConfigured");
  EXPECT_EQ(Send(), "smtp from not configured");
  // With smtpFrom empty the user name serves as sender, so the complaint moves on to the
  // recipients.
  Set({{"smtpUsername", "me"}});
  EXPECT_EQ(Test(), "send smtpNoRecipients");
  EXPECT_EQ(Send(), "no recipients configured");
}

// Says its lines, one before each command of the client.
void speak(Peer& peer, std::span<const std::string> lines) {
  for (const std::string& line : lines) {
    peer.Write(line + "\r\n");
    // After 354 the client sends the whole mail, which ends with a dot on a line of its own;
    // otherwise a single command line is awaited.
    const char* const end = line.starts_with("354") ? "\r\n.\r\n" : "\r\n";
    // Text without the expected end means that the client has gone, and the remaining lines are
    // pointless.
    if (!peer.ReadUntil(end).ends_with(end)) return;
  }
}

TEST_F(EmailServiceTest, TellsWhatIsRefusedForGood) {
  // The first `Step` lines are said as they stand, then the case's answer. With Step 2 the client
  // gets "220 hello" and "250 x", and its sender is answered with the 553 or 451. No user name is
  // set, so there is no login step.
  const std::vector<std::string> lines = {"220 hello", "250 x", "250 from", "250 to ann", "354 go on"};
  const struct {
    std::size_t Step;  // from the greeting to the answer to the whole mail
    const char* Answer;
    // A 5xx up to the recipients is InVain, and one against the mail itself, at step 4 or 5, is
    // Unwanted. A 4xx is neither.
    const ErrorKind* Kind;  // null if it is worth another try
  } cases[] = {{0, "554 no mail from this address", &notify::InVain},
               {0, "421 too busy", nullptr},
               {2, "553 not your sender", &notify::InVain},
               {2, "451 try again later", nullptr},
               {4, "554 no mail today", &notify::Unwanted},
               {5, "554 looks like spam", &notify::Unwanted},
               {5, "452 the disk is full", nullptr}};
  for (const auto& [step, answer, kind] : cases) {
    test::SmallServer server([&](Peer& peer) {
      std::vector<std::string> said(lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(step));
      said.emplace_back(answer);
      speak(peer, said);
    });
    SetServer(server.Port(), "none");
    const Error refusal = service.Send({}, {"ann@example.org"}, "", "").error();
    EXPECT_EQ(refusal.Text, answer);
    // Checks both kinds, so that an error of one kind cannot pass as the other too; with a null
    // `kind` neither may match.
    for (const auto* one : {&notify::InVain, &notify::Unwanted})
      EXPECT_EQ(refusal.Is(*one), one == kind) << answer;
  }
}

TEST(SilentMailServerTest, EndsTheTestInTimeAndInItsStage) {
  // An entry is one turn of the server, so the two-line answer that offers AUTH PLAIN counts once.
  const std::vector<std::string> lines = {
      "220 hello", "250-x\r\n250 AUTH PLAIN", "235 welcome", "250 from", "250 to ann", "354 go on"};
  // The server says `count` lines, then either hangs up or stays connected in silence.
  const auto outcome = [&](std::size_t count, bool hangsUp) {
    test::SmallServer server([&](Peer& peer) {
      speak(peer, std::span(lines).first(count));
      if (!hangsUp) peer.Read(1 << 20);
    });
    test::StoredSettings stored({{"smtpHost", "127.0.0.1"},
                                 {"smtpPort", std::to_string(server.Port())},
                                 {"smtpEncryptionType", "none"},
                                 {"smtpUsername", "me"},
                                 {"smtpPassword", "secret"},
                                 {"smtpTo", "ann@example.org"}});
    const notify::EmailService service(stored.Settings, SystemClock);
    // Silence ends only by the deadline of 3 s. A hang-up is noticed without one.
    const auto test = service.TestConnection(hangsUp ? Context() : Context().WithTimeout(3s));
    return test.Stage + " " + test.Msg;
  };
  // The seven silent runs wait side by side, so they take about 3 s together instead of 21.
  std::vector<std::future<std::string>> silent;
  for (std::size_t count = 0; count <= lines.size(); ++count)
    silent.push_back(std::async(std::launch::async, outcome, count, false));
  for (std::size_t count = 0; count <= lines.size(); ++count) {
    // The greeting, the offer and the answer to the login are the first three turns. With count 2
    // the login is left unanswered, which is still "auth"; with 3 it is the sender, hence "send".
    const std::string stage = count < 3 ? "auth" : "send";
    EXPECT_EQ(outcome(count, true), stage + " smtpErrorEof") << count;
    EXPECT_EQ(silent[count].get(), stage + " smtpErrorTimeout") << count;
  }
}

TEST_F(EmailServiceTest, KeepsThePasswordToItself) {
  std::string heard;
  test::SmallServer repeats([&](Peer& peer) {
    peer.Write("220 hello\r\n");
    // The server repeats the client's command in its refusal, password included. The loop ends
    // when the client leaves and ReadUntil returns nothing.
    for (std::string line; !(line = peer.ReadUntil("\r\n")).empty();) {
      heard += line;
      peer.Write(line.starts_with("EHLO") ? "250 AUTH PLAIN\r\n" : "500 unknown: " + line);
    }
  });
  Set({{"smtpUsername", "me"}, {"smtpPassword", "secret"}});
  SetServer(repeats.Port(), "starttls");
  // The server's own words are replaced here, because they contain the login that was sent.
  EXPECT_EQ(Send(), "500 login refused");
  EXPECT_THAT(heard, HasSubstr("AUTH PLAIN AG1lAHNlY3JldA=="));

  heard.clear();
  test::SmallServer elsewhere(
      [&](Peer& peer) {
        peer.Write("220 hello\r\n250 AUTH PLAIN\r\n");
        heard = peer.Read(1 << 20);
      },
      {}, "127.0.0.2");
  SetServer(elsewhere.Port(), "starttls", "127.0.0.2");
  EXPECT_EQ(Send(), "the password is not sent over an unencrypted connection");
}

}  // namespace
