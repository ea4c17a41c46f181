#include "core/connections/openings.h"

#include <algorithm>
#include <vector>

namespace core {
namespace {

constexpr UnixMs minute = 60'000;
constexpr UnixMs window = 5 * minute;

constexpr std::size_t busyHousehold = 1000;
constexpr std::size_t timesTheUsual = 10;

}  // namespace

Opener GreediestOf(FlowCounts flows, std::size_t fewest) {
  if (flows.empty()) return {};
  const auto most = std::ranges::max_element(flows, {}, [](const auto& one) { return one.second; });
  const Opener greediest{most->first, most->second};
  flows.erase(most);
  std::vector<std::size_t> others;
  for (const auto& [name, count] : flows) others.push_back(count);
  const auto middle = others.begin() + std::ssize(others) / 2;
  std::ranges::nth_element(others, middle);
  const std::size_t usual = others.empty() ? 0 : *middle;
  return greediest.Flows < std::max(fewest, timesTheUsual * usual) ? Opener() : greediest;
}

void Openings::Add(std::string_view name, UnixMs now) {
  const auto minutes = minutes_.Lock();
  if (minutes->empty() || now - minutes->back().first >= minute) {
    minutes->emplace_back(now, FlowCounts());
    while (now - minutes->front().first > window) minutes->pop_front();
  }
  ++minutes->back().second[std::string(name)];
}

Opener Openings::TakeGreediest(UnixMs now, std::size_t fewest) {
  const auto minutes = minutes_.Lock();
  FlowCounts all;
  for (const auto& [begin, counts] : *minutes)
    if (now - begin <= window)
      for (const auto& [name, count] : counts) all[name] += count;
  Opener greediest = GreediestOf(std::move(all), std::max(busyHousehold, fewest));
  for (auto& [begin, counts] : *minutes) counts.erase(greediest.Name);
  return greediest;
}

}  // namespace core
