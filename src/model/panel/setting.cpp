/*
 * Lists the columns of a setting's row; its key is indexed, but not declared unique.
 */
#include "model/panel/setting.h"

std::span<const Field> Setting::Fields() {
  static constexpr Field fields[] = {
      Column<&Setting::Id>("id", "id"),
      Column<&Setting::Key>("key", "key").Indexes(),
      Column<&Setting::Value>("value", "value"),
  };
  return fields;
}
