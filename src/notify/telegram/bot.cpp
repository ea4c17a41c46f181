#include "notify/telegram/bot.h"

#include "base/logger.h"
#include "notify/telegram/reports/nightly.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::seconds betweenIntroductions(30);

}  // namespace

Result<std::shared_ptr<Bot>> Bot::Start(const Context& life, BotSettings settings, const Sources& sources) {
  auto admins = ParseAdminChats(settings.AdminChats);
  if (!admins) return Wrap(admins.error(), "Failed to parse admin ID from Telegram bot chat ID");
  auto api = BotApi::New(
      life,
      {.Token = settings.Token, .Proxy = settings.Proxy, .Server = settings.Server, .Topics = admins->Topics},
      sources.Transport);
  if (!api) return Wrap(api.error(), "Failed to initialize Telegram bot API");
  return std::shared_ptr<Bot>(
      new Bot(life, std::move(settings), *std::move(admins), *std::move(api), sources));
}

Bot::Bot(const Context& life, BotSettings settings, AdminChats admins, std::shared_ptr<const BotApi> api,
         const Sources& sources)
    : life_(life.WithCancel()),
      settings_(std::move(settings)),
      admins_(std::move(admins)),
      api_(std::move(api)),
      texts_(sources.Languages, settings_.Language),
      messenger_(
          life_,
          {.Api = *api_, .Texts = texts_, .Notices = sources.Memory.Notices, .Clock = sources.Panel.Now}),
      screens_(life_, {.Api = *api_,
                       .Texts = texts_,
                       .Messenger = messenger_,
                       .Memory = sources.Memory.Screens,
                       .Clock = sources.Panel.Now}),
      inputs_(sources.Panel.Now),
      tools_{.Life = life_,
             .Api = *api_,
             .SharedApi = api_,
             .Texts = texts_,
             .Messenger = messenger_,
             .Screens = screens_,
             .Inputs = inputs_,
             .Drafts = drafts_,
             .Broadcasts = broadcasts_,
             .Admins = admins_,
             .Panel = sources.Panel,
             .Memory = sources.Memory},
      tasks_(life_) {
  router_.emplace(life_,
                  Router::Sources{.Api = *api_,
                                  .Texts = texts_,
                                  .Messenger = messenger_,
                                  .Screens = screens_,
                                  .Inputs = inputs_,
                                  .Drafts = drafts_,
                                  .Admins = admins_},
                  AllHooks(tools_), AllCommands(tools_), AllActions(tools_));
  tasks_.Start("telegram introduction", [this](const Context& context) { introduce(context); });
  tasks_.Start("rest of a Telegram report", [this](const Context&) { FinishScheduledReport(tools_); });
  poller_.emplace(*api_, [this](Update update) { router_->Take(std::move(update)); });
  logger::Info("Telegram bot receiver started");
}

Bot::~Bot() { Stop(); }

// Sets the picture of the screens and the bot's menu, as soon as Telegram can be reached.
void Bot::introduce(const Context& context) {
  screens_.ResolveArt(context);
  for (;;) {
    const auto done = api_->SetCommand(context, "start", texts_.Plain("tgbot.commands.startDesc"));
    if (done || context.Ended()) return;
    if (!done.error().Is(NoAnswer))
      return logger::Warning("Failed to set bot commands: {}", done.error().Text);
    api_->Pause(context, betweenIntroductions);
  }
}

void Bot::Run(std::string name, std::function<void(const telegram::Tools&)> work) {
  tasks_.Start(std::move(name), [this, work = std::move(work)](const Context&) { work(tools_); });
}

void Bot::Stop() {
  life_.Cancel();
  if (!poller_) return;
  poller_.reset();
  router_.reset();
  tasks_.Stop();
  broadcasts_.Stop();
  tools_.Memory.Broadcast.CancelAny();
  logger::Info("Telegram bot successfully stopped.");
}

}  // namespace notify::telegram
