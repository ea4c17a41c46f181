#include "model/traffic/client.h"

std::span<const Field> ClientTraffic::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientTraffic::Id>("id", "id"),
      Column<&ClientTraffic::InboundId>("inbound_id", "inboundId"),
      Column<&ClientTraffic::Enable>("enable", "enable"),
      Column<&ClientTraffic::Email>("email", "email").Unique(),
      Key<&ClientTraffic::UUID>("uuid"),
      Key<&ClientTraffic::SubId>("subId"),
      Column<&ClientTraffic::Up>("up", "up"),
      Column<&ClientTraffic::Down>("down", "down"),
      Column<&ClientTraffic::ExpiryTime>("expiry_time", "expiryTime"),
      Column<&ClientTraffic::Total>("total", "total"),
      Column<&ClientTraffic::Reset>("reset", "reset"),
      Column<&ClientTraffic::ResetDay>("reset_day", "resetDay"),
      Column<&ClientTraffic::ResetWeekday>("reset_weekday", "resetWeekday"),
      Column<&ClientTraffic::ResetMax>("reset_max", "resetMax"),
      Column<&ClientTraffic::ResetCount>("reset_count", "resetCount"),
      Column<&ClientTraffic::EndedBy>("ended_by", "endedBy").OmitEmpty(),
      Column<&ClientTraffic::LastOnline>("last_online", "lastOnline"),
      Column<&ClientTraffic::LastSubFetch>("last_sub_fetch", "lastSubFetch"),
  };
  return fields;
}
