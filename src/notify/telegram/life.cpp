#include "notify/telegram/life.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/chat/trial.h"
#include "store/panel/lead.h"
#include "store/traffic/calendars.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::seconds patience(15);
constexpr std::chrono::milliseconds lookAgain(100);  // whether the request has ended

BotSettings settingsOf(const AllSetting& stored, const TimeZone& zone) {
  return {.Token = Trim(stored.TgBotToken),
          .Proxy = stored.TgBotProxy,
          .Server = stored.TgBotAPIServer,
          .AdminChats = stored.TgBotChatId,
          .Language = stored.TgLang,
          .Zone = zone.Name()};
}

std::string botOf(const std::string& token) { return token.substr(0, token.find(':')); }

// Updates and the messages of private chats are numbered for each bot, so another bot's ids would name
// strange ones.
void forgetOthers(BotMemory& memory, const std::string& token) {
  const std::string bot = botOf(token);
  if (std::exchange(memory.Owner, bot) == bot) return;
  memory.Inbox.Clear();
  memory.Screens.Clear();
  memory.Notices.Clear();
  memory.Reports.Clear();
}

}  // namespace

std::span<const Field> BotCapabilities::Fields() {
  static constexpr Field fields[] = {
      Key<&BotCapabilities::InlineEnabled>("inlineEnabled"),
      Key<&BotCapabilities::GroupPrivacy>("groupPrivacy"),
      Key<&BotCapabilities::Username>("username"),
      Key<&BotCapabilities::Running>("running"),
  };
  return fields;
}

// There is at most one bot, as only who holds `reloading_` starts or stops any. A bot that is switched on
// either runs or has left its reason in `failure_`. The numbers tell whether it follows the latest settings:
// each change raises `announced_`, and the reload that has read it raises `applied_` to the same.

void BotLife::AnnounceReload() {
  const LockGuard lock(mutex_);
  ++announced_;
}

void BotLife::Reload() {
  const LockGuard turn(reloading_);
  const std::int64_t known = [&] {
    const LockGuard lock(mutex_);
    return announced_;
  }();
  apply();
  {
    const LockGuard lock(mutex_);
    applied_ = known;
  }
  reloaded_.notify_all();
}

void BotLife::awaitReload(const Context& context) const {
  UniqueLock lock(mutex_);
  const std::int64_t wanted = announced_;
  while (applied_ < wanted && !context.Ended() && !life_.Ended()) reloaded_.wait_for(lock, lookAgain);
}

void BotLife::apply() {
  if (life_.Ended()) return;
  const auto stored = settings_.GetAllSetting();
  if (logger::WarnIfFailed(stored, "reload Telegram bot failed")) return;
  const PanelServices& panel = sources_.Panel;
  const auto calendars = store::Calendars::Read(panel.Database, settings_, panel.Now());
  const BotSettings wanted = settingsOf(*stored, calendars ? calendars->Main().Zone() : TimeZone());
  const auto old = bot();
  // After a restart of the server there is no old one, though it may be the same bot.
  const bool isSame =
      old ? old->Settings().Token == wanted.Token : botOf(wanted.Token) == sources_.Memory.Owner;
  const bool isOn = stored->TgBotEnable && store::Leads(panel.Database);
  const bool isOther = !isSame || !isOn;
  if (old && !isOther && old->Settings() == wanted) return;
  // Otherwise it goes on as the bot was when it began.
  if (isOther) sources_.Memory.Broadcast.CancelAny();

  replace(nullptr);
  fail("");
  if (!isOn) return;
  if (wanted.Token.empty()) return fail("it has no token");
  forgetOthers(sources_.Memory, wanted.Token);
  auto started = Bot::Start(life_, wanted, sources_);
  if (started) replace(*std::move(started));
  else fail(started.error().Text);
}

void BotLife::fail(std::string reason) {
  if (!reason.empty()) logger::Warning("reload Telegram bot failed: {}", reason);
  const LockGuard lock(mutex_);
  failure_ = std::move(reason);
}

std::string BotLife::Trouble() const {
  const LockGuard lock(mutex_);
  return bot_ ? sources_.Memory.Inbox.Silence.Get() : failure_;
}

void BotLife::Stop() {
  Cancel();
  const LockGuard turn(reloading_);
  replace(nullptr);
}

// Others may still be using the old bot, so it is stopped here and not by its last owner.
void BotLife::replace(std::shared_ptr<Bot> bot) {
  {
    const LockGuard lock(mutex_);
    bot_.swap(bot);
  }
  if (bot) bot->Stop();
}

std::shared_ptr<Bot> BotLife::bot() const {
  const LockGuard lock(mutex_);
  return bot_;
}

std::shared_ptr<const Toolbox> BotLife::Running() const {
  const auto running = bot();
  return running ? std::shared_ptr<const Toolbox>(running, &running->Tools()) : nullptr;
}

void BotLife::Run(std::string name, std::function<void(const NewsTools&)> work) const {
  if (const auto running = bot()) running->Run(std::move(name), std::move(work));
}

Result<void> BotLife::Test(const Context& context) const {
  const Context trial = context.WithTimeout(patience);
  awaitReload(trial);
  const auto running = Running();
  if (!running) return Fail("telegram bot is not running (check token and chat ID)");
  if (const auto me = running->Api.GetMe(trial); !me)
    return Fail("telegram API test failed: API unreachable: {}", me.error().Text);
  if (running->Api.HasWebhook(trial).value_or(false))
    return Fail(
        "telegram API test failed: a webhook is set for this bot, so the panel gets none of its messages; "
        "remove it with deleteWebhook");
  if (const std::string conflict = running->Routing.Inbox.Conflict.Get(); !conflict.empty())
    return Fail("telegram API test failed: the panel's last try to receive messages failed: {}", conflict);
  return Wrap(TryAdminChats(trial, running->Api, running->News.Admins,
                            running->News.Texts("pages.settings.tgTestSuccess")),
              "telegram API test failed");
}

Result<BotCapabilities> BotLife::AskCapabilities(const Context& context) const {
  const Context limited = context.WithTimeout(patience);
  awaitReload(limited);
  const auto running = Running();
  if (!running) return Fail("bot is not initialised");
  const BotIdentity me = TRY(running->Api.GetMe(limited));
  running->Handlers.Screens.Learn(me);
  return BotCapabilities{.InlineEnabled = me.SupportsInline,
                         .GroupPrivacy = !me.ReadsGroups,
                         .Username = me.UserName,
                         .Running = true};
}

}  // namespace notify::telegram
