#include "model/made_change.h"

std::span<const Field> MadeChange::Fields() {
  static constexpr Field fields[] = {
      Column<&MadeChange::Digest>("digest", "digest"),
      Column<&MadeChange::MadeAt>("made_at", "madeAt"),
  };
  return fields;
}
