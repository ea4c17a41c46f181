/*
 * Puts new clients into one inbound's settings, as part of an edit whose rows are written later.
 * AddClients checks and completes the caller's vector in place, appends its clients to the edit,
 * and leaves in edit.Rows a function that does the remaining checks against the write itself.
 * Emails and tunnel addresses are thus looked at twice: first through edit.Handle, to refuse early
 * and to give free addresses, and again during the write, when others may have taken them.
 * Forwarded ports are checked in the second step.
 */
#include <unordered_set>

#include "base/random.h"
#include "base/text/text.h"
#include "changes/clients/fit.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/rules.h"
#include "model/emails.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/attachments.h"
#include "store/directory/commit.h"
#include "store/inbounds/ports.h"

namespace changes {
namespace {

// Another client with the same email must not be skipped as "already there". Only the subscription id
// distinguishes them, so clients without one are not checked.
Result<void> checkNamesakes(db::Handle& handle, std::vector<Client> clients) {
  // The vector is a copy, so the caller's clients without an id stay in his list.
  std::erase_if(clients, [](const Client& client) { return client.SubID.empty(); });
  return store::CheckEmailsAreFree(handle, clients);
}

// The core accepts an email only once, so of duplicates in a request the first wins.
void dropThoseThere(const SettingsDocument& settings, std::vector<Client>& clients) {
  auto newcomers = FoldedEmails(clients, &Client::Email);
  for (const json::value& entry : settings.Entries())
    if (const std::string_view email = EmailOf(entry); !email.empty()) newcomers.erase(FoldedEmail(email));
  // erase returns 1 for the first client with an email and 0 for later ones. Say the request is
  // ann, bob, ann and the settings have bob: the set shrinks to ann, the first ann takes her out
  // and stays, bob and the second ann go. The set must be captured by reference, as the algorithm
  // may copy the predicate.
  std::erase_if(clients, [&](const Client& client) { return !newcomers.erase(FoldedEmail(client.Email)); });
}

// Fills gaps and leaves given values alone. An id made of mere spaces counts as missing.
void stamp(std::vector<Client>& clients, UnixMs now) {
  for (Client& client : clients) {
    if (!client.CreatedAt) client.CreatedAt = now;
    if (!client.UpdatedAt) client.UpdatedAt = now;
    if (Trim(client.SubID).empty()) client.SubID = RandomLowerText(16);
  }
}

Result<ClaimedAddresses> usedInOtherTunnels(db::Handle& handle, const Inbound& inbound,
                                            const std::vector<Client>& clients) {
  // An inbound without a node is looked up under node 0.
  return store::OtherTunnelAllowedIPs(handle, {inbound.NodeID.value_or(0)}, inbound.Id,
                                      FoldedEmails(clients, &Client::Email));
}

Result<void> giveAddresses(const ClientsEdit& edit, std::span<const Client> placed,
                           const std::unordered_set<std::string>& returning, std::vector<Client>& clients) {
  const auto newcomers = FoldedEmails(clients, &Client::Email);
  ClaimedAddresses others = TRY(usedInOtherTunnels(edit.Handle, edit.Inbound, clients));
  // Someone who is himself among the newcomers is passed over, so his own addresses on another
  // inbound don't count as taken by somebody else.
  for (const Client& client : placed)
    if (!newcomers.contains(FoldedEmail(client.Email))) others.Claim(client.AllowedIPs, "another inbound");
  return DefaultTunnelClients(edit.Inbound.Protocol, edit.Settings, std::move(others), clients, returning);
}

// An address that was taken before the edit has been refused by then.
Result<void> checkAddresses(store::Write& write, const Inbound& inbound, const std::vector<Client>& clients) {
  const ClaimedAddresses others = TRY(usedInOtherTunnels(write, inbound, clients));
  for (const Client& client : clients)
    if (const auto overlap = others.FindOverlap(client.AllowedIPs))
      return FailAs(Overtaken, "allowedIPs entry {} overlaps {} used by a client on {}\n", overlap->Entry,
                    overlap->Claimed, overlap->Holder);
  return {};
}

// A client goes to two places, as JSON into the settings and as a value into edit.Clients, and the
// two must stay in step.
Result<void> append(ClientsEdit& edit, const std::vector<Client>& clients) {
  for (const Client& client : clients) {
    json::object entry;
    TRY(WriteClientEntry(edit.Inbound.Protocol, edit.Settings.Root(), client, entry));
    edit.Settings.AppendClient(std::move(entry));
    edit.Clients.push_back({.After = client});
  }
  return {};
}

}  // namespace

Result<void> CheckForwardedPorts(store::Write& write, const ClientsEdit& edit,
                                 std::span<const Client> clients) {
  if (edit.Inbound.Protocol != "amneziawg") return {};
  const auto inUse = TRY(store::GetPortsInUse(write, edit.Inbound.NodeID, edit.Ports));
  // A client without forwarded ports is looked up with an empty text, and an empty answer means
  // that nothing collides. The first collision ends the check.
  for (const Client& client : clients)
    if (const std::string conflict = store::FindForwardConflict(inUse, client.ForwardedPorts.value_or(""));
        !conflict.empty())
      return FailAt({"forwardedPorts", "taken", conflict}, "amneziawg: forwardedPorts collides with {}\n",
                    conflict);
  return {};
}

// On return `clients` holds just those who were added, with their defaults filled in. If all were
// there already, it is empty and edit.Rows stays as it was.
Result<void> AddClients(ClientsEdit& edit, std::vector<Client>& clients, std::span<const Client> placed,
                        const std::unordered_set<std::string>& returning) {
  const std::string& protocol = edit.Inbound.Protocol;
  TRY(checkNamesakes(edit.Handle, clients));
  dropThoseThere(edit.Settings, clients);
  if (clients.empty()) return {};

  // Nothing is appended until all clients have passed, so one bad client keeps the whole list out.
  for (const Client& client : clients) TRY(ValidateClientRenewal(client));
  TRY(ValidateClientsKeepAlive(protocol, clients));
  FitToInbound(edit.Inbound, edit.Settings.Root(), clients);
  stamp(clients, edit.Now);
  // Comes after the defaults and before the checks below, so that these see the addresses that
  // will be written.
  if (IsTunnelProtocol(protocol)) TRY(giveAddresses(edit, placed, returning, clients));
  TRY(ValidateAmneziaWGClientWrite(edit.Inbound, edit.Settings.Root(), clients));
  for (const Client& client : clients) TRY(CheckCredentials(protocol, client));
  TRY(CheckJoiningClients(protocol, edit.Settings, clients));

  store::CompactOrphans(edit.Handle, edit.Inbound.Id, edit.Settings);
  TRY(append(edit, clients));
  // The function runs after this one has returned. It therefore owns a copy of the clients but
  // refers to `edit`, which must stay alive and in place until the write.
  edit.Rows = [&edit, added = clients](store::Write& write) -> Result<void> {
    TRY(store::CheckEmailsAreFree(write, added));
    if (IsTunnelProtocol(edit.Inbound.Protocol)) TRY(checkAddresses(write, edit.Inbound, added));
    return CheckForwardedPorts(write, edit, added);
  };
  return {};
}

}  // namespace changes
