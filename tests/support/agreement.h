// Checks that the four places of every client say the same: its entries, its directory row, its attachments
// and its traffic row.
//
//   EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
//
// A deletion that keeps the traffic asks for a difference, which is then listed too.
#pragma once

#include "db/database.h"

namespace test {

// Returns a line for each difference. Reads one snapshot, so other threads may be writing.
std::vector<std::string> Disagreements(db::Database& database);

}  // namespace test
