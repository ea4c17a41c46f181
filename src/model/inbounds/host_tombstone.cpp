/*
 * Lists the columns of a tombstone; the host id comes first, as the key.
 */
#include "model/inbounds/host_tombstone.h"

std::span<const Field> HostTombstone::Fields() {
  static constexpr Field fields[] = {
      Column<&HostTombstone::HostId>("host_id", "hostId"),
      Column<&HostTombstone::InboundId>("inbound_id", "inboundId"),
  };
  return fields;
}
