#include "base/random.h"
#include "base/text.h"
#include "base/wireguard_keys.h"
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
    client.PublicKey = TRY(PublicKeyFromPrivate(client.PrivateKey));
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
    return Fail("wireguard: allowedIPs entry {} overlaps {} used by another client\n", overlap->Entry,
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

Result<void> InboundClients::UpdateInboundClient(std::int64_t inboundId, const std::string& email,
                                                 const NextForm& next) {
  const auto nextHere = [&](std::int64_t, const Client& stored) { return next(stored); };
  return Change(inboundId, TRY(Updating(email, nextHere)));
}

Result<InboundClients::Edit> InboundClients::Updating(
    std::string email, std::function<Result<Client>(std::int64_t, const Client&)> next) const {
  store::BuiltInPorts ports;
  if (TRY(store::MayForwardPorts(database_, email))) ports = TRY(builtInPorts());
  return [=, this](ClientsEdit& edit) -> Result<void> {
    const json::object* stored = email.empty() ? nullptr : findPerson(edit.Settings, email);
    if (!stored) return FailAs(UnknownClient, "empty client ID\n");
    const Client old = TRY(FromJson<Client>(*stored));
    Client client = TRY(next(edit.Inbound.Id, old));
    TRY(keepWhatLacks(edit, stored, old, client));
    TRY(check(edit, old, client));

    json::object entry = *stored;
    TRY(WriteClientEntry(edit.Inbound.Protocol, edit.Settings.Root(), client, entry));
    if (EqualJson(entry, *stored)) return {};
    // The panels compare these times to tell which form of a client is the later one.
    const UnixMs now = std::max(clock_(), old.UpdatedAt + 1);
    if (!client.CreatedAt) entry["created_at"] = client.CreatedAt = now;
    entry["updated_at"] = client.UpdatedAt = now;
    edit.Settings.ChangeClients([&](json::object& place) {
      if (&place != stored) return false;
      place = std::move(entry);
      return true;
    });
    if (edit.Inbound.Protocol == "vless") DropUnusedVisionSeed(edit.Settings);

    edit.Clients = {{.Before = old.Email, .WasEnabled = old.Enable, .After = client}};
    edit.Rows = [&inbound = edit.Inbound, old = old.Email, client,
                 ports](store::Write& write) -> Result<void> {
      if (client.Email != old) TRY(store::CheckEmailsAreFree(write, {client}));
      TRY(checkForwardedPorts(write, inbound, ports, {client}));
      return store::RenameClientRows(write, inbound.Id, old, client);
    };
    return {};
  };
}

}  // namespace changes
