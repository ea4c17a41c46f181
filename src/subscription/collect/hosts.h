// Hosts in a subscription: which of them a client gets, the endpoints that they become, and their order.
#pragma once

#include <compare>

#include "store/views/subscription.h"
#include "subscription/collect/entry.h"

namespace subscription {

using Hosts = std::vector<const Host*>;

// Returns the inbound's hosts that are enabled and not excluded from the format.
Hosts UsableHosts(const InboundView& inbound, Format format);

// Applies a client's host rules to the usable hosts of an inbound. Returns those that the rules name, in the
// rules' order, and nullopt if the rules say nothing about this inbound. An empty list hides the inbound from
// the client. `places` are those of all hosts that the rules name.
std::optional<Hosts> ClientHostBinding(const std::vector<std::int64_t>& rules,
                                       const store::HostPlaces& places, std::int64_t inboundId,
                                       const Hosts& usable);

// Turns hosts into endpoints, and remembers the random choices that hold for a whole response.
class HostEndpoints {
 public:
  // Returns one endpoint or, for a CIDR block, several at random addresses. `address` and `port` are the
  // inbound's.
  std::vector<Endpoint> Of(const Host& host, const std::string& address, std::int64_t port);

 private:
  std::string endpointSni(const Host& host);

  std::unordered_map<std::string, std::string> sharedGroupSni_;
};

// The place of a host's entries when hosts come first. The hosts of a group stay together.
struct HostEntryOrder {
  std::int64_t SortOrder = 0;  // the lowest in the group
  std::string Remark;  // of the group's first host
  std::string GroupId;
  std::int64_t InboundSort = 0;
  std::int64_t InboundId = 0;
  std::int64_t HostId = 0;

  auto operator<=>(const HostEntryOrder&) const = default;
};

// Returns the order of all hosts of these inbounds, by host id.
std::unordered_map<std::int64_t, HostEntryOrder> OrderHosts(std::vector<const InboundView*> inbounds);

}  // namespace subscription
