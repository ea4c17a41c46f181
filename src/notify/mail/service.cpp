/*
 * Sends each mail in an SMTP session of its own and remembers what came of it. Send and
 * TestConnection read the settings afresh, build the message and go through Connect, LogIn and
 * Deliver. Two guarded members hold the outcome: the last failure with the server it concerns, and
 * the permanent refusals by address. Send alone records a failure, while both clear it through
 * note once the server has answered for the recipients. Trouble compares this state with the
 * current settings, so an edit there silences an old complaint.
 */
#include "notify/mail/service.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/mail/message.h"
#include "notify/outbox.h"

namespace notify {
namespace {

using namespace std::chrono_literals;

// Send counts connecting into this limit, TestConnection only what follows its connection. The
// error text in Send repeats the number.
constexpr auto longestDialogue = 30s;
constexpr std::int64_t usualPort = 587;

constexpr const char* testSubject = "[korvo] Test email";
constexpr const char* testHtml = R"(<html>
<body style="font-family:monospace;font-size:14px">
<h2>Test email from korvo</h2>
<p>If you received this, SMTP is configured correctly.</p>
</body>
</html>)";

// What the settings say now. Empty members are not configured.
struct Access {
  SmtpServer Server;
  MailAddress From;
  std::vector<std::string> To;
};

// Text that Parse rejects becomes the address as it stands. A name from the settings replaces the
// parsed one, an empty name leaves it.
MailAddress senderOf(const std::string& text, const std::string& name) {
  MailAddress sender = MailAddress::Parse(text).value_or(MailAddress{"", text});
  if (!name.empty()) sender.Name = name;
  return sender;
}

Access readAccess(const store::Settings& settings) {
  // If the settings can't be read, the defaults of AllSetting stand in, so callers see no error of
  // the store here.
  const AllSetting now = settings.GetAllSetting().value_or(AllSetting());
  // A port of 0 or less becomes 587. The password is not trimmed, since spaces at its ends may
  // belong to it.
  Access access{.Server = {.Host = Trim(now.SmtpHost),
                           .Port = static_cast<std::uint16_t>(now.SmtpPort > 0 ? now.SmtpPort : usualPort),
                           .Security = now.SmtpEncryptionType,
                           .Username = Trim(now.SmtpUsername),
                           .Password = now.SmtpPassword},
                .To = CommaList(now.SmtpTo)};
  const std::string from = Trim(now.SmtpFrom);
  // Without a sender the login name serves, as it is often an address itself.
  access.From = senderOf(from.empty() ? access.Server.Username : from, now.SmtpFromName);
  return access;
}

Mail mailOf(const Access& access, const std::string& subject, const std::string& html, UnixMs now) {
  const Letter letter{.From = access.From, .To = access.To, .Subject = subject, .Html = html};
  return {.From = access.From.Address, .To = access.To, .Message = BuildMessage(letter, now, TimeZone())};
}

// Connecting gets 10 s, and login and delivery share what is left of the context. On return the
// session's destructor may take another second for its farewell.
Result<std::vector<RefusedRecipient>> deliver(const Context& context, const SmtpServer& server,
                                              const Mail& mail) {
  SmtpSession session(server);
  TRY(session.Connect(context.WithTimeout(10s)));
  TRY(session.LogIn(context));
  return session.Deliver(context, mail);
}

// Whether the text has the sign, and not just as a part of a longer number, such as a port.
bool hasSign(std::string_view text, std::string_view sign) {
  // A sign at the start of the text makes `at - 1` wrap to the largest size_t, which the bounds
  // check turns into "no digit".
  const auto isDigitAt = [&](std::size_t place) {
    return place < text.size() && text[place] >= '0' && text[place] <= '9';
  };
  // A sign that begins with a letter counts anywhere. "535" counts in "535 5.7.8", but not in
  // ":5350", where a digit follows it.
  for (std::size_t at = text.find(sign); at != text.npos; at = text.find(sign, at + 1))
    if (!isDigitAt(at) || !(isDigitAt(at - 1) || isDigitAt(at + sign.size()))) return true;
  return false;
}

// The words and numbers are those of error texts, in the order in which they count.
std::string classifySMTPError(const std::string& error) {
  const std::string lower = LowerAscii(error);
  // The first rule that matches wins, so their order matters. A silent port 465 gives "timeout:
  // host:465 is silent", which meets "465" before "timeout" and becomes smtpErrorTls. With port
  // 587 the same text becomes smtpErrorTimeout.
  const struct {
    std::vector<const char*> Signs;
    const char* Key;
  } rules[] = {
      {{"535", "authentication"}, "smtpErrorAuth"},
      {{"534", "starttls"}, "smtpErrorStarttls"},
      {{"465", "tls"}, "smtpErrorTls"},
      {{"connection refused", "dial"}, "smtpErrorRefused"},
      {{"timeout"}, "smtpErrorTimeout"},
      {{"550", "relay"}, "smtpErrorRelay"},
      {{"eof"}, "smtpErrorEof"},
  };
  for (const auto& rule : rules)
    if (std::ranges::any_of(rule.Signs, [&](const char* sign) { return hasSign(lower, sign); }))
      return rule.Key;
  return "smtpErrorUnknown";
}

MailTest failedAt(const char* stage, const Error& error) {
  logger::Warning("SMTP test: {}: {}", stage, error.Text);
  return {.Stage = stage, .Msg = classifySMTPError(error.Text)};
}

}  // namespace

std::span<const Field> MailTest::Fields() {
  static constexpr Field fields[] = {Key<&MailTest::Success>("success"), Key<&MailTest::Stage>("stage"),
                                     Key<&MailTest::Msg>("msg"),
                                     Key<&MailTest::Refused>("refused").OmitEmpty()};
  return fields;
}

Result<void> EmailService::Send(const Context& context, const std::vector<std::string>& recipients,
                                const std::string& subject, const std::string& html) const {
  Access access = readAccess(settings_);
  access.To = recipients;
  if (access.Server.Host.empty()) return Fail("smtp host not configured");
  if (access.From.Address.empty()) return Fail("smtp from not configured");
  if (access.To.empty()) return Fail("no recipients configured");

  const Context dialogue = context.WithTimeout(longestDialogue);
  auto refused = deliver(dialogue, access.Server, mailOf(access, subject, html, clock_()));
  // The dialogue ends with the caller's context, so this test comes first: a cancelled send says
  // nothing about the server and is not recorded.
  if (!refused && context.Ended()) return tl::unexpected(refused.error());
  if (!refused && dialogue.Ended()) refused = FailAs(Expired, "smtp connection timed out after 30s");
  if (!refused) {
    // The server is kept along with the reason, so that Trouble can tell whether it is still the
    // configured one.
    failure_.Set({access.Server, refused.error().Text});
    return tl::unexpected(refused.error());
  }
  note(access.To, *refused);
  // InVain needs a permanent refusal from everyone: with a 550 and a 451 the error stays without
  // it, and the outbox tries again. The check for an empty list above keeps front() valid here.
  if (refused->size() == access.To.size()) {
    Error error{refused->front().Reason, {}};
    if (std::ranges::all_of(*refused, &RefusedRecipient::IsForGood)) error.Kinds.push_back(&InVain);
    return tl::unexpected(std::move(error));
  }
  for (const RefusedRecipient& recipient : *refused)
    logger::Warning("The mail server refuses {}: {}", recipient.Address, recipient.Reason);
  return {};
}

void EmailService::note(const std::vector<std::string>& tried,
                        const std::vector<RefusedRecipient>& refused) const {
  // Cleared even if all recipients were refused, since connection and login have worked.
  failure_.Set({});
  const auto refusals = refusals_.Lock();
  // Forgets what was known of the tried addresses before the new refusals go in. Addresses that
  // were not tried keep their entries, and temporary refusals leave none.
  for (const std::string& address : tried) refusals->erase(address);
  for (const RefusedRecipient& recipient : refused)
    if (recipient.IsForGood()) refusals->emplace(recipient.Address, recipient.Reason);
}

std::string EmailService::Trouble() const {
  const Failure failure = failure_.Get();
  const auto refusals = refusals_.Get();
  if (failure.Reason.empty() && refusals.empty()) return "";
  if (!settings_.Get<&AllSetting::SmtpEnable>().value_or(false)) return "";
  const Access access = readAccess(settings_);
  // Compares all members of the server, the password included. After a change the old failure is
  // passed over, but refusals can still be reported.
  if (!failure.Reason.empty() && failure.Server == access.Server) return failure.Reason;
  std::vector<std::string> troubles;
  // Walks the configured recipients, so a refusal of an address that has left the settings is not
  // shown.
  for (const std::string& address : access.To)
    if (const auto refusal = refusals.find(address); refusal != refusals.end())
      troubles.push_back(fmt::format("{}: {}", address, refusal->second));
  return Join(troubles, "; ");
}

MailTest EmailService::TestConnection(const Context& context) const {
  Access access = readAccess(settings_);
  if (access.Server.Host.empty()) return {.Stage = "connect", .Msg = "smtpHostNotConfigured"};
  if (access.From.Address.empty()) return {.Stage = "send", .Msg = "smtpFromNotConfigured"};
  if (access.To.empty()) return {.Stage = "send", .Msg = "smtpNoRecipients"};
  SmtpSession session(access.Server);
  // These 5 s and the 30 s of the dialogue below make up the 35 s promised.
  if (const auto done = session.Connect(context.WithTimeout(5s)); !done)
    return failedAt("connect", done.error());
  const Context dialogue = context.WithTimeout(longestDialogue);
  if (const auto done = session.LogIn(dialogue); !done) return failedAt("auth", done.error());
  const Mail mail = mailOf(access, testSubject, testHtml, clock_());
  const auto refused = session.Deliver(dialogue, mail);
  if (!refused) return failedAt("send", refused.error());
  note(mail.To, *refused);
  // One taken recipient is enough: with one of two refused, the test succeeds and Refused names
  // the other.
  MailTest test{.Success = refused->size() < mail.To.size(), .Stage = "send", .Msg = "smtpTestSuccess"};
  if (!test.Success) test.Msg = classifySMTPError(refused->front().Reason);
  for (const auto& [address, reason] : *refused)
    test.Refused.push_back(fmt::format("{} ({})", address, reason));
  return test;
}

}  // namespace notify
