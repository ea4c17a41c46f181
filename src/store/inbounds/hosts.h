// The host rows that an inbound brings along: those made of its external proxies, and those that go with it.
#pragma once

#include "db/record.h"
#include "model/inbounds/hosts.h"
#include "store/writer.h"

namespace store {

// Deletes these hosts and keeps a tombstone for each, as clients may be bound to them.
Result<void> BuryHosts(Write& write, const std::vector<HostTombstone>& hosts);

// DeleteHosts(write, "inbound_id = ?", id) answers how many there were.
template <class... Args>
Result<std::int64_t> DeleteHosts(Write& write, const std::string& condition, const Args&... args) {
  std::vector<HostTombstone> hosts;
  for (const auto& [id, inbound] : TRY((write.Query<std::int64_t, std::int64_t>(
           "SELECT id, inbound_id FROM hosts WHERE " + condition, args...))))
    hosts.push_back({.HostId = id, .InboundId = inbound});
  TRY(BuryHosts(write, hosts));
  return static_cast<std::int64_t>(hosts.size());
}

// One host for each external proxy in the inbound's stream settings; answers their number.
Result<std::int64_t> CreateHostsFromExternalProxy(Write& write, std::int64_t inboundId,
                                                  std::string_view streamSettings);

// Follows a changed list: a host that still is as it was made changes, comes or goes with its entry, one that
// somebody edited stays. Settings without a list change nothing, an empty list does.
Result<void> SyncHostsFromExternalProxy(Write& write, std::int64_t inboundId, std::string_view oldSettings,
                                        std::string_view newSettings);

// Offers an MTProto inbound under its own share address, unless a host does already.
Result<void> CreateHostFromMtprotoCustomShareAddr(Write& write, std::int64_t inboundId, std::string address);

}  // namespace store
