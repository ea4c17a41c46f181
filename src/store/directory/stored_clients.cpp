#include "store/directory/stored_clients.h"

#include "store/directory/rows.h"

namespace store {

Result<StoredClients> StoredClients::Read(db::Handle& handle, const std::vector<std::string>& emails) {
  StoredClients clients{.Rows = TRY(ClientRecordsByEmail(handle, emails))};
  std::vector<std::int64_t> ids;
  for (const auto& [email, row] : clients.Rows) ids.push_back(row.Id);
  if (!ids.empty()) clients.Inbounds = TRY(GetInboundIdsForRecords(handle, ids));
  return clients;
}

const ClientRecord* StoredClients::Find(const std::string& email) const {
  const auto row = Rows.find(email);
  return row == Rows.end() ? nullptr : &row->second;
}

std::vector<std::int64_t> StoredClients::InboundsOf(const ClientRecord& client) const {
  const auto inbounds = Inbounds.find(client.Id);
  return inbounds == Inbounds.end() ? std::vector<std::int64_t>() : inbounds->second;
}

}  // namespace store
