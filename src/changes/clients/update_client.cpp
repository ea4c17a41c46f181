#include "base/random.h"
#include "base/text/text.h"
#include "changes/clients/fit.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/rules.h"
#include "model/emails.h"
#include "model/inbounds/repairs.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/clients/renames.h"
#include "store/directory/attachments.h"

namespace changes {
namespace {

const json::object* findPerson(const SettingsDocument& settings, const std::string& email) {
  if (const json::object* client = settings.FindClient(email)) return client;
  for (const json::value& entry : settings.Entries())
    if (entry.is_object() && SamePerson(EmailOf(entry), email)) return &entry.get_object();
  return nullptr;
}

void keep(std::string& member, const std::string& old) {
  if (member.empty()) member = old;
}

Result<void> keepPeer(const std::string& protocol, const SettingsDocument& settings,
                      const json::object* entry, const Client& old, Client& client) {
  const bool hasNewPublicKey = !client.PublicKey.empty() && client.PublicKey != old.PublicKey;
  if (!hasNewPublicKey && !client.PrivateKey.empty() && client.PrivateKey != old.PrivateKey)
    TRY(DerivePublicKey(client));
  keep(client.PrivateKey, old.PrivateKey);
  keep(client.PublicKey, old.PublicKey);
  keep(client.PreSharedKey, old.PreSharedKey);
  if (!client.KeepAlive) client.KeepAlive = old.KeepAlive;
  if (!client.ForwardedPorts) client.ForwardedPorts = old.ForwardedPorts;

  client.AllowedIPs = TRY(NormalizeWireguardAllowedIPs(client.AllowedIPs));
  if (client.AllowedIPs.empty()) client.AllowedIPs = old.AllowedIPs;
  if (client.AllowedIPs == old.AllowedIPs) return {};
  TRY(CheckServerAddress(protocol, settings.Root(), {&client, 1}));
  ClaimedAddresses others;
  for (const json::value& other : settings.Entries())
    if (other.if_object() != entry) others.Claim(TunnelAddressesOf(other));
  if (const auto overlap = others.FindOverlap(client.AllowedIPs))
    return FailAt({"allowedIPs", "taken"},
                  "wireguard: allowedIPs entry {} overlaps {} used by another client\n", overlap->Entry,
                  overlap->Claimed);
  return {};
}

Result<void> keepWhatLacks(const ClientsEdit& edit, const json::object* entry, const Client& old,
                           Client& client) {
  const json::value& settings = edit.Settings.Root();
  if (edit.Inbound.Protocol == "shadowsocks" &&
      !ValidShadowsocksClientKey(FindText(settings, "method"), client.Password))
    client.Password = old.Password;
  FitToInbound(edit.Inbound, settings, {&client, 1});
  if (IsTunnelProtocol(edit.Inbound.Protocol))
    TRY(keepPeer(edit.Inbound.Protocol, edit.Settings, entry, old, client));

  if (Trim(client.SubID).empty()) client.SubID = old.SubID;
  if (Trim(client.SubID).empty()) client.SubID = RandomLowerText(16);
  client.CreatedAt = old.CreatedAt;
  client.UpdatedAt = old.UpdatedAt;
  return {};
}

Result<void> check(const ClientsEdit& edit, const Client& old, const Client& client) {
  const std::string& protocol = edit.Inbound.Protocol;
  TRY(ValidateClientRenewal(client));
  const auto checked = ValidateClientKeepAliveAgainstExisting(protocol, {old}, old.Email, client);
  if (!checked) return Wrap(checked.error(), "client {}", Quoted(client.Email));
  TRY(CheckChangedCredentials(protocol, client));
  TRY(ValidateAmneziaWGClientWrite(edit.Inbound, edit.Settings.Root(), {client}));
  return CheckReplacingClient(protocol, edit.Settings, client, old);
}

}  // namespace

std::unordered_set<std::string> ChangeEntries(
    ClientsEdit& edit, const std::unordered_set<std::string>& emails,
    const std::function<bool(const std::string& email, json::object& entry)>& change) {
  std::unordered_set<std::string> found;
  edit.Settings.ChangeClients([&](json::object& entry) {
    const std::string email(EmailOf(entry));
    if (!emails.contains(email)) return false;
    found.insert(email);
    const bool wasEnabled = IsEnabled(entry);
    if (!change(email, entry)) return false;
    auto client = FromJson<Client>(entry).value_or(Client{.Email = email, .Enable = IsEnabled(entry)});
    edit.Clients.push_back({.Before = email, .WasEnabled = wasEnabled, .After = std::move(client)});
    return true;
  });
  return found;
}

Result<void> UpdateClient(ClientsEdit& edit, const std::string& email,
                          const std::function<Result<Client>(const Client& stored)>& next) {
  const json::object* stored = email.empty() ? nullptr : findPerson(edit.Settings, email);
  if (!stored) return FailAs(UnknownClient, "empty client ID\n");
  const Client old = TRY(FromJson<Client>(*stored));
  Client client = TRY(next(old));
  const UnixMs now = std::max(client.UpdatedAt, old.UpdatedAt);
  TRY(keepWhatLacks(edit, stored, old, client));
  TRY(check(edit, old, client));

  json::object entry = *stored;
  TRY(WriteClientEntry(edit.Inbound.Protocol, edit.Settings.Root(), client, entry));
  if (EqualJson(entry, *stored)) return {};
  if (!client.CreatedAt) entry["created_at"] = client.CreatedAt = now;
  entry["updated_at"] = client.UpdatedAt = now;
  edit.Settings.ChangeClients([&](json::object& place) {
    if (&place != stored) return false;
    place = std::move(entry);
    return true;
  });
  if (edit.Inbound.Protocol == "vless") DropUnusedVisionSeed(edit.Settings);

  edit.Clients = {{.Before = old.Email, .WasEnabled = old.Enable, .After = client}};
  edit.Rows = [&edit, old = old.Email, client](store::Write& write) -> Result<void> {
    if (client.Email != old) TRY(store::CheckEmailsAreFree(write, {client}));
    TRY(CheckForwardedPorts(write, edit, {&client, 1}));
    return store::RenameClientRows(write, edit.Inbound.Id, old, client);
  };
  return {};
}

}  // namespace changes
