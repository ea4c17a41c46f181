#include "store/traffic/ip_limits.h"

#include "db/expressions.h"
#include "model/inbounds/document.h"

namespace store {
namespace {

Result<std::vector<std::int64_t>> enabledInbounds(db::Handle& handle) {
  return handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE enable = ? ORDER BY id", true);
}

// Gives each of the emails the first inbound that has an entry for it.
Result<void> searchSettings(db::Handle& handle, const std::vector<std::string>& emails, IpLimits& limits) {
  if (emails.empty()) return {};
  for (auto& [id, text] :
       TRY((handle.Query<std::int64_t, std::string>("SELECT id, settings FROM inbounds ORDER BY id")))) {
    const auto settings = SettingsDocument::Parse(std::move(text));
    if (!settings) continue;
    for (const std::string& email : emails)
      if (settings->FindClient(email) && !limits[email].InboundId) limits[email].InboundId = id;
  }
  return {};
}

}  // namespace

Result<bool> HasLimitIp(db::Handle& handle) {
  return !TRY(handle.Query<std::int64_t>("SELECT id FROM clients WHERE limit_ip > 0 LIMIT 1")).empty();
}

Result<IpLimits> FindIpLimits(db::Handle& handle, const std::vector<std::string>& emails,
                              const std::unordered_set<std::string>& knownGone) {
  IpLimits limits;
  for (const auto& [email, addresses, inboundId] : TRY((handle.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT email, limit_ip, COALESCE((SELECT MIN(inbound_id) FROM client_inbounds "
           "WHERE client_id = clients.id), 0) FROM clients WHERE " +
               db::In(handle, "email"),
           db::List(emails)))))
    limits[email] = {.Addresses = addresses, .InboundId = inboundId};

  std::vector<std::string> unattached;
  for (const std::string& email : emails)
    if (!limits[email].InboundId && !knownGone.contains(email)) unattached.push_back(email);
  TRY(searchSettings(handle, unattached, limits));
  std::erase_if(limits, [](const auto& limit) { return !limit.second.InboundId; });

  const std::vector<std::int64_t> enabled = TRY(enabledInbounds(handle));
  for (auto& [email, limit] : limits)
    limit.IsInboundEnabled = std::ranges::binary_search(enabled, limit.InboundId);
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
