#include <unordered_set>

#include "changes/clients/inbound_clients.h"
#include "store/directory/commit.h"
#include "store/traffic/rows.h"

namespace changes {

Result<void> InboundClients::DelInboundClients(std::int64_t inboundId, const Emails& emails,
                                               Removal removal) {
  const std::unordered_set<std::string_view> leaving(emails.begin(), emails.end());
  const auto leaves = [&](const auto& client) {
    const std::string_view email = EmailOf(client);
    return !email.empty() && leaving.contains(email);
  };
  Emails removed;
  return Change(inboundId, [&](ClientsEdit& edit) -> Result<void> {
    if (!edit.Settings.HasClients()) return Fail("invalid clients format in inbound settings\n");
    for (const json::value& client : edit.Settings.Entries()) {
      if (!leaves(client)) continue;
      removed.emplace_back(EmailOf(client));
      edit.Clients.push_back({.Before = removed.back(), .WasEnabled = IsEnabled(client.get_object())});
    }
    if (removed.empty()) return {};
    store::CompactOrphans(database_, inboundId, edit.Settings);
    edit.Settings.RemoveClients(leaves);
    edit.DeletesClients = removal.DeletesClients;
    if (!removal.KeepsTraffic)
      edit.Rows = [&](store::Write& write) { return store::DelUnusedClientStats(write, inboundId, removed); };
    return {};
  });
}

}  // namespace changes
