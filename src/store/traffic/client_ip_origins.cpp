/*
 * Builds the list of addresses shown for one client and names the node that saw each of them last.
 * The client's own list decides which addresses appear; what panels reported just adds a node name
 * to them, so an address found in reports alone isn't returned. A second query groups the same
 * reports by panel GUID and email. Both read reports through freshEntries, which leaves out what
 * is older than ClientIpLifetime.
 */
#include "store/traffic/client_ip_origins.h"

#include "base/logger.h"
#include "db/record.h"
#include "model/node.h"
#include "model/traffic/node_client_ip.h"
#include "store/traffic/client_ips.h"

namespace store {
namespace {

// Text that doesn't parse gives no entries, so one bad row doesn't spoil the rest. now is in
// milliseconds and entries are in seconds, hence the division.
std::vector<ClientIpEntry> freshEntries(const RawJson& ips, UnixMs now) {
  const auto entries = ListFromJson<ClientIpEntry>(ips.Text);
  if (!entries) return {};
  return MergeClientIpEntries({}, *entries, now / 1000 - ClientIpLifetime);
}

// Which panel saw an address last.
std::unordered_map<std::string, std::string> attribution(db::Handle& handle, const std::string& email,
                                                         UnixMs now) {
  // A new pair starts at time 0 without a GUID. On equal times the row that was read first keeps
  // the address.
  std::unordered_map<std::string, std::pair<std::int64_t, std::string>> latest;
  for (const NodeClientIp& row :
       db::Find<NodeClientIp>(handle, "WHERE email = ?", email).value_or(std::vector<NodeClientIp>()))
    for (const ClientIpEntry& entry : freshEntries(row.Ips, now))
      if (auto& [time, guid] = latest[entry.IP]; entry.Timestamp > time) {
        time = entry.Timestamp;
        guid = row.NodeGuid;
      }
  std::unordered_map<std::string, std::string> guids;
  for (auto& [ip, seen] : latest) guids[ip] = std::move(seen.second);
  return guids;
}

// Nodes without a GUID of their own are told apart by their ids.
std::unordered_map<std::string, std::string> nodeNames(db::Handle& handle, const std::string& ownGuid) {
  const auto nodes = db::Find<Node>(handle, "").value_or(std::vector<Node>());
  // This panel counts as the first holder of its GUID. A node with id 7 that reports the same GUID
  // raises the count to 2 and is filed as "node:7".
  std::unordered_map<std::string, int> holders{{ownGuid, 1}};
  for (const Node& node : nodes) ++holders[node.Guid];
  std::unordered_map<std::string, std::string> names;
  for (const Node& node : nodes) {
    const bool isUnique = !node.Guid.empty() && holders[node.Guid] == 1;
    names[isUnique ? node.Guid : fmt::format("node:{}", node.Id)] = node.Name;
  }
  return names;
}

}  // namespace

std::vector<ClientIpInfo> GetClientIpsWithNodes(db::Handle& handle, const std::string& email,
                                                const std::string& ownGuid, UnixMs now,
                                                const TimeZone& zone) {
  const std::string list = GetInboundClientIps(handle, email, now).value_or("");
  const auto entries = ListFromJson<ClientIpEntry>(list);
  if (!entries) return {};
  const auto guids = attribution(handle, email, now);
  const auto names = nodeNames(handle, ownGuid);
  std::vector<ClientIpInfo> infos;
  for (const ClientIpEntry& entry : *entries) {
    if (entry.IP.empty()) continue;
    ClientIpInfo& info = infos.emplace_back(ClientIpInfo{.IP = entry.IP});
    if (entry.Timestamp > 0) info.Time = FormatTime(entry.Timestamp * 1000, zone);
    const auto guid = guids.find(entry.IP);
    // Node stays empty if no report has the address or this panel saw it last.
    if (guid == guids.end() || guid->second == ownGuid) continue;
    if (const auto name = names.find(guid->second); name != names.end()) info.Node = name->second;
  }
  return infos;
}

Result<ClientIpsByGuid> GetClientIpsByGuid(db::Handle& handle, UnixMs now) {
  ClientIpsByGuid byGuid;
  for (const NodeClientIp& row :
       TRY(db::Find<NodeClientIp>(handle, "WHERE node_guid <> '' AND email <> ''"))) {
    auto entries = freshEntries(row.Ips, now);
    // Skipped before byGuid is touched, so that no panel or email appears with an empty list.
    if (entries.empty()) continue;
    SortClientIpEntries(entries);
    byGuid[row.NodeGuid][row.Email] = std::move(entries);
  }
  return byGuid;
}

std::span<const Field> ClientIpInfo::Fields() {
  static constexpr Field fields[] = {Key<&ClientIpInfo::IP>("ip"), Key<&ClientIpInfo::Time>("time"),
                                     Key<&ClientIpInfo::Node>("node")};
  return fields;
}

}  // namespace store
