/*
 * Converts between whole host groups and the rows that store them. BuildHostRows expands a group,
 * GroupHosts folds rows back together by HostGroupKey, and AdoptedHostRows reuses the expansion
 * for a node's groups. Expanded rows start without ids, so TakeOverHostIds has to run before they
 * replace stored rows; otherwise the ids that clients refer to would be lost.
 */
#include "model/inbounds/host_groups.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>

#include "base/text/host_port.h"
#include "base/text/text.h"

namespace {

// Both limits are repeated as literals in the rules of HostGroup::Fields, so change them together.
constexpr std::int64_t highestPort = 65535;
constexpr std::int64_t mostRandomAddresses = 100;

template <class T>
bool contains(const std::vector<T>& list, const T& value) {
  return std::ranges::find(list, value) != list.end();
}

template <class T>
void appendOnce(std::vector<T>& list, const T& value) {
  if (!contains(list, value)) list.push_back(value);
}

std::optional<std::int64_t> parsePort(std::string_view text) {
  // "+443" is read as 443. Port 0 passes too, so "example.com:0" gets 0 rather than the group's
  // port.
  if (text.starts_with('+')) text.remove_prefix(1);
  const auto port = ParseInteger(text);
  return port && *port >= 0 && *port <= highestPort ? port : std::nullopt;
}

// An entry whose port can't be read is an address as a whole.
std::pair<std::string, std::int64_t> parseHostAndPort(const std::string& text, std::int64_t defaultPort) {
  const std::string entry = Trim(text);
  // Without this check, "2001:db8::1" would be split at its last colon into "2001:db8:" and port
  // 1.
  const bool isBareIPv6 = std::ranges::count(entry, ':') >= 2 && !entry.contains('[');
  if (const auto colon = entry.rfind(':'); colon != entry.npos && !isBareIPv6)
    if (const auto port = parsePort(std::string_view(entry).substr(colon + 1)))
      return {std::string(WithoutBrackets(std::string_view(entry).substr(0, colon))), *port};
  return {std::string(WithoutBrackets(entry)), defaultPort};
}

std::vector<std::string> cleanSnis(const std::vector<std::string>& names) {
  std::vector<std::string> cleaned;
  // Trimming comes before the comparison, so " a.com" and "a.com" count as one name; the first
  // occurrence sets the order.
  for (const std::string& name : names)
    if (const std::string trimmed = Trim(name); !trimmed.empty()) appendOnce(cleaned, trimmed);
  return cleaned;
}

// A list of one name only mirrors the SNI that was stored, so a new SNI replaces it.
std::vector<std::string> hostSniPool(const std::string& given, const std::vector<std::string>& names) {
  std::vector<std::string> pool = cleanSnis(names);
  const std::string sni = Trim(given);
  if (sni.empty()) return pool;
  if (pool.size() < 2) return {sni};
  // Erasing first avoids a duplicate: "b" with {"a", "b"} gives {"b", "a"}, and "c" gives {"c",
  // "a", "b"}.
  std::erase(pool, sni);
  pool.insert(pool.begin(), sni);
  return pool;
}

// GroupHosts has already copied the first row's settings into the group, so that row only adds to
// the two lists. The lists skip duplicates, so six rows for two addresses and three inbounds fold
// back into two and three entries.
void addRow(HostGroup& group, const Host& row) {
  appendOnce(group.InboundIds, row.InboundId);
  appendOnce(group.Hosts, row.Port > 0 ? JoinHostPort(row.Address, row.Port) : row.Address);
  // A row without a port is listed without one, and would get the group's when the group is saved again.
  if (row.Port == 0) group.Port = 0;
  group.SortOrder = std::min(group.SortOrder, row.SortOrder);
  group.RandomCount = std::max(group.RandomCount, row.RandomCount);
  if (group.Snis.empty()) group.Snis = row.Snis;
  group.SniSharedRandom |= row.SniSharedRandom;
}

// Matches the rows that have no id yet with stored rows of the same key, in order, and removes those from
// `stored`.
template <class KeyOf>
void takeOverBy(std::vector<Host>& rows, std::vector<Host>& stored, const KeyOf& keyOf) {
  std::multimap<std::invoke_result_t<KeyOf, const Host&>, Host*> free;
  // A multimap keeps equal keys in insertion order, so the earliest stored row is taken first. The
  // pointers hold because `stored` isn't resized before the loop ends.
  for (Host& old : stored) free.emplace(keyOf(old), &old);
  for (Host& row : rows) {
    const auto [match, end] = free.equal_range(keyOf(row));
    if (row.Id != 0 || match == end) continue;
    // The id 0 marks the stored row as used, for the removal at the end.
    row.Id = std::exchange(match->second->Id, 0);
    row.CreatedAt = match->second->CreatedAt;
    free.erase(match);
  }
  std::erase_if(stored, [](const Host& old) { return old.Id == 0; });
}

}  // namespace

std::span<const Field> HostGroup::Fields() {
  using G = HostGroup;
  // These are JSON keys without columns, as groups are stored as Host rows. A new member of
  // HostSettings needs an entry here and in Host::Fields.
  static constexpr Field fields[] = {
      Key<&G::GroupId>("groupId"),
      Key<&G::InboundIds>("inboundIds").Must("required"),
      Key<&G::Hosts>("hosts"),
      Key<&G::SortOrder>("sortOrder"),
      Key<&G::Remark>("remark").Must("required,max=256"),
      Key<&G::ServerDescription>("serverDescription").Must("max=64"),
      Key<&G::IsDisabled>("isDisabled"),
      Key<&G::IsHidden>("isHidden"),
      Key<&G::Tags>("tags"),
      Key<&G::Port>("port").Must("min=0,max=65535"),
      Key<&G::Security>("security").Must("omitempty,oneof=same tls none reality"),
      Key<&G::Sni>("sni"),
      Key<&G::Snis>("snis"),
      Key<&G::SniSharedRandom>("sniSharedRandom"),
      Key<&G::HostHeader>("hostHeader"),
      Key<&G::Path>("path"),
      Key<&G::Alpn>("alpn"),
      Key<&G::Fingerprint>("fingerprint"),
      Key<&G::CipherSuites>("cipherSuites"),
      Key<&G::OverrideSniFromAddress>("overrideSniFromAddress"),
      Key<&G::KeepSniBlank>("keepSniBlank"),
      Key<&G::PinnedPeerCertSha256>("pinnedPeerCertSha256"),
      Key<&G::VerifyPeerCertByName>("verifyPeerCertByName"),
      Key<&G::AllowInsecure>("allowInsecure"),
      Key<&G::EchConfigList>("echConfigList"),
      Key<&G::MuxParams>("muxParams"),
      Key<&G::SockoptParams>("sockoptParams"),
      Key<&G::FinalMask>("finalMask"),
      Key<&G::VlessRoute>("vlessRoute"),
      Key<&G::ExcludeFromSubTypes>("excludeFromSubTypes"),
      Key<&G::NodeGuids>("nodeGuids"),
      Key<&G::MihomoIpVersion>("mihomoIpVersion")
          .Must("omitempty,oneof=dual ipv4 ipv6 ipv4-prefer ipv6-prefer"),
      Key<&G::MihomoX25519>("mihomoX25519"),
      Key<&G::ShuffleHost>("shuffleHost"),
      Key<&G::RandomCount>("randomCount").Must("omitempty,min=1,max=100"),
  };
  return fields;
}

std::string HostGroupKey(const Host& row) {
  // The row's own id keeps ungrouped rows apart: row 12 gets "fallback_12" and forms a group
  // alone.
  return row.GroupId.empty() ? fmt::format("fallback_{}", row.Id) : row.GroupId;
}

std::vector<Host> BuildHostRows(const std::string& groupId, const HostGroup& group) {
  Host row{group};
  row.GroupId = groupId;
  if (row.Security.empty()) row.Security = "same";
  row.Snis = hostSniPool(group.Sni, group.Snis);
  // Sni mirrors the first name of the pool, and a shared random choice needs at least two names.
  row.Sni = row.Snis.empty() ? "" : row.Snis.front();
  row.SniSharedRandom = group.SniSharedRandom && row.Snis.size() >= 2;
  row.RandomCount = std::clamp<std::int64_t>(group.RandomCount, 1, mostRandomAddresses);

  std::vector<Host> rows;
  // A group without addresses still gets one row per inbound, with an empty address and the
  // group's port.
  for (const std::string& entry : group.Hosts.empty() ? std::vector<std::string>(1) : group.Hosts) {
    std::tie(row.Address, row.Port) = parseHostAndPort(entry, group.Port);
    for (const std::int64_t inboundId : group.InboundIds) {
      row.InboundId = inboundId;
      rows.push_back(row);
    }
  }
  return rows;
}

std::vector<HostGroup> GroupHosts(const std::vector<Host>& rows) {
  std::vector<HostGroup> groups;
  // Maps keys to indexes, not pointers, since `groups` may reallocate as it grows. Sorting has to
  // wait until the last row is added, as it invalidates the indexes.
  std::unordered_map<std::string, std::size_t> places;
  for (const Host& row : rows) {
    const auto [place, isNew] = places.try_emplace(HostGroupKey(row), groups.size());
    if (isNew) groups.push_back({row, place->first});
    addRow(groups[place->second], row);
  }
  std::ranges::sort(groups, {}, [](const HostGroup& group) {
    return std::tie(group.SortOrder, group.Remark, group.GroupId);
  });
  return groups;
}

std::vector<Host> AdoptedHostRows(const std::vector<HostGroup>& groups, std::int64_t nodeInboundId,
                                  std::int64_t centralInboundId) {
  std::vector<Host> rows;
  for (HostGroup group : groups) {
    if (!contains(group.InboundIds, nodeInboundId)) continue;
    group.InboundIds = {centralInboundId};
    std::ranges::move(BuildHostRows(group.GroupId, group), std::back_inserter(rows));
  }
  return rows;
}

std::vector<Host> TakeOverHostIds(std::vector<Host>& rows, std::vector<Host> stored) {
  // The exact match has to come first. Say ids 5 and 6 are stored for addresses a and b of one
  // inbound, and the new rows are b and c with the same port: b keeps 6 here, and c takes 5 below.
  // In reverse order, b would take 5.
  takeOverBy(rows, stored, [](const Host& row) { return std::tuple(row.InboundId, row.Address, row.Port); });
  takeOverBy(rows, stored, [](const Host& row) { return row.InboundId; });
  return stored;
}
