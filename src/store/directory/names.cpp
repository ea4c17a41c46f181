#include "store/directory/names.h"

#include "db/expressions.h"
#include "db/record.h"
#include "model/emails.h"
#include "store/directory/attachments.h"

namespace store {

Result<ClientNames> ClientNames::Find(db::Handle& handle, const std::vector<std::string>& emails,
                                      const std::vector<std::string>& subIds) {
  ClientNames names;
  for (ClientRecord& record : TRY(db::Find<ClientRecord>(handle, "WHERE " + FoldedEmailIn(handle, "email"),
                                                         FoldedEmailList(emails))))
    names.Add(std::move(record));
  for (auto& [subId, email] : TRY((handle.Query<std::string, std::string>(
           "SELECT sub_id, email FROM clients WHERE " + db::In(handle, "sub_id"), db::List(subIds)))))
    names.subIds_.emplace(std::move(subId), FoldedEmail(email));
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

bool ClientNames::IsSubIdOfOthers(const std::string& subId, const std::string& email) const {
  const auto [begin, end] = subIds_.equal_range(subId);
  return std::any_of(begin, end, [&](const auto& holder) { return holder.second != FoldedEmail(email); });
}

Result<std::vector<std::string>> AllClientEmails(db::Handle& handle) {
  return handle.Query<std::string>("SELECT email FROM clients");
}

}  // namespace store
