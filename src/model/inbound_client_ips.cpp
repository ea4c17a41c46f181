/*
 * Names the database columns and JSON keys of InboundClientIps, whose unique email allows one row
 * per client, and the JSON keys of ClientIpEntry.
 */
#include "model/inbound_client_ips.h"

std::span<const Field> InboundClientIps::Fields() {
  static constexpr Field fields[] = {
      Column<&InboundClientIps::Id>("id", "id"),
      Column<&InboundClientIps::ClientEmail>("client_email", "clientEmail").Unique(),
      Column<&InboundClientIps::Ips>("ips", "ips"),
  };
  return fields;
}

std::span<const Field> ClientIpEntry::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientIpEntry::IP>("ip"),
      Key<&ClientIpEntry::Timestamp>("timestamp"),
  };
  return fields;
}
