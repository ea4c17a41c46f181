// The tests of mail, bots and the LDAP server. A silent one holds its test up for half a minute or more.
#include "api/frame/answer.h"
#include "api/routes/tables.h"
#include "base/logging/logger.h"
#include "changes/traffic/ldap_sync.h"
#include "wiring/notify.h"

namespace api {
namespace {

// A failed test isn't an error of the request: both outcomes are answered with the MailTest, whose
// Success, Stage and Msg tell them apart.
Answer testSmtp(const Services& panel, web::Request& request) {
  // Logged before the call, so that the log shows a test under way while the server keeps it
  // waiting.
  logger::Info("SMTP test: starting...");
  const notify::MailTest test = panel.Notify.Email.TestConnection(request.UntilStop);
  if (test.Success) logger::Info("SMTP test: success");
  else logger::Warning("SMTP test failed at {}: {}", test.Stage, test.Msg);
  // Builds the response itself, which goes with HasEnvelope = false in the route below. The two
  // have to change together.
  return web::Response{.Body = ToJson(test).Text};
}

// "Telegram test failed: " and the cause.
Answer failedTest(const Services& panel, const web::Request& request, const char* text, const Error& error) {
  // Translates here because the joined text is no longer a key that could be looked up later. With
  // "Telegram test failed" and the cause "timeout" it reads "Telegram test failed: timeout".
  return Answer(error).Saying(fmt::format("{}: {}", Translate(panel, request, text), error.Text));
}

// Returns the refusal if the Telegram bot is off.
std::optional<Answer> refuseTelegram(const Services& panel) {
  // A setting that can't be read counts as off, so the bot isn't called then either.
  if (panel.Storage.Settings.Get<&AllSetting::TgBotEnable>().value_or(false)) return std::nullopt;
  return Answer(Fail("telegram bot disabled")).Saying("pages.settings.tgBotNotEnabled");
}

Answer testTgBot(const Services& panel, web::Request& request) {
  if (auto refusal = refuseTelegram(panel)) return *std::move(refusal);
  const auto tested = panel.Notify.Telegram.Test(request.UntilStop);
  if (!tested) return failedTest(panel, request, "pages.settings.tgTestFailed", tested.error());
  return Nothing();
}

// Has the same guard and the same failure text as testTgBot, but returns what was read and sends
// no message.
Answer tgBotCapabilities(const Services& panel, web::Request& request) {
  if (auto refusal = refuseTelegram(panel)) return *std::move(refusal);
  const auto capabilities = panel.Notify.Telegram.AskCapabilities(request.UntilStop);
  if (!capabilities) return failedTest(panel, request, "pages.settings.tgTestFailed", capabilities.error());
  return *capabilities;
}

Answer testDiscord(const Services& panel, web::Request& request) {
  // As with Telegram, an unreadable setting counts as off. The check is written out because the
  // setting and the text differ.
  if (!panel.Storage.Settings.Get<&AllSetting::DiscordBotEnable>().value_or(false))
    return Answer(Fail("discord bot disabled")).Saying("pages.settings.discordBotNotEnabled");
  const auto tested = panel.Notify.Discord.SendTest(request.UntilStop);
  if (!tested) return failedTest(panel, request, "pages.settings.discordTestFailed", tested.error());
  return Nothing();
}

// Doesn't check first whether LDAP is switched on. An error is passed on as it is, without the
// translated prefix that the bots' tests add.
Answer testLdap(const Services& panel, web::Request& request) {
  return TRY(changes::TryLdap(request.UntilStop, panel.Storage.Settings, panel.Storage.Database));
}

// ChangesNothing marks the two routes that only read. Those that send a message go without it,
// although they store nothing here.
constexpr Route notifierTestRoutes[] = {
    {.Method = "POST",
     .Pattern = "/setting/testSmtp",
     .Handler = testSmtp,
     .Summary = "Send a test mail",
     .Reply = Shape<notify::MailTest>(),
     .HasEnvelope = false},
    {.Method = "POST",
     .Pattern = "/setting/testTgBot",
     .Handler = testTgBot,
     .Succeeded = "pages.settings.tgTestSuccess",
     .Summary = "Send a test message to the Telegram admins"},
    {.Method = "POST",
     .Pattern = "/setting/tgBotCapabilities",
     .Handler = tgBotCapabilities,
     .Summary = "Read what the Telegram bot may do",
     .Reply = Shape<notify::telegram::BotCapabilities>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/setting/testDiscord",
     .Handler = testDiscord,
     .Succeeded = "pages.settings.discordTestSuccess",
     .Summary = "Send a test message to the Discord channel"},
    {.Method = "POST",
     .Pattern = "/setting/testLdap",
     .Handler = testLdap,
     .Summary = "Ask the LDAP server for its users, and tell how many will be able to connect",
     .Reply = Shape<changes::DirectoryTrial>(),
     .ChangesNothing = true},
};

}  // namespace

std::span<const Route> NotifierTestRoutes() { return notifierTestRoutes; }

}  // namespace api
