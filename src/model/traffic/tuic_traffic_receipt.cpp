/*
 * Ties the receipt's only member, its key, to its names.
 */
#include "model/traffic/tuic_traffic_receipt.h"

std::span<const Field> TuicTrafficReceipt::Fields() {
  static constexpr Field fields[] = {
      Column<&TuicTrafficReceipt::ID>("id", "id"),
  };
  return fields;
}
