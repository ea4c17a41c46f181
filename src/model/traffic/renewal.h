// Computes the next expiry of a client that is renewed automatically.
#pragma once

#include "model/traffic/calendar.h"
#include "model/traffic/client.h"

// When a client is renewed. If several members are set, ResetDay takes precedence, then ResetWeekday.
struct RenewalRule {
  std::int64_t Reset = 0;  // every this many days
  std::int64_t ResetDay = 0;  // monthly on this day, 1 to 31; in shorter months on the last day
  std::int64_t ResetWeekday = 0;  // weekly on this day; 1 is Monday, 7 Sunday

  bool IsSet() const { return Reset > 0 || ResetDay > 0 || ResetWeekday > 0; }
  static constexpr const char* Columns[] = {"reset", "reset_day", "reset_weekday"};  // the same in SQL
};
RenewalRule RenewalRuleOf(const ClientTraffic& client);

// Whether the client renews by himself and has renewals left.
bool HasRenewalsLeft(const ClientTraffic& client);

inline constexpr UnixMs LatestRenewal = 253'402'214'400'000;  // 9999-12-31; no renewal goes beyond it

// Returns the first expiry after `moment`. A result that is not later than `moment` means that there is none.
UnixMs NextClientRenewal(UnixMs moment, const RenewalRule& rule, const Calendar& calendar);

// Under a monthly or weekly rule, an expiry less than a day before a renewal day stands for that day: it was
// typed as the last minute of the day before, or is the midnight of another time zone. So it uses up one
// renewal, and not two. Returns the start of that day, and any other expiry unchanged.
UnixMs CanonicalRenewalExpiry(UnixMs expiry, const RenewalRule& rule, const Calendar& calendar);

struct CaughtUp {
  UnixMs Expiry = 0;
  std::int64_t Renewals = 0;  // 0 if Expiry is still the stored one
};

// Computes the expiry after as many renewals as it takes to reach `now`, or as many as ResetMax still allows.
CaughtUp CatchUpClientRenewal(const ClientTraffic& client, UnixMs now, const Calendar& calendar);
