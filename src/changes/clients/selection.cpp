#include "changes/clients/selection.h"

#include "changes/clients/fanout.h"
#include "model/emails.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

Client clientOf(const std::string& email, const json::object& entry) {
  return FromJson<Client>(entry).value_or(Client{.Email = email, .Enable = IsEnabled(entry)});
}

using People = std::unordered_set<std::string>;
using EmailsByInbound = std::map<std::int64_t, std::vector<std::string>>;

Result<EmailsByInbound> groupByInbound(db::Handle& handle, const std::vector<ClientRecord>& clients) {
  EmailsByInbound named;
  if (clients.empty()) return named;
  std::vector<std::int64_t> clientIds;
  for (const ClientRecord& client : clients) clientIds.push_back(client.Id);
  const auto inboundIds = TRY(store::GetInboundIdsForRecords(handle, clientIds));
  for (const ClientRecord& client : clients)
    if (const auto ids = inboundIds.find(client.Id); ids != inboundIds.end())
      for (const std::int64_t id : ids->second) named[id].push_back(client.Email);
  return named;
}

InboundIds idsOf(const EmailsByInbound& named) {
  InboundIds ids;
  for (const auto& [id, emails] : named) ids.push_back(id);
  return ids;
}

// Returns the emails that have an entry in the inbound.
People changeNamed(ClientsEdit& edit, const std::vector<std::string>& emails,
                   const Selection::Change& change) {
  const People named(emails.begin(), emails.end());
  People found;
  edit.Settings.ChangeClients([&](json::object& client) {
    const std::string email(FindText(client, "email"));
    if (!named.contains(email)) return false;
    found.insert(email);
    const bool wasEnabled = IsEnabled(client);
    if (!change(email, client)) return false;
    edit.Clients.push_back({.Before = email, .WasEnabled = wasEnabled, .After = clientOf(email, client)});
    return true;
  });
  return found;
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

Result<void> Selection::OnTheirInbounds(db::Handle& handle, const Step& step) {
  const EmailsByInbound named = TRY(groupByInbound(handle, clients_));
  const InboundIds targets = idsOf(named);
  const auto answers = OnInbounds(targets, [&](std::int64_t id) { return step(id, named.at(id)); });
  for (std::size_t i = 0; i < targets.size(); ++i)
    if (!answers[i])
      for (const std::string& email : named.at(targets[i])) LeaveOut(email, answers[i].error().Text);
  return {};
}

Result<void> Selection::ChangeOnInbounds(db::Handle& handle, InboundClients& inbounds,
                                         std::vector<ClientRecord> clients, const Edit& edit,
                                         const store::Writer::Work& finish,
                                         const InboundClients::Replan& replan) {
  // Each further round is without the clients of the inbounds that failed, and so without those inbounds.
  while (true) {
    const EmailsByInbound named = TRY(groupByInbound(handle, clients));
    std::map<std::int64_t, std::optional<People>> found;  // nullopt: the inbound is gone
    for (const auto& [id, emails] : named) found[id];
    const auto change = [&](ClientsEdit& inbound) -> Result<void> {
      found.at(inbound.Inbound.Id) = changeNamed(inbound, named.at(inbound.Inbound.Id), edit(inbound));
      return {};
    };
    const auto settle = [&](store::Write& write) {
      for (const auto& [id, there] : found)
        for (const std::string& email : named.at(id))
          if (there && there->contains(email)) edited_.insert(email);
          else LeaveOut(email, there ? "Client Not Found In Inbound" : "record not found");
      return finish(write);
    };
    const auto refusals = TRY(inbounds.ChangeTogether(idsOf(named), change, settle, replan));
    if (refusals.empty()) return {};
    for (const auto& [id, error] : refusals)
      for (const std::string& email : named.at(id)) LeaveOut(email, error.Text);
    std::erase_if(clients, [&](const ClientRecord& client) { return IsLeftOut(client.Email); });
  }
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

std::vector<ClientRecord> Selection::Affected() const {
  std::vector<ClientRecord> affected = clients_;
  std::erase_if(affected, [&](const ClientRecord& client) {
    return IsLeftOut(client.Email) && !edited_.contains(client.Email);
  });
  return affected;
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
