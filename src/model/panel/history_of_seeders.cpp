/*
 * Lists the columns of a completed migration, whose name can be recorded only once.
 */
#include "model/panel/history_of_seeders.h"

std::span<const Field> HistoryOfSeeders::Fields() {
  static constexpr Field fields[] = {
      Column<&HistoryOfSeeders::Id>("id", "id"),
      Column<&HistoryOfSeeders::SeederName>("seeder_name", "seederName").Unique(),
  };
  return fields;
}
