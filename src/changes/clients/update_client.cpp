#include "base/random.h"
#include "base/text/text.h"
#include "changes/clients/fit.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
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

// Emails count in any letter case, but an exact one comes first.
const json::object* findEntry(const SettingsDocument& settings, const std::string& email) {
  if (const json::object* client = settings.FindClient(email)) return client;
  for (const json::value& entry : settings.Entries())
    if (entry.is_object() && SamePerson(EmailOf(entry), email)) return &entry.get_object();
  return nullptr;
}

void fillIn(std::string& member, const std::string& old) {
  if (member.empty()) member = old;
}

Result<void> fillInKeys(const Client& old, Client& client) {
  const bool hasNewPublicKey = !client.PublicKey.empty() && client.PublicKey != old.PublicKey;
  if (!hasNewPublicKey && !client.PrivateKey.empty() && client.PrivateKey != old.PrivateKey)
    TRY(DerivePublicKey(client));
  fillIn(client.PrivateKey, old.PrivateKey);
  fillIn(client.PublicKey, old.PublicKey);
  fillIn(client.PreSharedKey, old.PreSharedKey);
  return {};
}

// Fails for an address that belongs to the tunnel's server or to another client. `entry` is his own.
Result<void> checkNewAddresses(const ClientsEdit& edit, const json::object* entry, const Client& client) {
  TRY(CheckServerAddress(edit.Inbound.Protocol, edit.Settings.Root(), {&client, 1}));
  ClaimedAddresses others;
  for (const json::value& other : edit.Settings.Entries())
    if (other.if_object() != entry) others.Claim(TunnelAddressesOf(other));
  const auto overlap = others.FindOverlap(client.AllowedIPs);
  if (!overlap) return {};
  return FailAt({"allowedIPs", "taken"},
                "wireguard: allowedIPs entry {} overlaps {} used by another client\n", overlap->Entry,
                overlap->Claimed);
}

// Gives the new form what it lacks of the old one, and what the inbound demands.
Result<void> completeForm(const ClientsEdit& edit, const json::object* entry, const Client& old,
                          Client& client) {
  const json::value& settings = edit.Settings.Root();
  if (edit.Inbound.Protocol == "shadowsocks" &&
      !ValidShadowsocksClientKey(FindText(settings, "method"), client.Password))
    client.Password = old.Password;
  FitToInbound(edit.Inbound, settings, {&client, 1});
  if (IsTunnelProtocol(edit.Inbound.Protocol)) {
    TRY(fillInKeys(old, client));
    if (!client.KeepAlive) client.KeepAlive = old.KeepAlive;
    if (!client.ForwardedPorts) client.ForwardedPorts = old.ForwardedPorts;
    client.AllowedIPs = TRY(NormalizeWireguardAllowedIPs(client.AllowedIPs));
    if (client.AllowedIPs.empty()) client.AllowedIPs = old.AllowedIPs;
    if (client.AllowedIPs != old.AllowedIPs) TRY(checkNewAddresses(edit, entry, client));
  }
  if (Trim(client.SubID).empty()) client.SubID = old.SubID;
  if (Trim(client.SubID).empty()) client.SubID = RandomLowerText(16);
  client.CreatedAt = old.CreatedAt;
  SetDates(client, DatesOf(old));
  return {};
}

Result<void> checkForm(const ClientsEdit& edit, const Client& old, const Client& client) {
  const std::string& protocol = edit.Inbound.Protocol;
  TRY(ValidateClientRenewal(client));
  TRY(Wrap(ValidateClientKeepAliveAgainstExisting(protocol, {old}, old.Email, client), "client {}",
           Quoted(client.Email)));
  TRY(CheckChangedCredentials(protocol, client));
  TRY(ValidateAmneziaWGClientWrite(edit.Inbound, edit.Settings.Root(), {client}));
  return CheckReplacingClient(protocol, edit.Settings, client, old);
}

}  // namespace

Result<void> UpdateClient(ClientsEdit& edit, const std::string& email,
                          const std::function<Result<Client>(const Client& stored)>& next) {
  const json::object* stored = email.empty() ? nullptr : findEntry(edit.Settings, email);
  if (!stored) return FailAs(UnknownClient, "empty client ID\n");
  const Client old = TRY(FromJson<Client>(*stored));
  Client client = TRY(next(old));
  const ValueDates given = DatesOf(client);
  TRY(completeForm(edit, stored, old, client));
  TRY(checkForm(edit, old, client));

  json::object entry = *stored;
  TRY(WriteClientEntry(edit.Inbound.Protocol, edit.Settings.Root(), client, entry));
  if (EqualJson(entry, *stored)) return {};
  if (!client.CreatedAt) entry["created_at"] = client.CreatedAt = given.Latest();
  DateChanges(old, client, given);
  SetDates(entry, DatesOf(client));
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
