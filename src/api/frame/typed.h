// New values as whoever typed or pasted them meant them: people, and the programs of those who sell.
//
//   auto group = TRY(ReadJsonBody<HostGroup>(request));
//   TakeAsMeant(group, [&] { return store::GetHostGroup(database, id); });
//
// It is not for what other panels send or export, as both ends must hold the same.
#pragma once

#include "base/json/fields.h"

namespace api {

// Given a record as a JSON object, returns those of its members in which AsMeant changed a text, also within
// lists and objects. Passwords and notes stay as they are, and so does a text that is in `stored()` alike:
// links that hold it may have been handed out. `stored` is only called if there is something to change.
json::object MeantMembers(const RawJson& record, const std::function<Result<RawJson>()>& stored);

// Changes the record accordingly. `stored` returns the record that it replaces, or an error if there is none.
template <class Record, class Stored>
Result<void> TakeAsMeant(Record& record, const Stored& stored) {
  const auto written = [&]() -> Result<RawJson> { return ToJson(TRY(stored())); };
  return ReadJson(Record::Fields(), MeantMembers(ToJson(record), written), &record);
}

template <class Record>
Result<void> TakeAsMeant(Record& record) {
  return TakeAsMeant(record, [] { return Result<Record>(Fail("it is new")); });
}

}  // namespace api
