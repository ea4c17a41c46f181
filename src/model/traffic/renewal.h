// When a client that renews itself ends next: on a day of the month, on a day of the week, or after a number
// of days. The first of them that is set counts.
#pragma once

#include "base/time_zone.h"
#include "model/traffic/client.h"

struct RenewalRule {
  std::int64_t Reset = 0;  // days
  std::int64_t ResetDay = 0;  // 1 to 31; in shorter months the last day
  std::int64_t ResetWeekday = 0;  // 1 is Monday, 7 Sunday

  bool IsSet() const { return Reset > 0 || ResetDay > 0 || ResetWeekday > 0; }
};
RenewalRule RenewalRuleOf(const ClientTraffic& client);

inline constexpr UnixMs LatestRenewal = 253'402'214'400'000;  // 9999-12-31, where calendars end

// The end that follows. An answer that is not later than the moment means that there is none.
UnixMs NextClientRenewal(UnixMs moment, const RenewalRule& rule, const TimeZone& zone);

// An end in the last second before a day begins stands for that day's begin.
UnixMs CanonicalRenewalExpiry(UnixMs expiry, const RenewalRule& rule, const TimeZone& zone);

struct CaughtUp {
  UnixMs Expiry = 0;
  std::int64_t Renewals = 0;  // 0: the expiry is the stored one
};
// Renews as often as needed to pass `now`, or as the client still may.
CaughtUp CatchUpClientRenewal(const ClientTraffic& client, UnixMs now, const TimeZone& zone);
