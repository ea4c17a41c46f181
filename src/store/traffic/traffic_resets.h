// Counters of clients go back to zero.
//
// Whoever is reset may connect again by its traffic row. What masters and nodes told about it is forgotten.
#pragma once

#include "store/writer.h"

namespace store {

// The traffic of their groups stays what it was. Answers the number of rows.
Result<std::int64_t> ResetClientTraffics(Write& write, const std::vector<std::string>& emails);

// Of everybody, with the groups.
Result<std::int64_t> ResetAllClientTraffics(Write& write);

Result<std::vector<std::string>> EmailsWithTraffic(db::Handle& handle);

Result<void> StampTrafficReset(Write& write, const std::vector<std::int64_t>& inboundIds, UnixMs moment);
Result<void> StampTrafficResetOfAll(Write& write, UnixMs moment);

}  // namespace store
