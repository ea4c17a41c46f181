#include "store/traffic/ip_limits.h"

#include "db/expressions.h"
#include "store/directory/rows.h"

namespace store {
namespace {

Result<std::vector<std::int64_t>> enabledInbounds(db::Handle& handle) {
  return handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE enable = ? ORDER BY id", true);
}

}  // namespace

Result<bool> HasLimitIp(db::Handle& handle) {
  return !TRY(handle.Query<std::int64_t>("SELECT id FROM clients WHERE limit_ip > 0 LIMIT 1")).empty();
}

Result<std::unordered_map<std::string, IpLimit>> FindIpLimits(db::Handle& handle,
                                                              const std::vector<std::string>& emails) {
  std::unordered_map<std::string, IpLimit> limits;
  for (const auto& [email, addresses, inboundId] : TRY((handle.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT email, limit_ip, COALESCE((SELECT MIN(inbound_id) FROM client_inbounds "
           "WHERE client_id = clients.id), 0) FROM clients WHERE " +
               db::In(handle, "email"),
           db::List(emails)))))
    limits[email] = {.Addresses = addresses, .InboundId = inboundId};

  const std::vector<std::int64_t> enabled = TRY(enabledInbounds(handle));
  for (const std::string& email : emails) {
    IpLimit& limit = limits[email];
    if (!limit.InboundId)
      if (const auto ids = TRY(FindInboundIdsByClientEmail(handle, email)); !ids.empty())
        limit.InboundId = ids.front();
    limit.IsInboundEnabled = std::ranges::binary_search(enabled, limit.InboundId);
    if (!limit.InboundId) limits.erase(email);
  }
  return limits;
}

Result<std::vector<std::string>> DisabledOnInbound(db::Handle& handle, std::int64_t inboundId,
                                                   const std::vector<std::string>& emails) {
  if (!std::ranges::binary_search(TRY(enabledInbounds(handle)), inboundId)) return emails;
  return handle.Query<std::string>(
      "SELECT email FROM client_traffics WHERE enable = ? AND " + db::In(handle, "email"), false,
      db::List(emails));
}

}  // namespace store
