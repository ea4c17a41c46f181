// Ann comes from a new address. If data goes on to come from the old one, too, she uses two devices; if not,
// her phone has changed its network. So the old address counts only once it is heard again.
//
// An address is known until nothing has come from it for two minutes. It is kept out from when it counts
// although the limit is used up, until there is room for it.
#include "changes/traffic/whereabouts.h"

#include <algorithm>
#include <functional>
#include <set>
#include <span>

#include "base/text/host_port.h"

namespace changes {
namespace {

// After how long a silence somebody who is heard again has come anew, and how long he counts. Whoever uses a
// device hardly pauses longer than 5 s. The panel's own servers are asked every 5 s.
constexpr UnixMs silenceOf(Whereabouts::Witness witness) {
  switch (witness) {
    case Whereabouts::Witness::Core: return 5'000;
    case Whereabouts::Witness::OwnServer: return 15'000;
    case Whereabouts::Witness::Node: return Whereabouts::LongSilence;
  }
  return Whereabouts::LongSilence;
}

// A node's report arrives so late. Of two who have come at almost the same time, each panel takes its own for
// the newer one: otherwise both might lock out theirs.
constexpr UnixMs reportLag = 15'000;

// A phone that changes to another network uses both for a moment.
constexpr UnixMs overlap = 1'000;

constexpr UnixMs desertedAfter = 30'000;

// A phone that changes its network is surplus for a few looks at most. A second device goes on trying.
constexpr int triesOfADevice = 10;

bool isV6(std::string_view address) { return address.contains(':'); }

net::Ip networkOf(std::string_view address) {
  const std::string_view ip = WithoutBrackets(address);
  return net::Ip::Parse(ip.substr(0, ip.find('%'))).value_or(net::Ip()).Network();
}

}  // namespace

void Whereabouts::Hear(const std::string& address, UnixMs moment, Witness witness) {
  const auto [known, isNew] = addresses_.try_emplace(address);
  Place& place = known->second;
  if (!isNew && moment <= place.Latest) return;
  const UnixMs silence = moment - place.Latest;
  if (isNew || silence > LongSilence) {
    place = {.Network = networkOf(address),
             .Arrived = witness == Witness::Node ? moment - reportLag : moment,
             .Came = moment};
  } else if (!place.IsKeptOut && silence > silenceOf(witness)) {
    place.Came = moment;
  }
  place.Latest = moment;
  place.Witness = witness;
}

Whereabouts::Verdict Whereabouts::Judge(std::int64_t limit, const IpLimitAllowlist& allowlist, UnixMs now) {
  Verdict verdict;
  std::erase_if(addresses_, [&](const auto& one) {
    const bool isForgotten = now - one.second.Latest > LongSilence;
    if (isForgotten && one.second.IsKeptOut) verdict.Welcome.push_back(one.first);
    return isForgotten;
  });
  Places v4;
  Places v6;
  for (auto& one : addresses_) {
    if (limit > 0 && !allowlist.Contains(one.first)) (isV6(one.first) ? v6 : v4).push_back(&one);
    else if (std::exchange(one.second.IsKeptOut, false)) verdict.Welcome.push_back(one.first);
  }
  judge(std::move(v4), static_cast<std::size_t>(limit), now, verdict);
  judge(std::move(v6), static_cast<std::size_t>(limit), now, verdict);
  return verdict;
}

void Whereabouts::judge(Places places, std::size_t limit, UnixMs now, Verdict& verdict) {
  UnixMs latestCome = 0;
  for (const auto* one : places) latestCome = std::max(latestCome, one->second.Came);
  const auto counts = [&](const auto* one) {
    const Place& place = one->second;
    return now - place.Latest < silenceOf(place.Witness) &&
           (place.Came == latestCome || place.Latest > latestCome + overlap);
  };
  const auto others = std::ranges::stable_partition(places, counts);
  const std::span counting(places.begin(), others.begin());
  std::ranges::sort(counting, std::greater(), [](const auto* one) { return one->second.Arrived; });

  std::set<net::Ip> kept;
  UnixMs allHeard = now;  // until when each of them was
  for (std::size_t i = 0; i < places.size(); ++i) {
    auto& [address, place] = *places[i];
    const bool isCounting = i < counting.size();
    if (kept.size() < limit || kept.contains(place.Network)) {
      if (isCounting) {
        kept.insert(place.Network);
        allHeard = std::min(allHeard, place.Latest);
      }
      if (std::exchange(place.IsKeptOut, false)) verdict.Welcome.push_back(address);
      continue;
    }
    if (place.Witness == Witness::Node || place.Latest <= place.Judged) continue;
    const bool isDeserted = place.Witness == Witness::Core && now - place.Latest >= desertedAfter;
    if (!isCounting && !isDeserted) continue;
    if (isCounting && allHeard > place.Judged) ++place.Tries;
    place.Judged = place.Latest;
    place.IsKeptOut = place.IsKeptOut || isCounting;
    (isCounting ? verdict.Surplus : verdict.Deserted).push_back(address);
  }
}

std::optional<UnixMs> Whereabouts::LastHeard(const std::string& address) const {
  const auto known = addresses_.find(address);
  return known == addresses_.end() ? std::nullopt : std::optional(known->second.Latest);
}

bool Whereabouts::IsKeptOut(const std::string& address) const {
  const auto known = addresses_.find(address);
  return known != addresses_.end() && known->second.IsKeptOut;
}

bool Whereabouts::IsBeyondLimit() const {
  return std::ranges::any_of(
      addresses_, [](const auto& one) { return one.second.IsKeptOut && one.second.Tries >= triesOfADevice; });
}

bool Whereabouts::IsServedByPanel(const std::string& address) const {
  const auto known = addresses_.find(address);
  return known != addresses_.end() && known->second.Witness == Witness::OwnServer;
}

}  // namespace changes
