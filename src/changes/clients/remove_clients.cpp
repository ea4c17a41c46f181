#include <unordered_set>

#include "changes/clients/inbound_clients.h"
#include "model/emails.h"
#include "store/client_ips.h"
#include "store/client_settings.h"
#include "store/client_traffics.h"
#include "store/inbound_clients.h"

namespace changes {
namespace {

Result<void> deleteTraffic(store::Write& write, std::int64_t inboundId, std::vector<std::string> emails) {
  const auto shared = TRY(store::EmailsUsedByOtherInbounds(write, emails, inboundId));
  std::erase_if(emails, [&](const std::string& email) { return shared.contains(FoldedEmail(email)); });
  TRY(store::DelClientIPs(write, emails));
  return store::DelClientStats(write, emails);
}

}  // namespace

Result<void> InboundClients::DelInboundClients(std::int64_t inboundId, const Emails& emails,
                                               Removal removal) {
  return Change(inboundId, [&](ClientsEdit& edit) -> Result<void> {
    const std::unordered_set<std::string> leaving(emails.begin(), emails.end());
    std::vector<std::string> removed;
    edit.Settings.RemoveClients([&](const json::object& client) {
      const std::string email(FindText(client, "email"));
      if (email.empty() || !leaving.contains(email)) return false;
      edit.Clients.push_back({.Before = email, .WasEnabled = IsEnabled(client)});
      removed.push_back(email);
      return true;
    });
    if (edit.Clients.empty()) return {};
    TRY(store::CompactOrphans(database_, edit.Settings));
    edit.CutsConnections = removal.CutsConnections;
    edit.DeletesClients = removal.DeletesClients;
    if (!removal.KeepsTraffic)
      edit.Rows = [=](store::Write& write) { return deleteTraffic(write, inboundId, removed); };
    return {};
  });
}

}  // namespace changes
