#include "changes/traffic/batch.h"

#include "base/logging/logger.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"

namespace changes {
namespace {

Result<TrafficBatch::Edited> read(db::Handle& handle, std::int64_t id) {
  Inbound inbound = TRY(store::GetInbound(handle, id));
  auto settings = SettingsDocument::Parse(std::exchange(inbound.Settings.Text, {}));
  if (settings) return TrafficBatch::Edited{std::move(inbound), *std::move(settings)};
  // Failing here would end all renewing and disabling on this panel until somebody repairs the inbound.
  logger::Warning("traffic lifecycle: skipping inbound {}, its settings can't be read: {}", id,
                  settings.error().Text);
  return TrafficBatch::Edited{std::move(inbound)};
}

}  // namespace

void TrafficBatch::Edited::ChangeEntries(
    const std::unordered_set<std::string>& emails,
    const std::function<bool(const std::string& email, json::object& entry)>& change) {
  if (!Settings) return;
  std::string email;
  Settings->ChangeClients([&](json::object& entry) {
    email = EmailOf(entry);
    return emails.contains(email) && change(email, entry);
  });
}

Result<void> TrafficBatch::EditInbounds(db::Handle& handle, const std::vector<store::Attachment>& attachments,
                                        const Edit& edit) {
  std::map<std::int64_t, std::unordered_set<std::string>> emailsByInbound;
  for (const store::Attachment& attachment : attachments)
    emailsByInbound[attachment.InboundId].insert(attachment.Email);
  for (const auto& [id, emails] : emailsByInbound) {
    if (!Inbounds.contains(id)) Inbounds.emplace(id, TRY(read(handle, id)));
    edit(Inbounds.at(id), emails);
  }
  return {};
}

Result<void> TrafficBatch::Store(store::Write& write) const {
  for (const auto& [id, edited] : Inbounds) {
    if (edited.Settings && edited.Settings->IsChanged())
      TRY(store::SetInboundSettings(write, id, edited.Settings->Text()));
    if (edited.SwitchesClients()) TRY(store::MarkNodeDirty(write, edited.Inbound.NodeID));
  }
  return {};
}

}  // namespace changes
