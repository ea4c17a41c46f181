#include "notify/selection.h"

namespace notify {

Selection::Selection(const store::Settings& settings, Clock clock)
    : settings_(settings), limiter_(std::chrono::minutes(1), std::move(clock)) {
  for (const Channel channel : Channels) filterOf(channel);
}

EventFilter Selection::filterOf(Channel channel) {
  const auto asked = settings_.Get<&AllSetting::TgBotEnable>();
  const bool isAway = !asked && asked.error().Is(db::Unreachable);
  const EventFilter filter = isAway ? EventFilter() : ReadEventFilter(settings_, channel);
  const auto filters = filters_.Lock();
  if (!isAway) (*filters)[channel] = filter;
  return (*filters)[channel];
}

std::optional<Alert> Selection::Choose(Channel channel, const Event& event) {
  const EventFilter filter = filterOf(channel);
  if (!Reports(filter, event.Type)) return std::nullopt;
  auto alert = AlertOf(event, filter);
  if (!alert || channel == Channel::Telegram || event.Type == "login.attempt") return alert;
  const std::string type = fmt::format("{} {}", static_cast<int>(channel), event.Type);
  return limiter_.Allow(type, event.Source) ? alert : std::nullopt;
}

std::vector<std::string> Selection::Recipients(Channel channel) const {
  const auto filters = filters_.Lock();
  const auto filter = filters->find(channel);
  return filter == filters->end() ? std::vector<std::string>() : filter->second.Recipients;
}

}  // namespace notify
