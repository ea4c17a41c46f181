// A device that fetched a subscription.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct ClientHwid {
  std::int64_t Id = 0;
  std::string SubID;
  // Kept in its column only: Fields() gives it no JSON key, so don't expect it in JSON built from
  // there.
  std::string HwidHash;
  UnixMs FirstSeen = 0;
  UnixMs LastSeen = 0;
  std::string UserAgent;
  std::string DeviceOS;
  std::string OsVersion;
  std::string DeviceModel;

  static constexpr const char* Table = "client_hwids";
  static std::span<const Field> Fields();
};
