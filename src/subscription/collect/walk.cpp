#include "subscription/collect/walk.h"

#include "base/logging/logger.h"
#include "net/international_name.h"
#include "subscription/collect/reach.h"

namespace subscription {
namespace {

std::vector<std::int64_t> rulesOf(const Client& client) {
  return EffectiveClientHostRuleIds(client).value_or(std::vector<std::int64_t>());
}

ClientTraffic statsForClient(const Walk::Member& member) {
  if (member.Traffic) return *member.Traffic;
  const Client& client = member.Client;
  return {.Enable = client.Enable, .ExpiryTime = client.ExpiryTime, .Total = client.TotalGB};
}

}  // namespace

void Walk::Add(const std::shared_ptr<const InboundView>& inbound, std::vector<Member> members) {
  inbounds_.push_back(inbound);
  if (members.empty()) return;
  const std::string address = addressOf(inbound->Row);
  const Hosts usable = UsableHosts(*inbound, options_.Format);
  const store::HostPlaces places = placesOf(members);
  std::vector<Endpoint> ofAllHosts;  // drawn once for the clients without rules

  for (Member& member : members) {
    const auto bound = ClientHostBinding(rulesOf(member.Client), places, inbound->Row.Id, usable);
    if (bound && bound->empty()) {
      hasHiddenClient_ = true;
      continue;
    }
    Entry entry{.Inbound = inbound, .Traffic = statsForClient(member), .Address = address};
    entry.Client = std::move(member.Client);
    if (options_.HostsFirst && !usable.empty()) {
      for (const Host* host : bound.value_or(usable)) {
        entry.Endpoints = endpointsOf({host}, entry);
        entries_.emplace_back(entry, host);
      }
      continue;
    }
    if (!bound && ofAllHosts.empty()) ofAllHosts = endpointsOf(usable, entry);
    entry.Endpoints = bound ? endpointsOf(*bound, entry) : ofAllHosts;
    entries_.emplace_back(std::move(entry), nullptr);
  }
}

void Walk::Finish(Content& content) {
  if (options_.HostsFirst) {
    std::vector<const InboundView*> inbounds;
    for (const auto& inbound : inbounds_) inbounds.push_back(inbound.get());
    const auto orders = OrderHosts(std::move(inbounds));
    std::ranges::stable_sort(entries_, [&](const auto& a, const auto& b) {
      return a.second && (!b.second || orders.at(a.second->Id) < orders.at(b.second->Id));
    });
  }
  content.Entries.reserve(entries_.size());
  for (auto& [entry, host] : entries_) content.Entries.push_back(std::move(entry));
  content.HasHiddenClient = hasHiddenClient_;
}

std::string Walk::addressOf(const Inbound& inbound) {
  if (!inbound.NodeID) return ResolveInboundAddress(inbound, {}, options_.Address);
  if (!nodes_) {
    const auto nodes = store::ReadNodeAddresses(database_);
    logger::WarnIfFailed(nodes, "subscription: load nodes failed");
    nodes_ = nodes.value_or(store::NodeAddresses());
  }
  return ResolveInboundAddress(inbound, *nodes_, options_.Address);
}

// After a failure, no host is known, which hides the inbound from every client that has rules.
store::HostPlaces Walk::placesOf(const std::vector<Member>& members) {
  std::vector<std::int64_t> ids;
  for (const Member& member : members) std::ranges::copy(rulesOf(member.Client), std::back_inserter(ids));
  if (ids.empty()) return {};
  const auto places = store::FindHostPlaces(database_, ids);
  logger::WarnIfFailed(places, "SubService - clientHostBinding");
  return places.value_or(store::HostPlaces());
}

std::vector<Endpoint> Walk::endpointsOf(const Hosts& hosts, const Entry& entry) {
  std::vector<Endpoint> endpoints;
  if (hosts.empty()) endpoints = AdvertisedEndpoints(*entry.Inbound, entry.Address);
  for (const Host* host : hosts)
    std::ranges::move(hostEndpoints_.Of(*host, entry.Address, entry.Inbound->Row.Port),
                      std::back_inserter(endpoints));
  for (Endpoint& endpoint : endpoints)
    for (std::string* name : {&endpoint.Address, &endpoint.Sni, &endpoint.HostHeader})
      *name = net::AsciiName(*name);  // apps don't translate it
  return endpoints;
}

}  // namespace subscription
