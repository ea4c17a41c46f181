// Posts the events that the operator wants to hear of into the Discord channel. Subscribe HandleEvent to the
// event bus.
#pragma once

#include "base/rate_limiter.h"
#include "notify/alert.h"
#include "notify/discord/service.h"

namespace notify {

// Its footer and its time are left to the caller.
Embed FormatAlertEmbed(const Alert& alert, const Translator& text);

class DiscordAlerts {
 public:
  DiscordAlerts(const store::Settings& settings, const DiscordService& discord, Clock clock)
      : settings_(settings), discord_(discord), limiter_(std::chrono::minutes(1), std::move(clock)) {}

  // Returns once the alert is posted; a failure goes to the log. If Discord asks to wait, does so for up to
  // 10 s, but not for what a stranger has caused. Within a minute, only the first alert of each type and
  // source is posted, except for logins.
  void HandleEvent(const Context& context, const Event& event);

 private:
  const store::Settings& settings_;
  const DiscordService& discord_;
  RateLimiter limiter_;
};

}  // namespace notify
