#include "model/clients/dates.h"

#include <algorithm>

UnixMs DateOf(const json::object& entry) {
  const json::value* date = entry.if_contains("updated_at");
  return date && date->is_int64() ? date->get_int64() : 0;
}

UnixMs DateDecision(UnixMs before, UnixMs now) { return std::max(now, before + 1); }

void DateDecision(json::object& entry, UnixMs now) { entry["updated_at"] = DateDecision(DateOf(entry), now); }

UnixMs DateOfSent(UnixMs sent, UnixMs now) { return sent > 0 ? std::min(sent, now) : now; }

void TakeDate(json::object& entry, UnixMs date) {
  if (date > DateOf(entry)) entry["updated_at"] = date;
}
