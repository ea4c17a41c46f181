/*
 * Sets clients' counters to zero and switches their traffic rows on, after deleting the rows kept
 * for them in other tables; stamping inbounds with the time is a separate call, so whoever wants
 * both makes both.
 */
#include "store/traffic/traffic_resets.h"

#include "db/expressions.h"
#include "store/clients/groups.h"
#include "store/traffic/masters.h"

namespace store {

Result<std::int64_t> ResetClientTraffics(Write& write, const std::vector<std::string>& emails) {
  // Has to come first: once the counters are zero, the traffic being removed can no longer be read
  // from them.
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  TRY(ClearGlobalTraffic(write, emails));
  const std::string those = db::In(write, "email");
  TRY(write.Execute("DELETE FROM node_client_traffics WHERE " + those, db::List(emails)));
  // Runs last because its row count is the answer. The flag is bound before the emails, as the
  // placeholders stand.
  return write.Execute("UPDATE client_traffics SET up = 0, down = 0, enable = ? WHERE " + those, true,
                       db::List(emails));
}

Result<std::int64_t> ResetAllClientTraffics(Write& write) {
  TRY(write.Execute("DELETE FROM client_global_traffics"));
  TRY(write.Execute("DELETE FROM node_client_traffics"));
  return write.Execute("UPDATE client_traffics SET up = 0, down = 0, enable = ?", true);
}

Result<std::vector<std::string>> EmailsWithTraffic(db::Handle& handle) {
  return handle.Query<std::string>("SELECT email FROM client_traffics ORDER BY id");
}

Result<void> StampTrafficReset(Write& write, const std::vector<std::int64_t>& inboundIds, UnixMs moment) {
  TRY(write.Execute("UPDATE inbounds SET last_traffic_reset_time = ? WHERE " + db::InNumbers(write, "id"),
                    moment, db::List(inboundIds)));
  return {};
}

Result<void> StampTrafficResetOfAll(Write& write, UnixMs moment) {
  TRY(write.Execute("UPDATE inbounds SET last_traffic_reset_time = ?", moment));
  return {};
}

}  // namespace store
