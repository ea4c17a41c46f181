#include "store/directory/entries.h"

#include "base/text.h"
#include "db/record.h"
#include "model/inbounds/document.h"
#include "store/directory/rows.h"

namespace store {
namespace {

template <class Key>
Result<ClientInboundLookup> lookUp(db::Handle& handle, const char* condition, const Key& key) {
  auto rows = TRY(db::Find<ClientTraffic>(handle, condition, key));
  if (rows.empty()) return ClientInboundLookup();
  ClientInboundLookup found{.Traffic = std::move(rows.front())};
  const auto ids = TRY(GetInboundIdsForEmail(handle, found.Traffic->Email));
  if (!ids.empty()) found.Inbound = TRY(GetInbound(handle, ids.front()));
  return found;
}

}  // namespace

Result<ClientInboundLookup> GetClientInboundByTrafficID(db::Handle& handle, std::int64_t trafficId) {
  return lookUp(handle, "WHERE id = ?", trafficId);
}

Result<ClientInboundLookup> GetClientInboundByEmail(db::Handle& handle, const std::string& email) {
  return lookUp(handle, "WHERE email = ?", email);
}

Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId) {
  const Inbound inbound = TRY(GetInbound(handle, inboundId));
  std::vector<std::string> emails;
  for (const Client& client : TRY(ParseInboundSettingsClients(inbound.Settings.Text)))
    if (std::string email = Trim(client.Email); !email.empty()) emails.push_back(std::move(email));
  return emails;
}

}  // namespace store
