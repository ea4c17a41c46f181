/*
 * Keeps a map from each former email straight to the current one, and uses it to relabel traffic.
 */
#include "changes/traffic/former_emails.h"

#include "store/traffic/rows.h"

namespace changes {

void FormerEmails::NoteRename(const std::string& from, const std::string& to) {
  // Keeps chains flat: after a to b and b to c, both a and b lead to c.
  for (auto& [former, current] : current_)
    if (current == from) current = to;
  current_[from] = to;
  // Renaming back to an earlier email would otherwise leave it pointing to itself.
  current_.erase(to);
}

Result<std::vector<ClientTraffic>> FormerEmails::Resolve(db::Handle& handle,
                                                         std::vector<ClientTraffic> clients) {
  std::vector<std::string> former;
  for (const ClientTraffic& client : clients)
    if (current_.contains(client.Email)) former.push_back(client.Email);
  if (former.empty()) return clients;
  for (const std::string& taken : TRY(store::EmailsWithTrafficRow(handle, former))) current_.erase(taken);
  for (ClientTraffic& client : clients)
    if (const auto found = current_.find(client.Email); found != current_.end()) client.Email = found->second;
  return clients;
}

}  // namespace changes
