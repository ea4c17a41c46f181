#include "notify/event_filter.h"

#include "base/maps.h"
#include "base/text/text.h"
#include "model/events.h"
#include "model/panel/telegram.h"

namespace notify {
namespace {

struct Keys {
  const char* Switch;
  std::string Prefix;  // of all other keys
};

Keys keysOf(Channel channel) {
  switch (channel) {
    case Channel::Telegram: return {"tgBotEnable", "tg"};
    case Channel::Discord: return {"discordBotEnable", "discord"};
    case Channel::Mail: return {"smtpEnable", "smtp"};
  }
  std::unreachable();
}

std::vector<std::string> telegramChats(const store::Settings& settings) {
  std::vector<std::string> chats;
  for (const std::int64_t chat :
       ParseAdminChats(settings.Get<&AllSetting::TgBotChatId>().value_or("")).value_or(AdminChats()).Ids)
    chats.push_back(std::to_string(chat));
  return chats;
}

std::vector<std::string> recipientsOf(const store::Settings& settings, Channel channel) {
  switch (channel) {
    case Channel::Telegram: return telegramChats(settings);
    case Channel::Discord: return {"Discord"};
    case Channel::Mail: return CommaList(settings.Get<&AllSetting::SmtpTo>().value_or(""));
  }
  std::unreachable();
}

// What the setting of a load's threshold is called behind the channel's prefix.
constexpr std::pair<const char*, const char*> loads[] = {{"cpu.high", "Cpu"}, {"memory.high", "Memory"}};

}  // namespace

EventFilter ReadEventFilter(const store::Settings& settings, Channel channel) {
  const Keys keys = keysOf(channel);
  EventFilter filter{.Enabled = settings.GetBool(keys.Switch).value_or(false),
                     .Types = CommaList(settings.GetString(keys.Prefix + "EnabledEvents").value_or("")),
                     .Recipients = recipientsOf(settings, channel)};
  for (const auto& [type, key] : loads)
    filter.Thresholds[type] = settings.GetInt(keys.Prefix + key).value_or(0);
  return filter;
}

bool Reports(const EventFilter& filter, const std::string& type) {
  return filter.Enabled && std::ranges::count(filter.Types, type);
}

std::optional<std::int64_t> ExceededThreshold(const EventFilter& filter, const Event& event) {
  const auto* load = std::any_cast<SystemMetricData>(&event.Data);
  const std::int64_t threshold = ValueIn(filter.Thresholds, event.Type).value_or(0);
  if (!load || threshold <= 0 || load->Percent <= static_cast<double>(threshold)) return std::nullopt;
  return threshold;
}

}  // namespace notify
