// Checks whether the emails and subscription ids of new clients are taken, with two queries for a whole
// batch.
#pragma once

#include <unordered_map>

#include "model/clients/record.h"
#include "store/writer.h"

namespace store {

class ClientNames {
 public:
  // Loads the clients that have one of the emails, ignoring case, or one of the subscription ids. The result
  // knows nothing about other emails and ids.
  static Result<ClientNames> Find(db::Handle& handle, const std::vector<std::string>& emails,
                                  const std::vector<std::string>& subIds);

  // Records a client that was stored after Find.
  void Add(ClientRecord client);

  // Returns the client with exactly this email, else one that has it in another letter case, else null.
  const ClientRecord* HolderOf(const std::string& email) const;

  // Whether this client is stored under another email.
  bool HasUnderOtherEmail(const Client& client) const;

  // Whether a client other than `email` has the subscription id.
  bool IsSubIdOfOthers(const std::string& subId, const std::string& email) const;

 private:
  std::unordered_multimap<std::string, ClientRecord> byEmail_;  // by case-folded email
  std::unordered_multimap<std::string, std::string> subIds_;  // subscription id to case-folded email
};

// Returns every email in the directory, in no particular order.
Result<std::vector<std::string>> AllClientEmails(db::Handle& handle);

}  // namespace store
