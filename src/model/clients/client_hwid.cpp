/*
 * Ties the members of ClientHwid to columns and JSON keys, with indexes for the subscription id
 * and the time last seen.
 */
#include "model/clients/client_hwid.h"

std::span<const Field> ClientHwid::Fields() {
  // The hash has a column but nullptr in place of a JSON key.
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
