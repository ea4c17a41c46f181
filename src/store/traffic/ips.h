// The IP addresses from which clients were seen in the last 30 minutes, and which panel saw them. Each client
// has one JSON list of addresses, with the time when each was last seen.
//
// The lists are also changed outside the writer, so an update either locks its rows or is a
// compare-and-swap, which merges again if it finds its row changed.
#pragma once

#include <map>

#include "base/time/time_zone.h"
#include "model/traffic/ips.h"
#include "store/writer.h"

namespace store {

inline constexpr std::int64_t ClientIpLifetime = 1800;  // seconds

// Returns the union of the lists, sorted by address, without what was last seen before `oldest` (Unix
// seconds). An address that is in both lists keeps the later time.
std::vector<ClientIpEntry> MergeClientIpEntries(const std::vector<ClientIpEntry>& stored,
                                                const std::vector<ClientIpEntry>& incoming,
                                                std::int64_t oldest);

Result<std::vector<InboundClientIps>> GetAllInboundClientIps(db::Handle& handle);

// Returns the emails of the clients whose traffic the node has reported.
Result<std::vector<std::string>> NodeHostedEmails(db::Handle& handle, std::int64_t nodeId);

// Returns the lists of the clients in NodeHostedEmails.
Result<std::vector<InboundClientIps>> GetNodeInboundClientIps(db::Handle& handle, std::int64_t nodeId);

// Returns what this panel and its nodes have seen since the client's list was cleared. It is for people: no
// IP limit may count it. What an earlier version stored without a time gets `now`.
Result<std::vector<ClientIpEntry>> GetSeenClientIps(db::Handle& handle, const std::string& email, UnixMs now);

// An address of a client, for display.
struct ClientIpInfo {
  std::string IP;
  std::string Time;  // "2026-01-31 14:05:09", or "" if unknown
  std::string Node;  // name of the node that saw it last; "" for this panel

  static std::span<const Field> Fields();
};

// Returns the client's addresses. Never fails: a list that can't be read is empty, and so is the name of a
// node that can't be determined. `ownGuid` is this panel's GUID.
std::vector<ClientIpInfo> GetClientIpsWithNodes(db::Handle& handle, const std::string& email,
                                                const std::string& ownGuid, UnixMs now, const TimeZone& zone);

using ClientIpsByEmail = std::map<std::string, std::vector<ClientIpEntry>>;

// Lists of addresses by the GUID of the panel that saw them.
using ClientIpsByGuid = std::map<std::string, ClientIpsByEmail>;

// Returns the addresses that each panel saw within ClientIpLifetime.
Result<ClientIpsByGuid> GetClientIpsByGuid(db::Handle& handle, UnixMs now);

// Records that the panel with this GUID saw the addresses, in a transaction of its own.
Result<void> RecordLocalClientIps(db::Database& database, const std::string& guid,
                                  const ClientIpsByEmail& seen, UnixMs now);

// Returns the list to store in place of a client's stored one.
using ReviseIps = std::function<std::vector<ClientIpEntry>(const std::string& email,
                                                           const std::vector<ClientIpEntry>& stored)>;

// Revises the lists of the clients in `seen` and deletes those of `gone`, in a transaction of its own that
// locks these lists. A client without a list then gets its entries from `seen`, and `revise` isn't called for
// it.
Result<void> ReviseClientIps(db::Database& database, const ClientIpsByEmail& seen,
                             const std::vector<std::string>& gone, const ReviseIps& revise);

// Merges lists that another panel reported into the stored ones, in a transaction of its own.
Result<void> MergeInboundClientIps(db::Database& database, std::vector<InboundClientIps> records, UnixMs now);

// Empties the client's list. What it held comes back from other panels, as IP limits count it, but neither
// they nor this one show it any more.
Result<void> ClearClientIps(db::Handle& handle, const std::string& email, UnixMs now);

// Removes addresses older than ClientIpLifetime from the lists of clients and from the lists that nodes
// reported, and deletes rows that become empty.
Result<void> PruneStaleClientIps(db::Handle& handle, UnixMs now);

// Moves the list of a renamed client from `old` to `email`, replacing any list stored there.
Result<void> UpdateClientIPs(Write& write, const std::string& old, const std::string& email);

Result<void> DelClientIPs(db::Handle& handle, const std::vector<std::string>& emails);

}  // namespace store
