#include "changes/inbounds/incoming_clients.h"

#include "base/text.h"
#include "model/client_credentials.h"
#include "model/client_keep_alive.h"
#include "model/client_record.h"
#include "model/client_rules.h"
#include "model/emails.h"
#include "model/protocols.h"
#include "model/settings_filters.h"
#include "model/shadowsocks_clients.h"
#include "model/tunnel_addresses.h"
#include "model/tunnel_clients.h"
#include "store/clients.h"
#include "store/forwarded_ports.h"
#include "store/inbound_clients.h"

namespace changes {
namespace {

Result<void> checkTunnelClient(const Client& client) {
  if (client.PublicKey.empty()) return Fail("wireguard client requires a key\n");
  TRY(NormalizeWireguardAllowedIPs(client.AllowedIPs));
  return {};
}

// Clients of earlier versions may have no email where they are known by something else.
Result<void> checkIdentity(const std::string& protocol, const Client& client) {
  if (IsTunnelProtocol(protocol)) return checkTunnelClient(client);
  if (protocol == "shadowsocks") return client.Email.empty() ? Fail("empty client ID\n") : Result<void>();
  Client named = client;
  if (protocol != "tuic" && named.Email.empty()) named.Email = "-";
  return CheckCredentials(protocol, named);
}

// Only these are looked at in an inbound that keeps its protocol; others may have come in before there were
// checks.
bool isCheckedAgain(const std::string& protocol) {
  return protocol == "tuic" || protocol == "masque" || protocol == "hysteria" || IsTunnelProtocol(protocol);
}

// Members that nobody here knows stay.
Result<void> overlay(json::object& entry, const Client& client) {
  for (auto& member : TRY(ParseJsonObject(ToJson(client).Text))) entry[member.key()] = member.value();
  return {};
}

Result<void> writeBack(SettingsDocument& settings, std::vector<Client> clients, const auto& change) {
  Result<void> written;
  auto client = clients.begin();
  for (json::value& entry : Elements(settings.Edit(), "clients")) {
    Client& next = *client++;
    if (!entry.is_object() || !written) continue;
    written = change(entry.get_object(), next);
  }
  return written;
}

// Settings without clients, whose addresses are free again.
Result<SettingsDocument> withoutClients(const SettingsDocument& settings) {
  json::object rest = settings.Root().get_object();
  rest["clients"] = json::array();
  return SettingsDocument::Parse(CompactJson(rest));
}

void keepKeys(Client& client, const ClientRecord& stored) {
  if (!client.PublicKey.empty()) return;
  client.PrivateKey = stored.PrivateKey;
  client.PublicKey = stored.PublicKey;
  client.PreSharedKey = stored.PreSharedKey;
}

Result<void> complete(db::Handle& handle, const Draft& draft, std::vector<Client>& clients) {
  std::vector<std::string> emails;
  for (const Client& client : clients) emails.push_back(client.Email);
  const auto records = TRY(store::ClientRecordsByEmail(handle, emails));
  const std::string& protocol = draft.Inbound.Protocol;
  for (Client& client : clients) {
    if (const auto record = records.find(client.Email); record != records.end()) {
      KeepCredentials(client, record->second);
      if (IsTunnelProtocol(protocol)) keepKeys(client, record->second);
    }
    FillCredentials(protocol, FakeTlsDomain(draft.Settings.Root()), client);
  }
  if (!IsTunnelProtocol(protocol)) return {};
  std::unordered_set<std::string> people;
  for (const Client& client : clients) people.insert(FoldedEmail(client.Email));
  return DefaultTunnelClients(protocol, TRY(withoutClients(draft.Settings)),
                              TRY(store::OtherTunnelAllowedIPs(handle, draft.Inbound.Id, people)), clients);
}

}  // namespace

Result<void> PrepareNewClients(Draft& draft, UnixMs now) {
  SettingsDocument& settings = draft.Settings;
  const std::string& protocol = draft.Inbound.Protocol;
  NormalizeLegacyClientSettings(settings);
  std::vector<Client> clients = TRY(settings.Clients());
  for (const Client& client : clients) TRY(ValidateClientRenewal(client));
  TRY(ValidateClientsKeepAlive(protocol, clients));
  for (const Client& client : clients) TRY(checkIdentity(protocol, client));
  if (!clients.empty())
    TRY(writeBack(settings, std::move(clients), [&](json::object& entry, Client& client) {
      client.Email = Trim(client.Email);
      if (!client.CreatedAt) client.CreatedAt = now;
      client.UpdatedAt = now;
      return overlay(entry, client);
    }));
  if (draft.Inbound.DisableFlow) StripClientFlows(settings);
  NormalizeShadowsocksClientKeys(settings);
  return {};
}

Result<void> CheckReplacedClients(const Draft& draft, const Inbound& old, const SettingsDocument& before) {
  const std::string& protocol = draft.Inbound.Protocol;
  const std::vector<Client> clients = TRY(draft.Settings.Clients());
  for (const Client& client : clients) TRY(ValidateClientRenewal(client));
  const bool isSame = protocol == old.Protocol;
  TRY(ValidateClientsKeepAliveAgainstExisting(protocol, clients,
                                              isSame ? TRY(before.Clients()) : std::vector<Client>()));
  for (const Client& client : clients) {
    if (!isSame) TRY(checkIdentity(protocol, client));
    else if (IsTunnelProtocol(protocol)) TRY(NormalizeWireguardAllowedIPs(client.AllowedIPs));
    else if (isCheckedAgain(protocol)) TRY(checkIdentity(protocol, client));
  }
  return {};
}

void KeepTimestamps(SettingsDocument& settings, const SettingsDocument& before, UnixMs now) {
  settings.ChangeClients([&](json::object& client) {
    const json::object* old = before.FindClient(EmailOf(client));
    const auto stored = [&](const char* member) -> std::int64_t {
      const json::value* time = old ? old->if_contains(member) : nullptr;
      return time && time->is_number() ? static_cast<std::int64_t>(time->to_number<double>()) : 0;
    };
    bool changed = false;
    if (!client.contains("created_at")) {
      client["created_at"] = stored("created_at") > 0 ? stored("created_at") : now;
      changed = true;
    }
    if (!client.contains("updated_at") && stored("updated_at") > 0) {
      client["updated_at"] = stored("updated_at");
      changed = true;
    }
    return changed;
  });
}

Result<void> FitToProtocol(db::Handle& handle, Draft& draft) {
  std::vector<Client> clients = TRY(draft.Settings.Clients());
  if (clients.empty()) return {};
  TRY(complete(handle, draft, clients));
  return writeBack(draft.Settings, std::move(clients),
                   [&](json::object& entry, const Client& client) -> Result<void> {
                     TRY(overlay(entry, client));
                     if (draft.Inbound.Protocol == "shadowsocks")
                       ApplyShadowsocksClientMethod(entry, draft.Settings.Root());
                     return {};
                   });
}

Result<void> CheckForwardedPorts(store::Write& write, const Draft& draft, std::int64_t webPort) {
  if (draft.Inbound.Protocol != "amneziawg") return {};
  const std::vector<Client> clients = TRY(draft.Settings.Clients());
  TRY(ValidateAmneziaWGClientWrite(draft.Inbound, draft.Settings.Root(), clients));
  const auto forwards = [](const Client& client) { return !client.ForwardedPorts.value_or("").empty(); };
  if (std::ranges::none_of(clients, forwards)) return {};
  const auto context = TRY(store::LoadPortConflictContext(write, draft.Inbound.NodeID, webPort));
  for (const Client& client : clients)
    if (const std::string conflict =
            store::CheckForwardedPortsConflict(context, client.ForwardedPorts.value_or(""));
        !conflict.empty())
      return Fail("amneziawg: client {}: forwardedPorts collides with {}", Quoted(client.Email), conflict);
  return {};
}

}  // namespace changes
