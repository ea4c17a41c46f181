#include "core/live/quic_search.h"

#include <algorithm>

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto readTimeout = 1s;

// What was on its way is counted by then.
constexpr auto untilStill = 2500ms;

// The core lets go of a silent connection after 30 s.
constexpr auto untilEnded = 45s;

// Whoever has several connections never stops, and others must not pause again and again.
constexpr auto pauseOfSearches = 1min;

std::int64_t countedFor(const std::string& name, const std::vector<Counter>& counters) {
  const std::string his = "user>>>" + name + ">>>traffic>>>";
  std::int64_t bytes = 0;
  for (const Counter& counter : counters)
    if (counter.Name.starts_with(his)) bytes += counter.Value;
  return bytes;
}

}  // namespace

void QuicSearch::Begin(const std::string& name, std::vector<Door> doors) {
  const LockGuard lock(mutex_);
  if (!search_ && clock_() >= restsUntil_) search_ = {.Name = name, .Doors = std::move(doors)};
}

void QuicSearch::Step(CoreApi& api, Connections& connections) {
  const LockGuard lock(mutex_);
  if (!search_) return;
  const auto counters = api.QueryStats(readTimeout);
  if (!counters) return;
  const std::int64_t counted = countedFor(search_->Name, *counters);
  const auto before = std::exchange(search_->Counted, counted);
  if (!before) return;
  const bool isMoving = before != counted;
  const auto passed = clock_() - search_->HeldSince;
  if (search_->Held && isMoving && passed >= untilStill) {
    connections.Release(*search_->Held);
    search_->Others.insert(*std::exchange(search_->Held, std::nullopt));
  }
  // His bytes tell only while they flow without a pause.
  const bool isOver = search_->Held ? passed >= untilEnded : !isMoving || !holdNext(api, connections);
  if (!isOver) return;
  if (search_->Held) connections.Release(*search_->Held);
  search_.reset();
  restsUntil_ = clock_() + pauseOfSearches;
}

// Returns false if there is nothing left to try.
bool QuicSearch::holdNext(CoreApi& api, Connections& connections) {
  const auto online = api.GetUsersStats();
  if (!online) return false;
  std::vector<std::string> addresses;
  if (const auto user = std::ranges::find(*online, search_->Name, &OnlineUser::Email); user != online->end())
    for (const OnlineUser::Ip& ip : user->Ips) addresses.push_back(ip.Address);
  for (const Door& door : search_->Doors)
    for (const QuicConnection& found : connections.FindQuic(door, addresses)) {
      if (search_->Others.contains(found)) continue;
      connections.HoldBack(found);
      search_->Held = found;
      search_->HeldSince = clock_();
      return true;
    }
  return false;
}

}  // namespace core
