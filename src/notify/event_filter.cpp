#include "notify/event_filter.h"

#include "base/text.h"
#include "model/events.h"

namespace notify {
namespace {

struct Keys {
  const char* Switch;
  std::string Prefix;  // of the others
};

Keys keysOf(Channel channel) {
  switch (channel) {
    case Channel::Telegram: return {"tgBotEnable", "tg"};
    case Channel::Discord: return {"discordBotEnable", "discord"};
    case Channel::Mail: return {"smtpEnable", "smtp"};
  }
  std::unreachable();
}

}  // namespace

EventFilter ReadEventFilter(const store::Settings& settings, Channel channel) {
  const Keys keys = keysOf(channel);
  return {.Enabled = settings.GetBool(keys.Switch).value_or(false),
          .Types = CommaList(settings.GetString(keys.Prefix + "EnabledEvents").value_or("")),
          .Cpu = settings.GetInt(keys.Prefix + "Cpu").value_or(0),
          .Memory = settings.GetInt(keys.Prefix + "Memory").value_or(0)};
}

bool Reports(const EventFilter& filter, const std::string& type) {
  return filter.Enabled && std::ranges::count(filter.Types, type);
}

std::optional<std::int64_t> ExceededThreshold(const EventFilter& filter, const Event& event) {
  const auto* load = std::any_cast<SystemMetricData>(&event.Data);
  const std::int64_t threshold = event.Type == "cpu.high" ? filter.Cpu : filter.Memory;
  if (!load || threshold <= 0 || load->Percent <= static_cast<double>(threshold)) return std::nullopt;
  return threshold;
}

}  // namespace notify
