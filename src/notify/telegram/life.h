// Starts, replaces and stops the Telegram bot, as the settings say.
//
//   life.Reload();
//   if (const auto bot = life.Running()) PostAlert(bot->News, chat, alert);
//
// Thread-safe. Test and AskCapabilities wait for Telegram, and a bot's end does for a second at most.
#pragma once

#include "base/mutex.h"
#include "notify/telegram/bot.h"

namespace notify::telegram {

struct BotCapabilities {
  bool InlineEnabled = false;
  bool GroupPrivacy = false;  // it can't read all messages of groups
  std::string Username;
  bool Running = false;

  static std::span<const Field> Fields();
};

class BotLife {
 public:
  BotLife(const store::Settings& settings, Bot::Sources sources)
      : settings_(settings), sources_(std::move(sources)) {}
  ~BotLife() { Stop(); }

  // Applies the stored settings. A bot whose settings are the same runs on. Waits for the old bot's handlers
  // and may take seconds to look up the name of the operator's own API server.
  void Reload();

  // Tells that the settings have changed and Reload will follow on another thread. Test and AskCapabilities
  // wait for that.
  void AnnounceReload();

  // Cancels what the bot is doing. Reload starts none any more.
  void Cancel() { life_.Cancel(); }

  // Like Cancel, and waits for the bot's handlers.
  void Stop();

  // Returns null if no bot runs. Keep it only for as long as you send, and give up when its News.Life ends.
  std::shared_ptr<const Toolbox> Running() const;

  // Returns why the bot is on and doesn't work, or "".
  std::string Trouble() const;

  // Lets the bot do something that takes long, on a thread of its own. Does nothing if no bot runs.
  void Run(std::string name, std::function<void(const NewsTools&)> work) const;

  // Sends a line to the admins. Fails unless each of them gets it, if there is none, or if the bot can't
  // receive messages.
  Result<void> Test(const Context& context) const;

  Result<BotCapabilities> AskCapabilities(const Context& context) const;

 private:
  std::shared_ptr<Bot> bot() const;
  void replace(std::shared_ptr<Bot> bot);
  void apply();
  void fail(std::string reason);
  void awaitReload(const Context& context) const;

  const store::Settings& settings_;
  const Bot::Sources sources_;
  const Context life_;
  RankedMutex<LockRank::BotReload> reloading_;
  mutable Mutex mutex_;
  std::shared_ptr<Bot> bot_ GUARDED_BY(mutex_);
  std::string failure_ GUARDED_BY(mutex_);  // why there is none although it is switched on
  mutable std::condition_variable reloaded_;
  std::int64_t announced_ GUARDED_BY(mutex_) = 0;  // changes of the settings
  std::int64_t applied_ GUARDED_BY(mutex_) = 0;  // how many of them the running bot follows
};

}  // namespace notify::telegram
