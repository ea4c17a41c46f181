// Who isn't served, although he has just got more time or traffic, or was switched on.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"
#include "db/handle.h"

namespace changes {

struct StillOffClient {
  std::string Email;
  std::string Reason;
  std::string Rule;  // Hindrance::Ended, UsedUp or Off
  std::int64_t ClientId = 0;  // by the time that the answer is read, he may have another name

  static constexpr const char* Meaning = "those who aren't served all the same, and why";
  static std::span<const Field> Fields();
};

// Returns those of the clients whom their own limits or an operator keep out, sorted by email. Whoever is
// about to renew is not among them. Logs its own failures.
std::vector<StillOffClient> FindStillOff(db::Handle& handle, const std::vector<std::string>& emails,
                                         UnixMs now);

}  // namespace changes
