// A URL from which the panel periodically fetches outbounds for the core.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

struct OutboundSubscription {
  std::int64_t Id = 0;
  std::string Remark;
  std::string Url;
  bool Enabled = true;
  bool AllowPrivate = false;
  bool AllowInsecure = false;
  std::string UserAgent;
  std::string TagPrefix;
  std::int64_t UpdateInterval = 600;  // seconds
  std::int64_t Priority = 0;
  bool Prepend = false;
  std::int64_t LastUpdated = 0;  // seconds
  std::string LastError;
  std::string LastFetchedOutbounds;
  std::string LinkIdentities;
  std::string LinkNames;  // a JSON array, in the order of the outbounds
  std::int64_t OutboundCount = 0;  // not stored
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;

  static constexpr const char* Table = "outbound_subscriptions";
  static std::span<const Field> Fields();
};
