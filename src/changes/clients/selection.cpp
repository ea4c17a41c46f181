#include "changes/clients/selection.h"

#include <mutex>

#include "changes/clients/fanout.h"
#include "model/emails.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

Client clientOf(const std::string& email, const json::object& entry) {
  return FromJson<Client>(entry).value_or(Client{.Email = email, .Enable = IsEnabled(entry)});
}

// Returns the emails that have no entry in the inbound.
std::vector<std::string> changeNamed(ClientsEdit& edit, std::vector<std::string> emails,
                                     const Selection::Change& change) {
  const std::unordered_set<std::string> named(emails.begin(), emails.end());
  std::unordered_set<std::string> found;
  edit.Settings.ChangeClients([&](json::object& client) {
    const std::string email(FindText(client, "email"));
    if (!named.contains(email)) return false;
    found.insert(email);
    const bool wasEnabled = IsEnabled(client);
    if (!change(email, client)) return false;
    edit.Clients.push_back({.Before = email, .WasEnabled = wasEnabled, .After = clientOf(email, client)});
    return true;
  });
  std::erase_if(emails, [&](const std::string& email) { return found.contains(email); });
  return emails;
}

}  // namespace

Result<Selection> Selection::Of(db::Handle& handle, const Emails& emails) {
  Selection selection;
  const Emails names = TrimmedUniqueEmails(emails);
  if (names.empty()) return selection;
  auto records = TRY(store::ClientRecordsByEmail(handle, names));
  for (const std::string& email : names) {
    const auto record = records.find(email);
    if (record == records.end()) selection.LeaveOut(email, "client not found");
    else selection.clients_.push_back(std::move(record->second));
  }
  return selection;
}

Result<void> Selection::OnTheirInbounds(db::Handle& handle, const std::vector<ClientRecord>& clients,
                                        const Step& step) {
  std::vector<std::int64_t> clientIds;
  for (const ClientRecord& client : clients) clientIds.push_back(client.Id);
  const auto inboundIds = TRY(store::GetInboundIdsForRecords(handle, clientIds));
  std::map<std::int64_t, Emails> named;
  for (const ClientRecord& client : clients)
    if (const auto ids = inboundIds.find(client.Id); ids != inboundIds.end())
      for (const std::int64_t id : ids->second) named[id].push_back(client.Email);

  std::vector<std::int64_t> targets;
  for (const auto& [id, emails] : named) targets.push_back(id);
  const auto answers = OnInbounds(targets, [&](std::int64_t id) { return step(id, named.at(id)); });
  for (std::size_t i = 0; i < targets.size(); ++i)
    if (!answers[i])
      for (const std::string& email : named.at(targets[i])) LeaveOut(email, answers[i].error().Text);
  return {};
}

Result<void> Selection::ChangeOnInbounds(db::Handle& handle, InboundClients& inbounds,
                                         const std::vector<ClientRecord>& clients, const Edit& edit) {
  std::mutex mutex;
  Emails missing;
  TRY(OnTheirInbounds(handle, clients, [&](std::int64_t id, const Emails& emails) {
    return inbounds.Change(id, [&](ClientsEdit& inbound) -> Result<void> {
      const Emails lacking = changeNamed(inbound, emails, edit(inbound));
      const std::lock_guard lock(mutex);
      missing.insert(missing.end(), lacking.begin(), lacking.end());
      return {};
    });
  }));
  for (const std::string& email : missing) LeaveOut(email, "Client Not Found In Inbound");
  return {};
}

void Selection::LeaveOut(const std::string& email, const std::string& reason) {
  Report(email, reason);
  leftOut_.insert(email);
}

std::vector<ClientRecord> Selection::Remaining() const {
  std::vector<ClientRecord> remaining = clients_;
  std::erase_if(remaining, [&](const ClientRecord& client) { return IsLeftOut(client.Email); });
  return remaining;
}

std::vector<SkippedClient> Selection::Skipped() const {
  std::vector<SkippedClient> skipped;
  for (const auto& [email, reason] : reasons_) skipped.push_back({email, reason});
  return skipped;
}

std::vector<std::string> EmailsOf(const std::vector<ClientRecord>& clients) {
  std::vector<std::string> emails;
  for (const ClientRecord& client : clients) emails.push_back(client.Email);
  return emails;
}

}  // namespace changes
