/*
 * Reads how far clients are in their quotas by joining the directory with the traffic rows, and
 * picks out those who are both disabled and depleted. The public functions differ only in the
 * condition they hand to one shared query. The counters are the stored ones, without what masters
 * reported.
 */
#include "store/traffic/reset_cycles.h"

#include "db/expressions.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

// `condition` becomes part of the SQL text, so values belong in `args`, one for each placeholder
// and in the same order.
template <class... Args>
Result<std::vector<ClientResetCycle>> clientResetCycles(db::Handle& handle, const std::string& condition,
                                                        const Args&... args) {
  std::vector<ClientResetCycle> cycles;
  const std::array<db::Value, sizeof...(args)> values{db::ToValue(args)...};
  // The left join keeps clients without a traffic row. Their total becomes 0, which is unlimited,
  // so they never count as depleted.
  TRY(handle.Run(
      "SELECT clients.email, traffic_reset_day, clients.enable, COALESCE(total, 0), COALESCE(up, 0), "
      "COALESCE(down, 0) FROM clients LEFT JOIN client_traffics ON client_traffics.email = clients.email "
      "WHERE " +
          condition,
      values, [&](const db::Row& row) {
        const std::int64_t used = UsedTraffic(row.Integer(4), row.Integer(5));
        cycles.push_back(
            {std::string(row.Text(0)), row.Integer(1), row.Integer(2) != 0, row.Integer(3), used});
      }));
  return cycles;
}

// A disabled client with a total of 100 is listed once he has used 100, but not at 99.
template <class... Args>
Result<std::vector<std::string>> quotaDisabled(db::Handle& handle, const std::string& condition,
                                               const Args&... args) {
  std::vector<std::string> emails;
  for (ClientResetCycle& cycle : TRY(clientResetCycles(handle, "NOT clients.enable" + condition, args...)))
    if (cycle.Depleted()) emails.push_back(std::move(cycle.Email));
  return emails;
}

}  // namespace

Result<std::vector<ClientResetCycle>> GetClientsByTrafficReset(db::Handle& handle, const std::string& mode) {
  return clientResetCycles(handle, "traffic_reset = ?", mode);
}

Result<std::vector<std::string>> QuotaDisabledEmails(db::Handle& handle) { return quotaDisabled(handle, ""); }

Result<std::vector<std::string>> QuotaDisabledEmails(db::Handle& handle,
                                                     const std::vector<std::string>& emails) {
  // The email is qualified because both joined tables have such a column.
  return quotaDisabled(handle, " AND " + db::In(handle, "clients.email"), db::List(emails));
}

}  // namespace store
