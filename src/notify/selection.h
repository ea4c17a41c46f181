// Chooses what each channel tells of an event, and whom, as the settings say now. While the database is away,
// their last values count. Thread-safe.
//
//   if (const auto alert = selection.Choose(Channel::Mail, event))
//     for (const std::string& address : selection.Recipients(Channel::Mail)) ...
#pragma once

#include "base/limits/rate_limiter.h"
#include "base/threads/guarded.h"
#include "notify/alert.h"

namespace notify {

class Selection {
 public:
  Selection(const store::Settings& settings, Clock clock);

  // Returns nullopt if the operator doesn't want to hear of the event there. On Discord and by mail, only the
  // first of each type and source counts within a minute, except for logins; Telegram counts them in one
  // message.
  std::optional<Alert> Choose(Channel channel, const Event& event);

  // Returns chats or addresses, as they were at the last Choose.
  std::vector<std::string> Recipients(Channel channel) const;

 private:
  EventFilter filterOf(Channel channel);

  const store::Settings& settings_;
  RateLimiter limiter_;
  Guarded<std::map<Channel, EventFilter>> filters_;
};

}  // namespace notify
