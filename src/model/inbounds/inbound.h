// An inbound, which is a listener of the core or of one of the panel's own protocol servers, and its
// fallbacks.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"
#include "model/traffic/client.h"

// Identifies the inbound that uses another one as its fallback.
struct InboundParent {
  std::int64_t Id = 0;
  std::string Path;

  static std::span<const Field> Fields();
};

// Fields() tells units, and what 0 means.
struct Inbound {
  std::int64_t Id = 0;
  std::int64_t UserId = 0;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::int64_t Total = 0;
  std::string Remark;
  std::int64_t SubSortIndex = 1;
  bool ExcludeFromSub = false;
  bool Enable = false;
  std::string EndedBy;  // see EndedByQuota
  UnixMs ExpiryTime = 0;
  std::string TrafficReset = "never";
  std::int64_t TrafficResetDay = 1;
  UnixMs LastTrafficResetTime = 0;
  std::string Listen;  // "" is every interface
  std::int64_t Port = 0;
  std::string Protocol;  // see model/protocols.h
  RawJson Settings;  // includes the clients' entries, see model/inbounds/document.h
  RawJson StreamSettings;
  std::string Tag;  // unique
  RawJson Sniffing;
  std::optional<std::int64_t> NodeID;  // nullopt: served by this panel
  std::string ShareAddrStrategy = "node";
  std::string ShareAddr;
  bool DisableFlow = false;
  std::string OriginNodeGuid;  // the panel it was adopted from
  RawJson Certificates;  // what its server shows to clients, see model/inbounds/certificates.h

  // Loaded on request, never written with the inbound.
  std::vector<ClientTraffic> ClientStats;
  std::optional<InboundParent> FallbackParent;

  static constexpr const char* Table = "inbounds";
  static std::span<const Field> Fields();
};

// A destination to which the inbound ParentId forwards connections that don't speak its protocol.
struct InboundFallback {
  std::int64_t Id = 0;
  std::int64_t ParentId = 0;
  std::int64_t ChildId = 0;  // the inbound that receives them; 0 if only Dest is given
  std::string Name;
  std::string Alpn;
  std::string Path;
  std::string Dest;
  std::int64_t Xver = 0;
  std::int64_t SortOrder = 0;

  static constexpr const char* Table = "inbound_fallbacks";
  static std::span<const Field> Fields();
};
