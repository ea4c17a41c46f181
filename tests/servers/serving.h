// Tells a manager of servers what to serve, without a database.
#pragma once

#include "servers/inbound_servers.h"

namespace servers {

// Answers the manager's query for this inbound with the one instance given, and passes on whether
// that worked.
template <class Instance, class Server>
Result<void> Serve(InboundServers<Instance, Server>& servers, const Instance& instance) {
  return servers.Follow(instance.Id, [&] { return std::vector{instance}; });
}

template <class Instance, class Server>
void ServeOnly(InboundServers<Instance, Server>& servers, const std::vector<Instance>& instances) {
  (void)servers.FollowAll([&] { return instances; });
}

template <class Instance, class Server>
void ServeNone(InboundServers<Instance, Server>& servers) {
  // Instance is deduced from the manager alone, so {} becomes an empty vector.
  ServeOnly(servers, {});
}

// An empty answer for this id stands for an inbound that is gone.
template <class Instance, class Server>
void Drop(InboundServers<Instance, Server>& servers, std::int64_t inboundId) {
  (void)servers.Follow(inboundId, [] { return std::vector<Instance>(); });
}

}  // namespace servers
