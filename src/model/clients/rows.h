// Rows that belong to clients: attachments, groups, devices and external links.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// The attachment of a client to an inbound.
struct ClientInbound {
  std::int64_t ClientId = 0;
  std::int64_t InboundId = 0;
  std::string FlowOverride;  // "": the client's own flow
  std::string PasswordOverride;  // the key in a Shadowsocks 2022 inbound, "": the client's own password
  UnixMs CreatedAt = 0;  // his apps know it if they have fetched since then, or he was online

  static constexpr const char* Table = "client_inbounds";
  static constexpr int GivenKey = 2;  // the first two columns are the key
  static std::span<const Field> Fields();
};

// A named group of clients. Its traffic is the sum over its members minus the baselines ResetUp and
// ResetDown.
struct ClientGroup {
  std::int64_t Id = 0;
  std::string Name;
  std::int64_t ResetUp = 0;  // bytes; may be negative, so that the traffic of former members still counts
  std::int64_t ResetDown = 0;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;

  static constexpr const char* Table = "client_groups";
  static std::span<const Field> Fields();
};

// A device that fetched a subscription.
struct ClientHwid {
  std::int64_t Id = 0;
  std::string SubID;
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

// A third-party share link or subscription that is added to a client's own subscription.
struct ClientExternalLink {
  std::int64_t Id = 0;
  std::int64_t ClientId = 0;
  std::string Kind;  // "link" or "subscription"
  std::string Value;
  std::string Remark;
  bool Enable = true;
  UnixMs ExpiryTime = 0;
  std::string NamePrefix;
  UnixMs LastFetchAt = 0;
  std::string LastFetchError;
  std::int64_t SortIndex = 0;
  UnixMs CreatedAt = 0;

  static constexpr const char* Table = "client_external_links";
  static std::span<const Field> Fields();
};
