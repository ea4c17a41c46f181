/*
 * Maps the rows of the panel's own state to their columns and JSON keys.
 */
#include "model/panel/rows.h"

std::span<const Field> Setting::Fields() {
  // The key is indexed but not declared unique, so the code that writes settings must keep to one
  // row per key.
  static constexpr Field fields[] = {
      Column<&Setting::Id>("id", "id"),
      Column<&Setting::Key>("key", "key").Indexes(),
      Column<&Setting::Value>("value", "value"),
  };
  return fields;
}

std::span<const Field> HistoryOfSeeders::Fields() {
  static constexpr Field fields[] = {
      Column<&HistoryOfSeeders::Id>("id", "id"),
      Column<&HistoryOfSeeders::SeederName>("seeder_name", "seederName").Unique(),
  };
  return fields;
}

std::span<const Field> MadeChange::Fields() {
  // made_at is indexed, which speeds up finding rows by age.
  static constexpr Field fields[] = {
      Column<&MadeChange::Digest>("digest", "digest"),
      Column<&MadeChange::Request>("request", "request"),
      Column<&MadeChange::MadeAt>("made_at", "madeAt").Indexes(),
  };
  return fields;
}
