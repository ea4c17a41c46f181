// A client as the settings of its inbounds hold it. The core gets its users from this copy.
#pragma once

#include "base/fields.h"
#include "base/time.h"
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
  std::map<std::int64_t, std::vector<std::string>> AllowedIPsByInbound;
  std::optional<std::vector<std::int64_t>> ClientHostRuleIds;
  std::string PreSharedKey;
  std::optional<KeepAliveValue> KeepAlive;
  std::optional<std::string> ForwardedPorts;  // absent keeps what is stored, empty means none
  std::string Secret;  // MTProto
  std::string AdTag;
  std::string Email;
  std::int64_t LimitIP = 0;
  std::int64_t TotalGB = 0;  // bytes
  UnixMs ExpiryTime = 0;  // negative: a duration that begins with the first use
  bool Enable = false;
  std::int64_t TgID = 0;
  std::string SubID;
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

  static std::span<const Field> Fields();
};

std::int64_t KeepAliveSeconds(const Client& client);  // 0 when absent or a range
std::string KeepAliveText(const Client& client);  // "" when absent

// Earlier versions stored some numbers as texts: turns those of a client object into numbers and drops what
// is none. Answers whether it changed anything.
bool NormalizeLegacyClientFields(json::object& client);
