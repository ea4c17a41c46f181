#include "store/directory/commit.h"

#include <unordered_set>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/kept_texts.h"
#include "db/record.h"
#include "model/inbounds/repairs.h"
#include "model/stream/rules.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"

namespace store {
namespace {

using EmailSet = std::unordered_set<std::string>;

// An entry that has no row although the inbound has an attachment to spare is not an orphan: it may belong to
// a client that a node has renamed on another inbound.
Result<EmailSet> findOrphans(db::Handle& handle, std::int64_t inboundId, const SettingsDocument& settings) {
  const std::size_t attached =
      TRY(handle.Query<std::size_t>("SELECT COUNT(*) FROM client_inbounds WHERE inbound_id = ?", inboundId))
          .at(0);
  if (settings.Entries().size() <= attached) return {};
  EmailSet emails;
  for (const json::value& client : settings.Entries()) emails.insert(Trim(EmailOf(client)));
  emails.erase("");
  const auto known =
      TRY(handle.Query<std::string>("SELECT email FROM clients WHERE " + db::In(handle, "email"),
                                    db::List(std::vector(emails.begin(), emails.end()))));
  if (known.size() < attached) return {};
  for (const std::string& email : known) emails.erase(email);
  return emails;
}

}  // namespace

Result<bool> HasSettings(Write& write, std::int64_t inboundId, const std::string& settings) {
  const std::string sql = fmt::format("SELECT id FROM inbounds WHERE id = ? AND {}{}",
                                      db::HoldsLongText(write, "settings"), db::ForUpdate(write));
  bool isFound = false;
  TRY(write.Run(sql, std::array{db::Value(inboundId), db::SameLongText(write, settings)},
                [&](const db::Row&) { isFound = true; }));
  return isFound;
}

Result<void> CommitInboundClientSettings(Write& write, Inbound& inbound, SettingsDocument& settings) {
  if (!TRY(HasSettings(write, inbound.Id, settings.Base()))) {
    auto stored = GetInboundForUpdate(write, inbound.Id);
    if (stored) TRY(settings.Rebase(std::move(stored->Settings.Text)));
    else if (!stored.error().Is(db::NotFound)) return tl::unexpected(stored.error());
  }
  inbound.Settings.Text = settings.Text();
  if (!settings.IsChanged()) return {};
  return SetInboundSettings(write, inbound.Id, inbound.Settings.Text);
}

void CompactOrphans(db::Handle& handle, std::int64_t inboundId, SettingsDocument& settings) {
  const auto orphans = findOrphans(handle, inboundId, settings);
  if (logger::WarnIfFailed(orphans, "compactOrphans pluck")) return;
  if (orphans->empty()) return;
  settings.RemoveClients(
      [&](const json::object& client) { return orphans->contains(Trim(EmailOf(client))); });
}

bool RestoreVisionFlowForEligibleInbound(db::Handle& handle, const Inbound& inbound,
                                         SettingsDocument& settings) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  if (!InboundCanEnableTlsFlow(inbound.Protocol, stream, settings.Root())) return false;
  const std::vector<std::string> emails = EmailsWithoutFlow(settings);
  if (emails.empty()) return false;
  const auto flows = EffectiveFlowsByEmails(handle, emails);
  return flows && RestoreVisionFlow(settings, *flows);
}

}  // namespace store
