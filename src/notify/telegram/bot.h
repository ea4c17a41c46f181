// The Telegram bot while it runs, from its connection to the handlers.
//
//   const auto bot = TRY(Bot::Start(settings, sources));
//   PostAlert(bot->Tools().News, chat, alert);
//
// Thread-safe.
#pragma once

#include "notify/telegram/chat/poller.h"
#include "notify/telegram/handlers.h"

namespace notify::telegram {

// What a bot is made from. If a member changes, it takes a new bot.
struct BotSettings {
  std::string Token;
  std::string Proxy;
  std::string Server;
  std::string AdminChats;
  std::string Language;
  std::string Zone;  // the time zone's name

  bool operator==(const BotSettings&) const = default;
};

class Bot {
 public:
  struct Sources {
    const web::Languages& Languages;
    const PanelServices& Panel;
    BotMemory& Memory;
    BotApi::Sources Transport;
  };

  // Doesn't wait for Telegram, and succeeds if that can't be reached or refuses the token: the bot then tries
  // again and again. Looking up the name of the operator's own API server ends with `life`.
  static Result<std::shared_ptr<Bot>> Start(const Context& life, BotSettings settings,
                                            const Sources& sources);
  ~Bot();

  // Ends what is being sent, and waits for the handlers under way. Others may still own the bot afterwards.
  void Stop();

  // Does this on another thread, which Stop waits for.
  void Run(std::string name, std::function<void(const NewsTools&)> work);

  const BotSettings& Settings() const { return settings_; }
  const Toolbox& Tools() const { return toolbox_; }

 private:
  Bot(const Context& life, BotSettings settings, AdminChats admins, std::shared_ptr<const BotApi> api,
      const Sources& sources);

  void introduce(const Context& context);

  const Context life_;
  const BotSettings settings_;
  const Toolbox toolbox_;
  std::unique_ptr<Router> router_;
  Tasks tasks_;
  std::optional<Poller> poller_;
};

}  // namespace notify::telegram
