// The rows and attachments by which an operation on clients decides. It reads them before it plans, and again
// when it writes.
#pragma once

#include <unordered_map>

#include "model/clients/record.h"
#include "store/writer.h"

namespace store {

struct StoredClients {
  // Emails are compared exactly. Skips those that the directory doesn't have.
  static Result<StoredClients> Read(db::Handle& handle, const std::vector<std::string>& emails);

  // Returns null if the directory doesn't have the client.
  const ClientRecord* Find(const std::string& email) const;

  // Returns the inbounds that the client is attached to, ascending. Some may have been deleted.
  std::vector<std::int64_t> InboundsOf(const ClientRecord& client) const;

  std::unordered_map<std::string, ClientRecord> Rows;  // by email
  std::unordered_map<std::int64_t, std::vector<std::int64_t>> Inbounds;  // by client id

  bool operator==(const StoredClients&) const = default;
};

}  // namespace store
