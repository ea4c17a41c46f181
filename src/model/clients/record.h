// A client as a row of the directory, kept in step with the settings of its inbounds.
#pragma once

#include "base/fields.h"
#include "base/time.h"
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
  std::int64_t KeepAliveWhole = 0;  // see KeepAlive
  std::string KeepAliveRange;
  std::string ForwardedPorts;
  std::string Secret;
  std::string AdTag;
  std::int64_t LimitIP = 0;
  std::int64_t LimitHwid = 0;  // 0 or below is unlimited
  std::int64_t TotalGB = 0;  // bytes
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

  static constexpr const char* Table = "clients";
  KeepAliveValue KeepAlive() const;
  Result<void> SetKeepAlive(const KeepAliveValue& value);
  bool operator==(const ClientRecord&) const = default;

  static std::span<const Field> Fields();
};

// The client of an inbound's settings as a row, and back. The row's device limit is not part of a client.
ClientRecord ToRecord(const Client& client);
Client ToClient(const ClientRecord& record);

// A client that comes without credentials keeps those that it has.
void KeepCredentials(Client& client, const ClientRecord& stored);

// The hosts that a client is bound to: ids above 0, each once, in their order. An absent list stays absent, a
// present one stays present when it becomes empty.
using HostRuleIds = std::optional<std::vector<std::int64_t>>;
HostRuleIds NormalizeClientHostRuleIds(const HostRuleIds& ids);
HostRuleIds EffectiveClientHostRuleIds(const Client& client);
std::string EncodeClientHostRuleIds(const HostRuleIds& ids);  // as the column holds them
