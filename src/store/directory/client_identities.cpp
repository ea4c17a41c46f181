#include "store/directory/client_identities.h"

#include "base/text.h"
#include "base/uuid.h"
#include "db/expressions.h"

namespace store {
namespace {

constexpr const char* sharedUuid = "TUIC: duplicate client UUID within inbound";

Result<void> validateTuicIdentities(const SettingsDocument& settings) {
  std::unordered_map<std::string, std::string_view> emails;  // by UUID
  for (const json::value& client : settings.Entries()) {
    const std::string_view text = FindText(client, "id");
    if (text.empty()) continue;
    auto uuid = ParseUuid(text);
    if (!uuid) return Fail("TUIC: invalid client UUID");
    const auto [entry, isFirst] = emails.try_emplace(*std::move(uuid), EmailOf(client));
    if (!isFirst && entry->second != EmailOf(client)) return Fail("{}", sharedUuid);
  }
  return {};
}

}  // namespace

Result<void> ValidateProtocolClients(std::string_view protocol, const SettingsDocument& settings,
                                     const std::vector<Client>& changed) {
  if (protocol == "tuic") return validateTuicIdentities(settings);
  if (protocol != "masque") return {};
  for (const Client& client : changed)
    if (client.Email.contains(':'))
      return Fail("MASQUE: client email {} cannot contain \":\"", Quoted(client.Email));
  return {};
}

Result<void> CheckTuicIdentities(db::Handle& handle, std::int64_t inboundId,
                                 const std::vector<std::string>& emails) {
  const auto tuic = TRY(handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE protocol = 'tuic'"));
  if (tuic.empty()) return {};
  const auto shared = TRY(handle.Query<std::int64_t>(
      "SELECT link.inbound_id FROM client_inbounds link JOIN clients ON clients.id = link.client_id WHERE " +
          db::InNumbers(handle, "link.inbound_id") +
          " AND clients.uuid <> '' AND (link.inbound_id = ? OR link.inbound_id IN "
          "(SELECT inbound_id FROM client_inbounds JOIN clients ON clients.id = client_id WHERE " +
          db::In(handle, "clients.email") +
          ")) GROUP BY link.inbound_id, LOWER(clients.uuid) HAVING COUNT(*) > 1",
      db::List(tuic), inboundId, db::List(emails)));
  if (!shared.empty()) return Fail("{}", sharedUuid);
  return {};
}

}  // namespace store
