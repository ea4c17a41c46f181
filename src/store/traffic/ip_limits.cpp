/*
 * Looks up two things in the clients table: address limits by email, without the clients whose
 * limit is 0, and which of the given emails exist.
 */
#include "store/traffic/ip_limits.h"

#include "db/expressions.h"

namespace store {

Result<IpLimits> GetIpLimits(db::Handle& handle) {
  return handle.QueryAs<IpLimits>("SELECT email, limit_ip FROM clients WHERE limit_ip > 0");
}

Result<std::unordered_set<std::string>> KnownEmails(db::Handle& handle,
                                                    const std::vector<std::string>& emails) {
  return handle.QueryAs<std::unordered_set<std::string>>(
      "SELECT email FROM clients WHERE " + db::In(handle, "email"), db::List(emails));
}

}  // namespace store
