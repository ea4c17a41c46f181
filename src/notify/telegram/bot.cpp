#include "notify/telegram/bot.h"

#include "base/logging/logger.h"
#include "notify/telegram/reports/reports.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::seconds betweenIntroductions(30);

}  // namespace

Result<std::shared_ptr<Bot>> Bot::Start(const Context& life, BotSettings settings, const Sources& sources) {
  auto admins =
      TRY(Wrap(ParseAdminChats(settings.AdminChats), "Failed to parse admin ID from Telegram bot chat ID"));
  auto api = BotApi::New(
      life,
      {.Token = settings.Token, .Proxy = settings.Proxy, .Server = settings.Server, .Topics = admins.Topics},
      sources.Transport);
  if (!api) return Wrap(api.error(), "Failed to initialize Telegram bot API");
  return std::shared_ptr<Bot>(
      new Bot(life, std::move(settings), std::move(admins), *std::move(api), sources));
}

Bot::Bot(const Context& life, BotSettings settings, AdminChats admins, std::shared_ptr<const BotApi> api,
         const Sources& sources)
    : life_(life.WithCancel()),
      settings_(std::move(settings)),
      toolbox_(life_, {.Api = std::move(api),
                       .Admins = std::move(admins),
                       .Language = settings_.Language,
                       .Zone = TimeZone::Load(settings_.Zone).value_or(TimeZone()),
                       .Languages = sources.Languages,
                       .Panel = sources.Panel,
                       .Memory = sources.Memory}),
      router_(MakeRouter(life_, toolbox_)),
      tasks_(life_) {
  tasks_.Start("telegram introduction", [this](const Context& context) { introduce(context); });
  tasks_.Start("rest of a Telegram report", [this](const Context&) { FinishScheduledReport(Tools().News); });
  Inbox& inbox = sources.Memory.Inbox;
  for (Update& update : inbox.TakeLeft()) router_->Take(std::move(update));
  poller_.emplace(Tools().Api, inbox, [this](Update update) { router_->Take(std::move(update)); });
  logger::Info("Telegram bot receiver started");
}

Bot::~Bot() { Stop(); }

// Sets the picture of the screens and the bot's menu, as soon as Telegram can be reached.
void Bot::introduce(const Context& context) {
  Tools().Handlers.Screens.ResolveArt();
  const BotApi& api = Tools().Api;
  for (;;) {
    const auto done =
        api.SetCommand(context, "start", Tools().Handlers.Texts.Plain("tgbot.commands.startDesc"));
    if (done || context.Ended()) return;
    if (!done.error().Is(NoAnswer))
      return logger::Warning("Failed to set bot commands: {}", done.error().Text);
    api.Pause(context, betweenIntroductions);
  }
}

void Bot::Run(std::string name, std::function<void(const NewsTools&)> work) {
  tasks_.Start(std::move(name), [this, work = std::move(work)](const Context&) { work(Tools().News); });
}

void Bot::Stop() {
  life_.Cancel();
  if (!poller_) return;
  poller_.reset();
  router_.reset();
  tasks_.Stop();
  Tools().Broadcast.Drafts.Stop();
  logger::Info("Telegram bot successfully stopped.");
}

}  // namespace notify::telegram
