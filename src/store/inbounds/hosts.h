// The host rows that are created, updated and deleted along with an inbound. A host is an address under which
// subscriptions offer the inbound.
#pragma once

#include "db/record.h"
#include "model/inbounds/hosts.h"
#include "store/writer.h"

namespace store {

// Deletes the hosts and keeps a row in host_tombstones for each, because clients may still refer to their
// ids.
Result<void> BuryHosts(Write& write, const std::vector<HostTombstone>& hosts);

// Buries the hosts that match a SQL condition, and returns their number:
//   DeleteHosts(write, "inbound_id = ?", id)
template <class... Args>
Result<std::int64_t> DeleteHosts(Write& write, const std::string& condition, const Args&... args) {
  std::vector<HostTombstone> hosts;
  for (const auto& [id, inbound] : TRY((write.Query<std::int64_t, std::int64_t>(
           "SELECT id, inbound_id FROM hosts WHERE " + condition, args...))))
    hosts.push_back({.HostId = id, .InboundId = inbound});
  TRY(BuryHosts(write, hosts));
  return static_cast<std::int64_t>(hosts.size());
}

// Creates a host for each element of "externalProxy" in the stream settings. Returns their number.
Result<std::int64_t> CreateHostsFromExternalProxy(Write& write, std::int64_t inboundId,
                                                  std::string_view streamSettings);

// Applies a change of "externalProxy" between two versions of the stream settings: hosts are updated, added
// and deleted with their elements. Hosts that the operator has edited are left alone. New settings without
// the list change nothing; an empty list deletes the unedited hosts.
Result<void> SyncHostsFromExternalProxy(Write& write, std::int64_t inboundId, std::string_view oldSettings,
                                        std::string_view newSettings);

// Creates a host for the share address of an MTProto inbound, unless an enabled host already offers it.
Result<void> CreateHostFromMtprotoCustomShareAddr(Write& write, std::int64_t inboundId, std::string address);

}  // namespace store
