#include "notify/event_filter.h"

#include "base/maps.h"
#include "base/text/text.h"
#include "model/events.h"
#include "model/panel/telegram.h"

namespace notify {
namespace {

using S = AllSetting;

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

template <auto isOn, auto events, auto cpu, auto memory>
EventFilter read(const store::Settings& settings, Channel channel) {
  return {.Enabled = settings.Get<isOn>().value_or(false),
          .Types = CommaList(settings.Get<events>().value_or("")),
          .Thresholds = {{"cpu.high", settings.Get<cpu>().value_or(0)},
                         {"memory.high", settings.Get<memory>().value_or(0)}},
          .Recipients = recipientsOf(settings, channel)};
}

}  // namespace

EventFilter ReadEventFilter(const store::Settings& settings, Channel channel) {
  switch (channel) {
    case Channel::Telegram:
      return read<&S::TgBotEnable, &S::TgEnabledEvents, &S::TgCpu, &S::TgMemory>(settings, channel);
    case Channel::Discord:
      return read<&S::DiscordBotEnable, &S::DiscordEnabledEvents, &S::DiscordCpu, &S::DiscordMemory>(settings,
                                                                                                     channel);
    case Channel::Mail:
      return read<&S::SmtpEnable, &S::SmtpEnabledEvents, &S::SmtpCpu, &S::SmtpMemory>(settings, channel);
  }
  std::unreachable();
}

bool Reports(const EventFilter& filter, const std::string& type) {
  const bool isQuestion = type == "panel.copy";  // which only the operator can answer
  return filter.Enabled && (isQuestion || std::ranges::count(filter.Types, type));
}

std::optional<std::int64_t> ExceededThreshold(const EventFilter& filter, const Event& event) {
  const auto* load = std::any_cast<SystemMetricData>(&event.Data);
  const std::int64_t threshold = ValueIn(filter.Thresholds, event.Type).value_or(0);
  if (!load || threshold <= 0 || load->Percent <= static_cast<double>(threshold)) return std::nullopt;
  return threshold;
}

}  // namespace notify
