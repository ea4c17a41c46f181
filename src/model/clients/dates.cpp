#include "model/clients/dates.h"

#include "base/json/json_members.h"

UnixMs DateOf(const json::object& entry) { return IntegerOf(At(entry, "updated_at")); }

UnixMs DateDecision(UnixMs before, UnixMs now) { return std::max(now, before + 1); }

void DateDecision(json::object& entry, UnixMs now) { entry["updated_at"] = DateDecision(DateOf(entry), now); }

UnixMs DateOfSent(UnixMs sent, UnixMs now) { return sent > 0 ? std::min(sent, now) : now; }

void TakeDate(json::object& entry, UnixMs date) {
  if (date > DateOf(entry)) entry["updated_at"] = date;
}
