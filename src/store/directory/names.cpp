#include "store/directory/names.h"

#include "db/expressions.h"
#include "db/record.h"
#include "model/emails.h"
#include "store/directory/attachments.h"

namespace store {

Result<ClientNames> ClientNames::Find(db::Handle& handle, const std::vector<std::string>& emails,
                                      const std::vector<std::string>& subIds) {
  ClientNames names;
  // With OR in place of UNION, no index would serve.
  const std::string those =
      fmt::format("WHERE id IN (SELECT id FROM clients WHERE {} UNION SELECT id FROM clients WHERE {})",
                  FoldedEmailIn(handle, "email"), db::In(handle, "sub_id"));
  for (ClientRecord& record :
       TRY(db::Find<ClientRecord>(handle, those, FoldedEmailList(emails), db::List(subIds))))
    names.Add(std::move(record));
  return names;
}

void ClientNames::Add(ClientRecord client) {
  std::string email = FoldedEmail(client.Email);
  subIds_.emplace(client.SubID, email);
  byEmail_.emplace(std::move(email), std::move(client));
}

const ClientRecord* ClientNames::HolderOf(const std::string& email) const {
  const auto [begin, end] = byEmail_.equal_range(FoldedEmail(email));
  if (begin == end) return nullptr;
  const auto exact =
      std::find_if(begin, end, [&](const auto& holder) { return holder.second.Email == email; });
  return &(exact == end ? begin : exact)->second;
}

bool ClientNames::HasUnderOtherEmail(const Client& client) const {
  const auto [begin, end] = subIds_.equal_range(client.SubID);
  return client.CreatedAt && std::any_of(begin, end, [&](const auto& other) {
           const ClientRecord* holder = HolderOf(other.second);
           return holder->CreatedAt == client.CreatedAt && holder->Email != client.Email;
         });
}

bool ClientNames::IsSubIdOfOthers(const std::string& subId, const std::string& email) const {
  const auto [begin, end] = subIds_.equal_range(subId);
  return std::any_of(begin, end, [&](const auto& holder) { return holder.second != FoldedEmail(email); });
}

Result<std::vector<std::string>> AllClientEmails(db::Handle& handle) {
  return handle.Query<std::string>("SELECT email FROM clients");
}

}  // namespace store
