#include "net/wireguard/timers.h"

namespace net::wireguard {

void Timers::Start(Timeout timeout, Moment end) {
  ends_[static_cast<int>(timeout)] = end;
  if (end < queuedAt_) moveTo(end);
}

std::optional<Timeout> Timers::TakeEnded(Moment now) {
  const auto earliest = std::ranges::min_element(ends_);
  if (*earliest > now) {
    moveTo(*earliest);
    return std::nullopt;
  }
  *earliest = never;
  return static_cast<Timeout>(earliest - ends_.begin());
}

void Timers::moveTo(Moment moment) {
  TimerQueue::node_type node;  // reused, so that moving allocates nothing
  if (queuedAt_ != never) node = queue_.extract(place_);
  queuedAt_ = never;
  if (moment == never) return;
  if (node) node.key() = moment;
  place_ = node ? queue_.insert(std::move(node)) : queue_.emplace(moment, &peer_);
  queuedAt_ = moment;
}

}  // namespace net::wireguard
