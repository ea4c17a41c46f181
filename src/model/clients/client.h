// A client as its entry in an inbound's settings describes it. For its row in the directory, see
// model/clients/record.h. Fields() tells units, and what 0 and negative values mean.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"
#include "model/clients/keep_alive.h"

struct Client {
  std::string ID;  // UUID
  std::string Security;
  std::string Password;
  std::string Flow;
  std::optional<std::string> ReverseTag;
  std::string Auth;
  std::string PrivateKey;
  std::string PublicKey;
  std::vector<std::string> AllowedIPs;
  std::map<std::int64_t, std::vector<std::string>> AllowedIPsByInbound;  // overrides AllowedIPs
  std::optional<std::vector<std::int64_t>> ClientHostRuleIds;  // see HostRuleIds in record.h
  std::string PreSharedKey;
  std::optional<KeepAliveValue> KeepAlive;
  std::optional<std::string> ForwardedPorts;  // nullopt keeps the stored ports, "" means none
  std::string Secret;  // MTProto
  std::string AdTag;
  std::string Email;
  std::int64_t LimitIP = 0;
  std::int64_t TotalGB = 0;  // in bytes despite its name
  UnixMs ExpiryTime = 0;
  bool Enable = false;
  std::int64_t TgID = 0;
  std::string SubID;  // subscription id
  std::string Group;
  std::string Comment;
  std::int64_t Reset = 0;
  std::int64_t ResetDay = 0;
  std::int64_t ResetWeekday = 0;
  std::int64_t ResetMax = 0;
  std::string TrafficReset;
  std::int64_t TrafficResetDay = 0;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;
  std::string Dates;  // of single values; see model/clients/dates.h

  static std::span<const Field> Fields();
};

// Returns 0 if the keep-alive is not set or is a range.
std::int64_t KeepAliveSeconds(const Client& client);

// Returns "" if the keep-alive is not set.
std::string KeepAliveText(const Client& client);

// Converts the numbers that earlier versions stored as strings in an entry, and removes such a field if it
// doesn't parse. Returns whether the entry changed.
bool NormalizeLegacyClientFields(json::object& client);
