// By which calendar whose paid time ends. See model/traffic/calendar.h for what a calendar is.
//
// A master tells its nodes its calendar, and what it leads there. Of several masters, a node keeps to the one
// that came first, for all that any of them leads. Who hasn't come for 30 days counts no more. What no master
// leads has the calendar of this panel's own time zone.
//
// If this panel's clock is ahead of the master's, the latter's counts for the clients whom he leads.
// Otherwise they would be ended too early here, or renewed, and the master would put that right again and
// again.
#pragma once

#include <unordered_set>

#include "model/traffic/calendar.h"
#include "store/panel/settings.h"

namespace store {

// What a master tells.
struct MasterCalendar {
  std::string MasterGuid;
  std::string TimeZone;
  bool LeadsAll = false;
  std::vector<std::int64_t> Inbounds;  // the ids of those that it leads; empty if it leads all
  std::int64_t ClockAheadSecs =
      0;  // by how much this panel's clock is ahead of the master's, in full minutes
  UnixMs Since = 0;  // when it came first
  UnixMs ToldAt = 0;

  bool operator==(const MasterCalendar&) const = default;
  static std::span<const Field> Fields();
};

// Keeps what a master has told. Returns the time zone by which what it leads goes here: its own, unless
// another master came first, or this panel doesn't know the zone.
Result<std::string> TakeCalendar(Write& write, const Settings& settings, MasterCalendar told);

enum class Leader { ThisPanel, Master };

class Calendars {
 public:
  static Result<Calendars> Read(db::Handle& handle, const Settings& settings, UnixMs now);

  // For a caller who has read this panel's own time zone already.
  static Result<Calendars> Read(db::Handle& handle, const Settings& settings, Calendar own, UnixMs now);

  // By which this panel's pages show and take days, and which it tells its own nodes: a master's if one leads
  // all that is here.
  const Calendar& Main() const { return Of(leadsAll_ ? Leader::Master : Leader::ThisPanel); }

  const Calendar& Of(Leader leader) const { return leader == Leader::Master ? *masters_ : own_; }

  // Returns what the leader's clock shows when this panel's shows `now`.
  UnixMs TimeOf(Leader leader, UnixMs now) const { return leader == Leader::Master ? now - ahead_ : now; }

  // Whether a master leads anything here. Without one, there is no calendar of it.
  bool HasMaster() const { return masters_.has_value(); }
  UnixMs LedSince() const { return since_; }

  Leader LeaderOf(std::int64_t inboundId) const;

  // Returns those of the clients who are on an inbound that a master leads.
  Result<std::unordered_set<std::string>> LedClients(db::Handle& handle,
                                                     const std::vector<std::string>& emails) const;

 private:
  explicit Calendars(Calendar own) : own_(own) {}

  Calendar own_;
  std::optional<Calendar> masters_;
  UnixMs since_ = 0;
  UnixMs ahead_ = 0;
  bool leadsAll_ = false;
  std::unordered_set<std::int64_t> led_;  // inbounds; empty if all are
};

}  // namespace store
