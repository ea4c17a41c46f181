#include "store/directory/entries.h"

#include "base/text.h"
#include "db/record.h"
#include "model/inbounds/document.h"
#include "store/directory/rows.h"

namespace store {
namespace {

bool inboundHasClientEmail(const Inbound& inbound, const std::string& email) {
  const auto settings = SettingsDocument::Parse(inbound.Settings.Text);
  return settings && settings->FindClient(email);
}

// Returns the inbound that the row names or, if that is gone, the first one that the client is attached to.
Result<Inbound> inboundOf(db::Handle& handle, const ClientTraffic& traffic) {
  auto inbound = GetInbound(handle, traffic.InboundId);
  if (inbound || !inbound.error().Is(db::NotFound)) return inbound;
  const auto ids = TRY(GetInboundIdsForEmail(handle, traffic.Email));
  return ids.empty() ? inbound : GetInbound(handle, ids[0]);
}

template <class Key>
Result<std::optional<ClientTraffic>> findTraffic(db::Handle& handle, const char* condition, const Key& key) {
  auto rows = TRY(db::Find<ClientTraffic>(handle, condition, key));
  if (rows.empty()) return std::nullopt;
  return std::move(rows.front());
}

}  // namespace

Result<ClientInboundLookup> GetClientInboundByTrafficID(db::Handle& handle, std::int64_t trafficId) {
  ClientInboundLookup found{.Traffic = TRY(findTraffic(handle, "WHERE id = ?", trafficId))};
  if (found.Traffic) found.Inbound = TRY(inboundOf(handle, *found.Traffic));
  return found;
}

Result<ClientInboundLookup> GetClientInboundByEmail(db::Handle& handle, const std::string& email) {
  ClientInboundLookup found{.Traffic = TRY(findTraffic(handle, "WHERE email = ?", email))};
  if (!found.Traffic) return found;
  found.Inbound = TRY(inboundOf(handle, *found.Traffic));
  if (inboundHasClientEmail(*found.Inbound, email)) return found;
  for (const std::int64_t id : TRY(GetInboundIdsForEmail(handle, email))) {
    if (id == found.Inbound->Id) continue;
    auto other = GetInbound(handle, id);
    if (!other || !inboundHasClientEmail(*other, email)) continue;
    found.Inbound = *std::move(other);
    break;
  }
  return found;
}

Result<ClientLookup> GetClientByEmail(db::Handle& handle, const std::string& email) {
  ClientInboundLookup found = TRY(GetClientInboundByEmail(handle, email));
  if (!found.Inbound) return Fail("Inbound Not Found For Email: {}\n", email);
  for (Client& client : TRY(ParseInboundSettingsClients(found.Inbound->Settings.Text)))
    if (client.Email == email) return ClientLookup{*std::move(found.Traffic), std::move(client)};
  return Fail("Client Not Found In Inbound For Email: {}\n", email);
}

Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId) {
  const Inbound inbound = TRY(GetInbound(handle, inboundId));
  std::vector<std::string> emails;
  for (const Client& client : TRY(ParseInboundSettingsClients(inbound.Settings.Text)))
    if (std::string email = Trim(client.Email); !email.empty()) emails.push_back(std::move(email));
  return emails;
}

}  // namespace store
