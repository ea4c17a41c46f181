#include "model/traffic/calendar.h"

namespace {

// What the zone's clocks show, as if they were those of UTC.
UnixMs shown(UnixMs moment, const TimeZone& zone) { return TimeZone::Utc().Moment(zone.At(moment)); }

}  // namespace

UnixMs Calendar::DaysAfter(UnixMs moment, std::int64_t days) const {
  const UnixMs fraction = moment - moment / 1000 * 1000;
  return zone_.Moment(TimeZone::Utc().At(shown(moment, zone_) + days * 86'400'000)) + fraction;
}
