// A listener of the core or of one of the panel's own protocol servers.
#pragma once

#include "base/fields.h"
#include "base/time.h"
#include "model/traffic/client.h"

// The inbound whose fallback this one is.
struct InboundParent {
  std::int64_t MasterId = 0;
  std::string Path;

  static std::span<const Field> Fields();
};

struct Inbound {
  std::int64_t Id = 0;
  std::int64_t UserId = 0;
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;
  std::int64_t Total = 0;  // 0 is unlimited
  std::string Remark;
  std::int64_t SubSortIndex = 1;
  bool ExcludeFromSub = false;
  bool Enable = false;
  UnixMs ExpiryTime = 0;
  std::string TrafficReset = "never";  // "never", "hourly", "daily", "weekly", "monthly"
  std::int64_t TrafficResetDay = 1;
  UnixMs LastTrafficResetTime = 0;
  std::string Listen;  // "" is every interface
  std::int64_t Port = 0;
  std::string Protocol;  // see model/protocols/table.h
  RawJson Settings;  // the clients are in it, see model/inbounds/document.h
  RawJson StreamSettings;
  std::string Tag;  // unique
  RawJson Sniffing;
  std::optional<std::int64_t> NodeID;  // absent: served by this panel
  std::string ShareAddrStrategy = "node";  // "node", "listen", "custom"
  std::string ShareAddr;
  bool DisableFlow = false;
  std::string OriginNodeGuid;  // the panel it was adopted from

  // Loaded on request, never written with the inbound.
  std::vector<ClientTraffic> ClientStats;
  std::optional<InboundParent> FallbackParent;

  static constexpr const char* Table = "inbounds";
  static std::span<const Field> Fields();
};

// Where an inbound hands connections that are not its own.
struct InboundFallback {
  std::int64_t Id = 0;
  std::int64_t MasterId = 0;
  std::int64_t ChildId = 0;  // 0: Dest alone tells
  std::string Name;
  std::string Alpn;
  std::string Path;
  std::string Dest;
  std::int64_t Xver = 0;
  std::int64_t SortOrder = 0;

  static constexpr const char* Table = "inbound_fallbacks";
  static std::span<const Field> Fields();
};
