#include <unordered_set>

#include "changes/clients/inbound_clients.h"
#include "store/directory/commit.h"

namespace changes {

std::unordered_set<std::string> ChangeEntries(
    ClientsEdit& edit, const std::unordered_set<std::string>& emails,
    const std::function<bool(const std::string& email, json::object& entry)>& change) {
  std::unordered_set<std::string> found;
  edit.Settings.ChangeClients([&](json::object& entry) {
    const std::string email(EmailOf(entry));
    if (!emails.contains(email)) return false;
    found.insert(email);
    const bool wasEnabled = IsEnabled(entry);
    if (!change(email, entry)) return false;
    auto client = FromJson<Client>(entry).value_or(Client{.Email = email, .Enable = IsEnabled(entry)});
    edit.Clients.push_back({.Before = email, .WasEnabled = wasEnabled, .After = std::move(client)});
    return true;
  });
  return found;
}

Result<void> RemoveClients(ClientsEdit& edit, const std::vector<std::string>& emails) {
  const std::unordered_set<std::string_view> leaving(emails.begin(), emails.end());
  const auto leaves = [&](const auto& client) {
    const std::string_view email = EmailOf(client);
    return !email.empty() && leaving.contains(email);
  };
  if (!edit.Settings.HasClients()) return Fail("invalid clients format in inbound settings\n");
  for (const json::value& client : edit.Settings.Entries())
    if (leaves(client))
      edit.Clients.push_back(
          {.Before = std::string(EmailOf(client)), .WasEnabled = IsEnabled(client.get_object())});
  if (edit.Clients.empty()) return {};
  store::CompactOrphans(edit.Handle, edit.Inbound.Id, edit.Settings);
  edit.Settings.RemoveClients(leaves);
  return {};
}

}  // namespace changes
