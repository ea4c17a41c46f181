/*
 * Brings the clients in an inbound's settings document into line with the database. CompactOrphans
 * and RestoreVisionFlowForEligibleInbound change only the document in memory, and
 * CommitInboundClientSettings writes it to the inbound's row. So whoever edits a document has to
 * commit it in a Write, or the edits are lost.
 */
#include "store/client_settings.h"

#include <unordered_set>

#include "base/text.h"
#include "db/expressions.h"
#include "model/settings_filters.h"
#include "model/stream_settings.h"
#include "store/clients.h"

namespace store {

Result<void> CommitInboundClientSettings(Write& write, Inbound& inbound, SettingsDocument& settings) {
  auto stored = TRY(write.Query<std::string>(
      "SELECT settings FROM inbounds WHERE id = ?" + db::ForUpdate(write), inbound.Id));
  // The row has changed since the document was read, so the edits move onto the newer text.
  // Otherwise the UPDATE below would undo the other change.
  if (!stored.empty() && stored[0] != settings.Base()) TRY(settings.Rebase(std::move(stored[0])));
  inbound.Settings.Text = settings.Text();
  if (!settings.IsChanged()) return {};
  TRY(write.Run("UPDATE inbounds SET settings = ? WHERE id = ?",
                std::array<db::Value, 2>{&inbound.Settings.Text, inbound.Id}, [](const db::Row&) {}));
  return {};
}

Result<void> CompactOrphans(db::Handle& handle, SettingsDocument& settings) {
  std::vector<std::string> emails;
  for (const json::value& client : settings.Entries())
    if (std::string email = Trim(EmailOf(client)); !email.empty()) emails.push_back(std::move(email));
  if (emails.empty()) return {};
  const auto known = TRY(handle.Query<std::string>(
      "SELECT email FROM clients WHERE " + db::In(handle, "email"), db::List(emails)));
  const std::unordered_set<std::string> rows(known.begin(), known.end());
  settings.RemoveClients([&](const json::object& client) {
    const std::string email = Trim(EmailOf(client));
    // An entry without an email can't be looked up, so it stays.
    return !email.empty() && !rows.contains(email);
  });
  return {};
}

bool RestoreVisionFlowForEligibleInbound(db::Handle& handle, const Inbound& inbound,
                                         SettingsDocument& settings) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  if (!InboundCanEnableTlsFlow(inbound.Protocol, stream, settings.Root())) return false;
  const std::vector<std::string> emails = EmailsWithoutFlow(settings);
  if (emails.empty()) return false;
  const auto flows = EffectiveFlowsByEmails(handle, emails);
  // A failed lookup gives false, as if there were nothing to restore.
  return flows && RestoreVisionFlow(settings, *flows);
}

}  // namespace store
