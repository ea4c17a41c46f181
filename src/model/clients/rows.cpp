/*
 * Describes four kinds of rows by pairing each listed member with its column name and JSON key.
 * The arrays are static because the returned spans only refer to them. A null key marks a column
 * that has no place in JSON, as for password overrides and device hashes.
 */
#include "model/clients/rows.h"

#include "model/meanings.h"

// The client and the inbound must stay the first two entries, since GivenKey takes the key from
// the first two columns. A key that begins with the client doesn't help to find rows by inbound,
// hence the separate index.
std::span<const Field> ClientInbound::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientInbound::ClientId>("client_id", "clientId"),
      Column<&ClientInbound::InboundId>("inbound_id", "inboundId").Indexes(),
      Column<&ClientInbound::FlowOverride>("flow_override", "flowOverride"),
      Column<&ClientInbound::PasswordOverride>("password_override", nullptr),
      Column<&ClientInbound::CreatedAt>("created_at", "createdAt"),
  };
  return fields;
}

// Names must be unique because a ClientRecord refers to its group by name, not by id.
std::span<const Field> ClientGroup::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientGroup::Id>("id", "id"),
      Column<&ClientGroup::Name>("name", "name").Unique(),
      Column<&ClientGroup::ResetUp>("reset_up", "resetUp"),
      Column<&ClientGroup::ResetDown>("reset_down", "resetDown"),
      Column<&ClientGroup::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
      Column<&ClientGroup::UpdatedAt>("updated_at", "updatedAt").Means(InUnixMs),
  };
  return fields;
}

// Devices are tied to a subscription id and not to a client's row. That id is indexed but not
// unique, so a subscription can have many devices.
std::span<const Field> ClientHwid::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientHwid::Id>("id", "id"),
      Column<&ClientHwid::SubID>("sub_id", "subId").Indexes(),
      Column<&ClientHwid::HwidHash>("hwid_hash", nullptr),
      Column<&ClientHwid::FirstSeen>("first_seen", "firstSeen"),
      Column<&ClientHwid::LastSeen>("last_seen", "lastSeen").Indexes(),
      Column<&ClientHwid::UserAgent>("user_agent", "userAgent"),
      Column<&ClientHwid::DeviceOS>("device_os", "deviceOs"),
      Column<&ClientHwid::OsVersion>("os_version", "osVersion"),
      Column<&ClientHwid::DeviceModel>("device_model", "deviceModel"),
  };
  return fields;
}

// A client can have many links, so the client id is indexed without being unique. The sort index
// isn't unique either: links may share a position, and new ones start at 0. Enable and the expiry
// belong to the link, apart from the client's own.
std::span<const Field> ClientExternalLink::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientExternalLink::Id>("id", "id"),
      Column<&ClientExternalLink::ClientId>("client_id", "clientId").Indexes(),
      Column<&ClientExternalLink::Kind>("kind", "kind").Means("link or subscription"),
      Column<&ClientExternalLink::Value>("value", "value"),
      Column<&ClientExternalLink::Remark>("remark", "remark"),
      Column<&ClientExternalLink::Enable>("enable", "enable"),
      Column<&ClientExternalLink::ExpiryTime>("expiry_time", "expiryTime").Means(InUnixMsOrNever),
      Column<&ClientExternalLink::NamePrefix>("name_prefix", "namePrefix"),
      Column<&ClientExternalLink::LastFetchAt>("last_fetch_at", "lastFetchAt").Means(InUnixMsOrNever),
      Column<&ClientExternalLink::LastFetchError>("last_fetch_error", "lastFetchError"),
      Column<&ClientExternalLink::SortIndex>("sort_index", "sortIndex"),
      Column<&ClientExternalLink::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
  };
  return fields;
}
