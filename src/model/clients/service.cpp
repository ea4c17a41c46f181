#include "model/clients/service.h"

#include "base/text/text.h"
#include "model/traffic/client.h"

namespace {

using Place = ServiceFacts::Place;

constexpr std::string_view ofServers[] = {Hindrance::CoreStopped, Hindrance::ServerAway, Hindrance::LeftOut,
                                          Hindrance::OldSubscription, Hindrance::OldLink};

constexpr UnixMs betweenFetches = 24 * 60 * 60'000;  // at most, if his apps fetch at all

// Returns what keeps him from being served anywhere, whatever his servers do.
std::string_view reasonOf(const ServiceFacts& facts, UnixMs now) {
  const std::string_view endedBy = facts.Enable ? std::string_view() : facts.EndedBy;
  if (endedBy == EndedByExpiry || (facts.ExpiryTime > 0 && facts.ExpiryTime <= now)) return Hindrance::Ended;
  if (endedBy == EndedByQuota || (facts.Total > 0 && facts.Used >= facts.Total)) return Hindrance::UsedUp;
  if (!facts.Enable) return Hindrance::Off;
  if (facts.HasOtherServers) return "";
  if (facts.Places.empty()) return Hindrance::NoServer;
  return std::ranges::none_of(facts.Places, &Place::Enable) ? Hindrance::InboundOff : "";
}

// Returns the client's inbounds for which his apps need new links, though the servers are well. An inbound
// that they don't know yet counts only if they can use no other. What his apps know is at most `late` older
// than his last connection.
std::vector<const Place*> outdatedPlaces(const ServiceFacts& facts, UnixMs late) {
  const UnixMs told = std::max({facts.CreatedAt, facts.LastSubFetch, facts.LastOnline - late});
  const auto wasThen = [&](const ToldPeriod& one) { return one.Has(told); };
  std::vector<const Place*> outdated, unknown;
  bool hasGood = facts.HasOtherServers;
  for (const Place& place : facts.Places) {
    if (!place.Enable || !place.Hindrance.empty()) continue;
    if (place.Since > told) unknown.push_back(&place);
    else if (std::ranges::any_of(place.Refused, wasThen)) outdated.push_back(&place);
    else hasGood = true;
  }
  if (hasGood) return outdated;
  // Whoever was moved, and is online all the same, has got his links in another way: his old connections
  // ended.
  if (late > Outliving && outdated.empty()) return outdatedPlaces(facts, Outliving);
  outdated.insert(outdated.end(), unknown.begin(), unknown.end());
  return outdated;
}

}  // namespace

std::span<const Field> Hindrance::Fields() {
  static const std::string reasons = [] {
    std::vector<std::string> lines;
    for (const auto& [reason, since, until] : ReasonSpans)
      lines.push_back(fmt::format("{}: {}, until {}", reason, since, until));
    return Join(lines, "; ");
  }();
  static const Field fields[] = {
      Key<&Hindrance::Reason>("reason").Means(reasons.c_str()),
      Key<&Hindrance::Inbounds>("inbounds").Means("where it holds; missing: wherever he is").OmitEmpty(),
  };
  return fields;
}

ClientService ServiceOf(const ServiceFacts& facts, UnixMs now) {
  if (const auto reason = reasonOf(facts, now); !reason.empty()) return {false, {{std::string(reason)}}};

  // An inbound that is switched off is missing in subscriptions, so nobody who has others misses it.
  ClientService service{.IsServed = facts.HasOtherServers};
  std::vector<Hindrance> atServers;
  for (const std::string_view reason : ofServers) atServers.push_back({std::string(reason)});
  const std::vector<const Place*> outdated =
      outdatedPlaces(facts, facts.LastSubFetch ? betweenFetches : Outliving);
  const std::string_view old = facts.LastSubFetch ? Hindrance::OldSubscription : Hindrance::OldLink;
  for (const Place& place : facts.Places) {
    if (!place.Enable) continue;
    service.IsServed |= place.Hindrance.empty();
    const std::string_view reason = std::ranges::count(outdated, &place) ? old : place.Hindrance;
    for (Hindrance& hindrance : atServers)
      if (hindrance.Reason == reason) hindrance.Inbounds.push_back(place.Inbound);
  }
  std::erase_if(atServers, [](const Hindrance& one) { return one.Inbounds.empty(); });
  if (atServers.size() == 1 && !facts.HasOtherServers &&
      std::ssize(atServers[0].Inbounds) == std::ranges::count(facts.Places, true, &Place::Enable))
    atServers[0].Inbounds.clear();

  if (facts.IsBeyondIPs && service.IsServed)
    service.Hindrances.push_back({std::string(Hindrance::BeyondIPs)});
  std::ranges::move(atServers, std::back_inserter(service.Hindrances));
  const auto add = [&](bool holds, std::string_view reason) {
    if (holds && !std::ranges::count(service.Hindrances, reason, &Hindrance::Reason))
      service.Hindrances.push_back({std::string(reason)});
  };
  add(facts.Refused.HasSurplus, Hindrance::BeyondDevices);
  add(facts.Refused.HasUnnamed, Hindrance::UnnamedDevice);
  add(facts.Refused.MayReturn, Hindrance::OldSubscription);
  return service;
}

ClientService Together(const std::vector<Sharer>& sharers) {
  const auto rank = [](const Sharer& one) {
    return one.Service.Hindrances.empty() ? 2 : one.Service.IsServed ? 1 : 0;
  };
  const auto best = std::ranges::max_element(sharers, {}, rank);
  if (best == sharers.end()) return {};
  ClientService service = best->Service;
  if (!service.IsServed) return service;
  for (const Sharer& one : sharers)
    for (const Hindrance& hindrance : one.Service.Hindrances)
      if (&one != &*best && std::ranges::count(ofServers, hindrance.Reason))
        service.Hindrances.push_back(
            {hindrance.Reason, hindrance.Inbounds.empty() ? one.Inbounds : hindrance.Inbounds});
  return service;
}
