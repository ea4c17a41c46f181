/*
 * Describes the address entries and the two kinds of rows that keep lists of them, and writes such
 * lists as JSON. Entries are sorted before they are written, so the same set gives the same text,
 * whatever order it came in.
 */
#include "model/traffic/ips.h"

#include "model/meanings.h"

std::span<const Field> ClientIpEntry::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientIpEntry::IP>("ip"),
      Key<&ClientIpEntry::Timestamp>("timestamp").Means(InUnixSeconds),
  };
  return fields;
}

void SortClientIpEntries(std::vector<ClientIpEntry>& entries) {
  std::ranges::sort(entries, {}, [](const ClientIpEntry& entry) {
    // The pair type is spelled out so that it refers to the address instead of copying it. Entries
    // (5, b), (5, a) and (3, c) end up as c, a, b.
    return std::pair<std::int64_t, const std::string&>(entry.Timestamp, entry.IP);
  });
}

std::string MarshalClientIpEntries(std::vector<ClientIpEntry>& entries) {
  SortClientIpEntries(entries);
  return ToJson(entries).Text;
}

std::span<const Field> InboundClientIps::Fields() {
  static constexpr Field fields[] = {
      Column<&InboundClientIps::Id>("id", "id"),
      Column<&InboundClientIps::ClientEmail>("client_email", "clientEmail").Unique(),
      Column<&InboundClientIps::Ips>("ips", "ips"),
      Column<&InboundClientIps::ClearedAt>("cleared_at", "clearedAt").Means(InUnixSeconds),
  };
  return fields;
}

std::span<const Field> NodeClientIp::Fields() {
  static constexpr Field fields[] = {
      Column<&NodeClientIp::Id>("id", "id"),
      Column<&NodeClientIp::NodeGuid>("node_guid", "nodeGuid"),
      Column<&NodeClientIp::Email>("email", "email"),
      Column<&NodeClientIp::Ips>("ips", "ips"),
  };
  return fields;
}
