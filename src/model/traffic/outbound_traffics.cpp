/*
 * Gives an outbound's counters their column and JSON names. Tag is marked unique, so a tag has one
 * row at most.
 */
#include "model/traffic/outbound_traffics.h"

std::span<const Field> OutboundTraffics::Fields() {
  static constexpr Field fields[] = {
      Column<&OutboundTraffics::Id>("id", "id"),
      Column<&OutboundTraffics::Tag>("tag", "tag").Unique(),
      Column<&OutboundTraffics::Up>("up", "up"),
      Column<&OutboundTraffics::Down>("down", "down"),
      Column<&OutboundTraffics::Total>("total", "total"),
  };
  return fields;
}
