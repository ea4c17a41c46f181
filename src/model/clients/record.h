// A client as a row of the directory, which is kept consistent with the client's entries in the settings of
// its inbounds. Members mean the same as in Client (model/clients/client.h).
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"
#include "model/clients/client.h"

struct ClientRecord {
  std::int64_t Id = 0;
  std::string Email;  // unique
  std::string SubID;
  std::string UUID;
  std::string Password;
  std::string Auth;
  std::string Flow;
  std::string Security;
  RawJson Reverse;
  std::optional<std::vector<std::int64_t>> ClientHostRuleIds;
  std::string PrivateKey;
  std::string PublicKey;
  std::string AllowedIPs;  // joined with commas
  std::string PreSharedKey;
  std::int64_t KeepAliveWhole = 0;  // use KeepAlive() and SetKeepAlive()
  std::string KeepAliveRange;  // a range, or an explicit "0"
  std::string ForwardedPorts;
  std::string Secret;
  std::string AdTag;
  std::int64_t LimitIP = 0;
  std::int64_t LimitHwid = 0;
  std::int64_t TotalGB = 0;
  UnixMs ExpiryTime = 0;
  bool Enable = true;
  std::int64_t TgID = 0;
  std::string Group;  // a ClientGroup's name, "" for none
  std::string Comment;
  std::int64_t Reset = 0;
  std::int64_t ResetDay = 0;
  std::int64_t ResetWeekday = 0;
  std::int64_t ResetMax = 0;
  std::string TrafficReset;
  std::int64_t TrafficResetDay = 0;
  UnixMs SyncOrphanedAt = 0;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;
  std::string Dates;

  static constexpr const char* Table = "clients";

  KeepAliveValue KeepAlive() const;

  // Fails, and changes nothing, if the value is not empty, an integer or a valid range.
  Result<void> SetKeepAlive(const KeepAliveValue& value);

  bool operator==(const ClientRecord&) const = default;

  static std::span<const Field> Fields();
};

// Drops AllowedIPsByInbound. Id, LimitHwid and SyncOrphanedAt, which a Client doesn't have, are 0.
ClientRecord ToRecord(const Client& client);

// The inverse of ToRecord. Empty forwarded ports and an empty keep-alive become nullopt.
Client ToClient(const ClientRecord& record);

// Fills in the shared credentials that the client lacks from the stored row.
void KeepCredentials(Client& client, const ClientRecord& stored);

// The ids of the hosts that a client is bound to. No list (nullopt) is distinct from an empty list.
using HostRuleIds = std::optional<std::vector<std::int64_t>>;

// Removes duplicates and ids below 1, keeping the order. A list that becomes empty remains a list.
HostRuleIds NormalizeClientHostRuleIds(const HostRuleIds& ids);

// Returns the client's ids, normalized.
HostRuleIds EffectiveClientHostRuleIds(const Client& client);

// Returns the value of the database column: a JSON array, or "null".
std::string EncodeClientHostRuleIds(const HostRuleIds& ids);
