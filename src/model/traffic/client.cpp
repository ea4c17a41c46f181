#include "model/traffic/client.h"

#include "model/meanings.h"

std::span<const Field> ClientTraffic::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientTraffic::Id>("id", "id"),
      Column<&ClientTraffic::InboundId>("inbound_id", "inboundId"),
      Column<&ClientTraffic::Enable>("enable", "enable"),
      Column<&ClientTraffic::Email>("email", "email").Unique(),
      Key<&ClientTraffic::UUID>("uuid"),
      Key<&ClientTraffic::SubId>("subId"),
      Column<&ClientTraffic::Up>("up", "up").Means(InBytes),
      Column<&ClientTraffic::Down>("down", "down").Means(InBytes),
      Column<&ClientTraffic::ExpiryTime>("expiry_time", "expiryTime").Means(EndMeaning),
      Column<&ClientTraffic::Total>("total", "total").Means(QuotaMeaning),
      Column<&ClientTraffic::Reset>("reset", "reset").Means(ResetMeaning),
      Column<&ClientTraffic::ResetDay>("reset_day", "resetDay").Means(ResetDayMeaning),
      Column<&ClientTraffic::ResetWeekday>("reset_weekday", "resetWeekday").Means(ResetWeekdayMeaning),
      Column<&ClientTraffic::ResetMax>("reset_max", "resetMax").Means(ResetMaxMeaning),
      Column<&ClientTraffic::ResetCount>("reset_count", "resetCount").Means("renewals so far"),
      Column<&ClientTraffic::EndedBy>("ended_by", "endedBy")
          .Means("why the panel has switched the client off: quota or expiry")
          .OmitEmpty(),
      Column<&ClientTraffic::SwitchedOff>("switched_off", nullptr),
      Column<&ClientTraffic::LastOnline>("last_online", "lastOnline").Means(InUnixMsOrNever),
      Column<&ClientTraffic::LastSubFetch>("last_sub_fetch", "lastSubFetch").Means(InUnixMsOrNever),
      Column<&ClientTraffic::LastReset>("last_reset", "lastReset").Means(InUnixMsOrNever).OmitEmpty(),
  };
  return fields;
}
