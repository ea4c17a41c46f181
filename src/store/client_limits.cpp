#include "store/client_limits.h"

#include "db/expressions.h"
#include "store/global_traffics.h"

namespace store {
Result<void> SetClientLimits(Write& write, const std::vector<ClientLimits>& clients) {
  for (const ClientLimits& client : clients) {
    TRY(
        write.Execute("UPDATE client_traffics SET expiry_time = COALESCE(?, expiry_time), "
                      "total = COALESCE(?, total) WHERE email = ?",
                      client.ExpiryTime, client.Total, client.Email));
    TRY(
        write.Execute("UPDATE clients SET expiry_time = COALESCE(?, expiry_time), "
                      "total_gb = COALESCE(?, total_gb) WHERE email = ?",
                      client.ExpiryTime, client.Total, client.Email));
  }
  return {};
}

Result<void> SetClientsEnabled(Write& write, const std::vector<std::string>& emails, bool enable) {
  const std::string those = db::In(write, "email");
  TRY(write.Execute("UPDATE client_traffics SET enable = ? WHERE " + those, enable, db::List(emails)));
  TRY(write.Execute("UPDATE clients SET enable = ?, updated_at = ? WHERE " + those, enable, write.Now,
                    db::List(emails)));
  return {};
}

Result<void> SetClientsAdTag(Write& write, const std::vector<std::string>& emails, const std::string& adTag) {
  TRY(write.Execute("UPDATE clients SET ad_tag = ? WHERE " + db::In(write, "email"), adTag,
                    db::List(emails)));
  return {};
}

Result<std::vector<std::string>> DepletedEmails(db::Handle& handle, const std::vector<std::string>& emails,
                                                UnixMs now) {
  return handle.Query<std::string>(
      fmt::format("SELECT email FROM client_traffics WHERE {} AND {}", db::In(handle, "email"), DepletedCond),
      db::List(emails), now, now - GlobalTrafficLifetime);
}

Result<std::vector<std::string>> EmailsOverForGood(db::Handle& handle, UnixMs now) {
  return handle.Query<std::string>(
      "SELECT email FROM client_traffics WHERE email <> '' AND reset = 0 AND reset_day = 0 AND "
      "reset_weekday = 0 AND ((total > 0 AND up >= total - down) OR (expiry_time > 0 AND expiry_time <= ?)) "
      "ORDER BY id",
      now);
}

}  // namespace store
