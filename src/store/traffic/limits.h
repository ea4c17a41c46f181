// Bulk updates and queries of clients' limits and state. Updates change the directory and the traffic rows,
// but not the entries.
#pragma once

#include "store/writer.h"

namespace store {

struct ClientLimits {
  std::string Email;
  std::optional<UnixMs> ExpiryTime;  // nullopt: unchanged
  std::optional<std::int64_t> Total;  // quota in bytes; nullopt: unchanged
  UnixMs DecidedAt = 0;  // 0: by nobody
  bool IsSwitched = false;  // whether he is enabled was decided, too
};
Result<void> SetClientLimits(Write& write, const std::vector<ClientLimits>& clients);

// Returns the SQL that dates values of the directory's rows. `date` and `dates` are expressions: the date, or
// 0 for none, and a text such as " group=1790000000000".
std::string DatingValues(const db::Handle& handle, const std::string& date, const std::string& dates);

// Switches clients as their operator wants it, and leaves the date to their entries. For what follows from
// their limits, see store/traffic/lifecycle.h.
Result<void> SetClientsEnabled(Write& write, const std::vector<std::string>& emails, bool enable);

// Notes for those of the clients who are off that an operator wants it, see IsSwitchedOff. Whoever switches
// somebody off for an operator calls this.
Result<void> NoteSwitchedOff(Write& write, const std::vector<std::string>& emails);

// Changes only the directory, because traffic rows have no ad tag.
Result<void> SetClientsAdTag(Write& write, const std::vector<std::string>& emails, const std::string& adTag);

// A SQL condition on client_traffics: the client has expired or has used up its quota, by its own counters or
// by those that a master reported. Binds three values: now, and twice now - GlobalTrafficLifetime
// (store/traffic/masters.h). Most panels have no master, or none any more, and the first EXISTS saves them a
// lookup for each client.
inline constexpr const char* DepletedCond =
    "((expiry_time > 0 AND expiry_time <= ?) OR (total > 0 AND up >= total - down) OR (total > 0 AND EXISTS ("
    "SELECT 1 FROM client_global_traffics WHERE updated_at >= ?) AND EXISTS ("
    "SELECT 1 FROM client_global_traffics AS told WHERE told.email = client_traffics.email "
    "AND told.updated_at >= ? AND told.up >= client_traffics.total - told.down)))";

// Returns the SQL for a client who renews by himself and has renewals left. `rule` is the table with his
// rule, clients or client_traffics, as the statement calls it, with a dot, and `count` is client_traffics.
std::string HasRenewalsLeft(std::string_view rule = "", std::string_view count = "");

// Returns those of the emails that match DepletedCond.
Result<std::vector<std::string>> DepletedEmails(db::Handle& handle, const std::vector<std::string>& emails,
                                                UnixMs now);

// Returns the clients that have expired or used up their quota by their own counters, and won't be renewed.
Result<std::vector<std::string>> EmailsOverForGood(db::Handle& handle, UnixMs now);

}  // namespace store
