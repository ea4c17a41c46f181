/*
 * Finds clients by their reset policy, zeroes traffic rows, and stamps inbounds with the time of a
 * reset. A reset touches several tables in one write: the traffic rows, the masters' reports and
 * the flags of the nodes' counters. For chosen clients the groups' baselines are adjusted as well,
 * before the counters are gone.
 */
#include "store/traffic/resets.h"

#include "db/expressions.h"
#include "db/handle.h"
#include "store/traffic/counters.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/masters.h"

namespace store {
namespace {

// Both statements end before any WHERE, so that a reset of all can run them as they are and one of
// some clients can append its condition.
constexpr const char* zeroed = "UPDATE client_traffics SET up = 0, down = 0, last_reset = ?";
constexpr const char* noBaseline =
    "UPDATE node_client_traffics SET is_baseline = FALSE, may_lack_reset = FALSE";

}  // namespace

Result<std::vector<ClientResetCycle>> GetClientsByTrafficReset(db::Handle& handle, const std::string& mode) {
  std::vector<ClientResetCycle> cycles;
  // A client without a traffic row is still returned, with a total and usage of 0.
  TRY(handle.Run(
      "SELECT clients.email, traffic_reset_day, clients.enable, COALESCE(total, 0), COALESCE(up, 0), "
      "COALESCE(down, 0) FROM clients LEFT JOIN client_traffics ON client_traffics.email = clients.email "
      "WHERE traffic_reset = ?",
      std::array{db::Value(mode)}, [&](const db::Row& row) {
        const std::int64_t used = UsedTraffic(row.Integer(4), row.Integer(5));
        cycles.push_back(
            {std::string(row.Text(0)), row.Integer(1), row.Integer(2) != 0, row.Integer(3), used});
      }));
  return cycles;
}

Result<std::vector<std::string>> EmailsWithTraffic(db::Handle& handle) {
  return handle.Query<std::string>("SELECT email FROM client_traffics ORDER BY id");
}

Result<std::int64_t> ResetClientTraffics(Write& write, const std::vector<std::string>& emails) {
  // This has to come before the rows are zeroed, while they still hold the traffic that leaves the
  // group.
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  TRY(ClearGlobalTraffic(write, emails));
  const std::string those = db::In(write, "email");
  // Nodes' counters are keyed by the id of the traffic row and not by email, so the emails are
  // translated by a subquery.
  TRY(db::Send(
      write,
      fmt::format("{} WHERE client_id IN (SELECT id FROM client_traffics WHERE {})", noBaseline, those),
      db::List(emails)));
  // The time fills the placeholder of last_reset, which precedes the list of emails.
  return write.Execute(fmt::format("{} WHERE {}", zeroed, those), write.Now, db::List(emails));
}

Result<std::int64_t> ResetAllClientTraffics(Write& write) {
  TRY(db::Send(write, "DELETE FROM client_global_traffics"));
  TRY(db::Send(write, noBaseline));
  return write.Execute(zeroed, write.Now);
}

Result<void> StampTrafficReset(Write& write, const std::vector<std::int64_t>& inboundIds, UnixMs moment) {
  return db::Send(write,
                  "UPDATE inbounds SET last_traffic_reset_time = ? WHERE " + db::InNumbers(write, "id"),
                  moment, db::List(inboundIds));
}

Result<void> StampTrafficResetOfAll(Write& write, UnixMs moment) {
  return db::Send(write, "UPDATE inbounds SET last_traffic_reset_time = ?", moment);
}

}  // namespace store
