// The addresses from which clients were seen in the last 30 minutes, with the time.
//
// The lists change outside the writer too: an update that finds its row changed meanwhile merges again.
#pragma once

#include <map>

#include "base/time_zone.h"
#include "model/traffic/ips.h"
#include "store/writer.h"

namespace store {

inline constexpr std::int64_t ClientIpLifetime = 1800;  // seconds

// Both lists without what is older than the limit (seconds); of two sightings of an address the later counts.
std::vector<ClientIpEntry> MergeClientIpEntries(const std::vector<ClientIpEntry>& stored,
                                                const std::vector<ClientIpEntry>& incoming,
                                                std::int64_t oldest);

Result<std::vector<InboundClientIps>> GetAllInboundClientIps(db::Handle& handle);
Result<std::vector<InboundClientIps>> GetNodeInboundClientIps(db::Handle& handle, std::int64_t nodeId);

// The list as JSON, "" when it is empty. Lists of earlier versions get the present as their time.
Result<std::string> GetInboundClientIps(db::Handle& handle, const std::string& email, UnixMs now);

// The emails of the clients that a node serves.
Result<std::vector<std::string>> NodeHostedEmails(db::Handle& handle, std::int64_t nodeId);

// Merges lists that another panel or the core told.
Result<void> MergeInboundClientIps(db::Database& database, std::vector<InboundClientIps> records, UnixMs now);

// Writes the list only while the row still holds the expected text. Answers whether it did.
Result<bool> CasUpdateInboundClientIps(db::Handle& handle, std::int64_t id, const std::string& expected,
                                       const std::string& ips);

Result<void> ClearClientIps(db::Handle& handle, const std::string& email);

// Forgets what is too old, also of the lists that nodes told.
Result<void> PruneStaleClientIps(db::Handle& handle, UnixMs now);

Result<void> UpdateClientIPs(Write& write, const std::string& old, const std::string& email);
Result<void> DelClientIPs(Write& write, const std::vector<std::string>& emails);

// From where clients were seen, and by which panel.
struct ClientIpInfo {
  std::string IP;
  std::string Time;  // "2026-01-31 14:05:09", "" when unknown
  std::string Node;  // "" for this panel

  static std::span<const Field> Fields();
};

// None when nothing is recorded. What names the nodes may be missing.
std::vector<ClientIpInfo> GetClientIpsWithNodes(db::Handle& handle, const std::string& email,
                                                const std::string& ownGuid, UnixMs now, const TimeZone& zone);

// What panels told in the last 30 minutes: by GUID, then by email.
using ClientIpsByGuid = std::map<std::string, std::map<std::string, std::vector<ClientIpEntry>>>;
Result<ClientIpsByGuid> GetClientIpsByGuid(db::Handle& handle, UnixMs now);

}  // namespace store
