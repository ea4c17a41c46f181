// Who has the emails and subscription ids that new clients want.
#pragma once

#include <unordered_map>

#include "model/clients/record.h"
#include "store/writer.h"

namespace store {

class ClientNames {
 public:
  static Result<ClientNames> Find(db::Handle& handle, const std::vector<std::string>& emails,
                                  const std::vector<std::string>& subIds);

  void Add(ClientRecord client);  // one that was stored since

  // The client with this email, else one that has it in another letter case, else null.
  const ClientRecord* HolderOf(const std::string& email) const;
  bool IsSubIdOfOthers(const std::string& subId, const std::string& email) const;

 private:
  std::unordered_multimap<std::string, ClientRecord> byEmail_;  // folded
  std::unordered_multimap<std::string, std::string> subIds_;  // with the folded emails of who has them
};

Result<std::vector<std::string>> AllClientEmails(db::Handle& handle);

}  // namespace store
