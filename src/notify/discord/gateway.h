// The connection over which Discord tells the panel what is written in its channels, so that admins can give
// commands there. Answers go through DiscordService. Thread-safe.
//
// It connects again whenever the connection breaks, until Discord refuses the bot: then the operator has to
// replace its token, for example, and it must be started again.
#pragma once

#include "base/threads/guarded.h"
#include "base/threads/tasks.h"
#include "store/panel/settings.h"

namespace notify {

struct DiscordMessage {
  std::string ChannelID;
  std::string Content;
  std::string AuthorID;
  bool FromBot = false;
};

struct GatewayOptions {
  std::string Url;
  std::chrono::milliseconds Pause = std::chrono::seconds(5);  // before it connects again
  std::chrono::milliseconds LongPause = std::chrono::minutes(2);  // once many sessions were short
};

class GatewayClient {
 public:
  struct Hooks {
    // Whether the message is worth a call of Answer. Called for every message, so it must be quick.
    std::function<bool(const DiscordMessage& message)> IsCommand;

    // Called on a thread of its own. The context ends with Stop.
    std::function<void(const Context& context, const DiscordMessage& message)> Answer;

    // Returns the proxy for the next connection, see net::WebSocket::Open.
    std::function<std::string()> Proxy;
  };
  GatewayClient(const store::Settings& settings, Hooks hooks, GatewayOptions options)
      : settings_(settings), hooks_(std::move(hooks)), options_(std::move(options)) {}

  ~GatewayClient() { End(); }

  // Does nothing if it is running with the bot's current token. It ends by itself if the setting
  // "discordBotEnable" is off.
  void Start();

  void Stop();

  // Like Stop, and waits for the running answers. None are given afterwards.
  void End();

  bool IsRunning() const { return running_; }

  // Returns why Discord has refused the bot, or "".
  std::string Refusal() const { return refusal_.Get(); }

 private:
  using Moment = std::chrono::steady_clock::time_point;
  class Session;

  void run(const Context& context);

  const store::Settings& settings_;
  const Hooks hooks_;
  const GatewayOptions options_;

  std::optional<std::int64_t> lastSequence_;  // of the run, and kept for the next one
  std::atomic<bool> running_ = false;
  Guarded<std::string> refusal_;
  Tasks answers_;

  struct Life {
    std::string Token;
    std::unique_ptr<Tasks> Work;
  };
  Guarded<Life> life_;  // held while it begins or ends
};

}  // namespace notify
