// Checks that the four places of every client say the same: its entries, its directory row, its attachments
// and its traffic row.
//
//   EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
//
// Some requests ask for a difference, which is then listed too: an update of only some inbounds, a deletion
// that keeps the traffic, and a reset of all traffic while the operator has a client disabled.
#pragma once

#include "db/database.h"

namespace test {

// Returns a line for each difference. Reads one snapshot, so other threads may be writing.
std::vector<std::string> Disagreements(db::Database& database);

}  // namespace test
