// What the operator wants to hear of on each channel. The settings count at once, so read the filter for each
// event:
//
//   const EventFilter filter = ReadEventFilter(settings, Channel::Mail);
//   if (!Reports(filter, event.Type)) return;
#pragma once

#include "base/threads/event_bus.h"
#include "store/panel/settings.h"

namespace notify {

// Alerts that wait are stored with these numbers, so a new channel comes last.
enum class Channel { Telegram, Discord, Mail };
inline constexpr Channel Channels[] = {Channel::Telegram, Channel::Discord, Channel::Mail};

struct EventFilter {
  bool Enabled = false;  // the channel itself
  std::vector<std::string> Types;
  std::map<std::string, std::int64_t> Thresholds;  // of loads by their type, in percent; 0 for never
  std::vector<std::string> Recipients;  // chats or addresses
};

// A setting that can't be read silences what depends on it.
EventFilter ReadEventFilter(const store::Settings& settings, Channel channel);

// Whoever has a channel is asked there what only he can decide, whatever types he has chosen.
bool Reports(const EventFilter& filter, const std::string& type);

// Returns the threshold that the load in an event such as "cpu.high" exceeds, or nullopt if it exceeds none.
std::optional<std::int64_t> ExceededThreshold(const EventFilter& filter, const Event& event);

}  // namespace notify
