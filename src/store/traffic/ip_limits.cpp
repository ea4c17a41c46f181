#include "store/traffic/ip_limits.h"

#include "db/expressions.h"

namespace store {

Result<IpLimits> GetIpLimits(db::Handle& handle) {
  IpLimits limits;
  for (const auto& [email, addresses] : TRY((handle.Query<std::string, std::int64_t>(
           "SELECT email, limit_ip FROM clients WHERE limit_ip > 0"))))
    limits[email] = addresses;
  return limits;
}

Result<std::unordered_set<std::string>> KnownEmails(db::Handle& handle,
                                                    const std::vector<std::string>& emails) {
  const auto known = TRY(handle.Query<std::string>(
      "SELECT email FROM clients WHERE " + db::In(handle, "email"), db::List(emails)));
  return std::unordered_set(known.begin(), known.end());
}

}  // namespace store
