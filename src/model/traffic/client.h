// A traffic row: the counters of one client, keyed by email, with its quota, expiry and renewal. Fields()
// tells units, and what 0 and negative values mean.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// Why the charge has switched off a client or an inbound. It goes on by itself as soon as its limits allow
// it. Whoever the operator has switched off has no such reason.
inline constexpr const char* EndedByQuota = "quota";
inline constexpr const char* EndedByExpiry = "expiry";

// Whether that was the end of this client or inbound. Any other reason counts as the operator's decision.
bool IsEndedByLimits(const auto& row) { return row.EndedBy == EndedByQuota || row.EndedBy == EndedByExpiry; }
inline constexpr const char* EndedByLimits = "ended_by IN ('quota', 'expiry')";  // the same in SQL

struct ClientTraffic {
  std::int64_t Id = 0;  // see HasImportedCounters

  // The inbound that the client joined last, which may be gone or have him no more; 0 for none. His
  // attachments tell where he is, this only on which node he was last. Earlier versions read it, too.
  std::int64_t InboundId = 0;

  bool Enable = false;
  std::string Email;
  std::string UUID;  // not stored; filled in for API responses
  std::string SubId;  // not stored; filled in for API responses
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  UnixMs ExpiryTime = 0;
  std::int64_t Total = 0;  // the quota
  std::int64_t Reset = 0;  // see RenewalRuleOf
  std::int64_t ResetDay = 0;
  std::int64_t ResetWeekday = 0;
  std::int64_t ResetMax = 0;
  std::int64_t ResetCount = 0;
  std::string EndedBy;  // see EndedByQuota
  bool SwitchedOff = false;  // see IsSwitchedOff
  UnixMs LastOnline = 0;
  UnixMs LastSubFetch = 0;
  UnixMs LastReset = 0;  // of the counters, with a renewal or without

  // The row to which the panel's own servers want this added; neither stored nor in JSON.
  std::int64_t TrafficID = 0;

  static constexpr const char* Table = "client_traffics";
  static std::span<const Field> Fields();
};

// Whether an operator has switched him off. No reset of his traffic lets him in again, neither here nor on a
// node. An operator does, and a renewal. Whoever is off without any reason may also have ended by his limits,
// as earlier versions and their nodes don't tell.
inline bool IsSwitchedOff(const ClientTraffic& row) {
  return !row.Enable && row.EndedBy.empty() && row.SwitchedOff;
}

// Whether the row came with a client who was imported. What it had counted by then was counted at another
// panel, perhaps at this one's master, which must not charge it again. Such rows have negative ids, which no
// master takes for new ones: earlier versions charge all that a new row has counted.
inline bool HasImportedCounters(const ClientTraffic& row) { return row.Id < 0; }
