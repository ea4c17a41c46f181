// Removes the blanks and unseen marks that typing and pasting leave around the new values in a request; see
// AsMeant (base/text/text.h).
//
//   auto group = TRY(ReadJsonBody<HostGroup>(request));
//   TRY(CleanInput(group, [&] { return store::GetHostGroup(database, id); }));
//
// Not for requests of other panels or for imports, as both panels must hold the same.
#pragma once

#include "base/json/fields.h"

namespace api {

// Returns the members of a record in which a text needed cleaning, at any depth. Passwords and notes never
// change, nor does a text that `stored()` has in the same form, as links that hold it may have been handed
// out. `stored` is only called if there is something to change.
json::object CleanedMembers(const RawJson& record, const std::function<Result<RawJson>()>& stored);

// Cleans the texts of the record. `stored` returns the record that it replaces, or an error if there is none.
template <class Record, class Stored>
Result<void> CleanInput(Record& record, const Stored& stored) {
  const auto written = [&]() -> Result<RawJson> { return ToJson(TRY(stored())); };
  return ReadJson(Record::Fields(), CleanedMembers(ToJson(record), written), &record);
}

template <class Record>
Result<void> CleanInput(Record& record) {
  return CleanInput(record, [] { return Result<Record>(Fail("it is new")); });
}

}  // namespace api
