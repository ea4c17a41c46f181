/*
 * Reads the outbound counters in the order of their ids, and zeroes them for one tag or for the
 * whole table.
 */
#include "store/traffic/outbounds.h"

#include "db/record.h"

namespace store {

Result<std::vector<OutboundTraffics>> GetOutboundsTraffic(db::Handle& handle) {
  return Wrap(db::Find<OutboundTraffics>(handle, "ORDER BY id"), "Error retrieving OutboundTraffics");
}

Result<void> ResetOutboundTraffic(Write& write, const std::string& tag) {
  const std::string reset = "UPDATE outbound_traffics SET up = 0, down = 0, total = 0";
  // Without a WHERE clause the statement reaches each row, so the marker is not compared with
  // stored tags.
  if (tag == "-alltags-") TRY(write.Execute(reset));
  else TRY(write.Execute(reset + " WHERE tag = ?", tag));
  return {};
}

}  // namespace store
