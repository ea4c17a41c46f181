// A link or subscription of somebody else's that a client gets with its own.
#pragma once

#include "base/fields.h"
#include "base/time.h"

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
