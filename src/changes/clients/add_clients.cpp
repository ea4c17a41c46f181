#include <unordered_set>

#include "base/random.h"
#include "base/text.h"
#include "changes/clients/fit.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/rules.h"
#include "model/emails.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/attachments.h"
#include "store/directory/commit.h"
#include "store/directory/rows.h"
#include "store/inbounds/ports.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

constexpr ErrorKind AddressTaken;

// An attempt is lost only to another request that has committed meanwhile; an address that was taken before
// fails with another error. Two busy tunnel inbounds make a request lose many times in a row.
constexpr int mostPlacements = 100;

// Another client with the same email must not be skipped as "already there". Only the subscription id
// distinguishes them, so clients without one are not checked.
Result<void> checkNamesakes(db::Handle& handle, std::vector<Client> clients) {
  std::erase_if(clients, [](const Client& client) { return client.SubID.empty(); });
  return store::CheckEmailsAreFree(handle, clients);
}

// The core accepts an email only once, so of duplicates in a request the first wins.
void dropThoseThere(const SettingsDocument& settings, std::vector<Client>& clients) {
  auto newcomers = FoldedEmails(clients, &Client::Email);
  for (const json::value& entry : settings.Entries())
    if (const std::string_view email = EmailOf(entry); !email.empty()) newcomers.erase(FoldedEmail(email));
  std::erase_if(clients, [&](const Client& client) { return !newcomers.erase(FoldedEmail(client.Email)); });
}

void stamp(std::vector<Client>& clients, UnixMs now) {
  for (Client& client : clients) {
    if (!client.CreatedAt) client.CreatedAt = now;
    client.UpdatedAt = now;
    if (Trim(client.SubID).empty()) client.SubID = RandomLowerText(16);
  }
}

Result<void> checkAddresses(store::Write& write, std::int64_t inboundId, const std::vector<Client>& clients) {
  const ClaimedAddresses others =
      TRY(store::OtherTunnelAllowedIPs(write, inboundId, FoldedEmails(clients, &Client::Email)));
  for (const Client& client : clients)
    if (const auto overlap = others.FindOverlap(client.AllowedIPs))
      return FailAs(AddressTaken, "allowedIPs entry {} overlaps {} used by a client on {}\n", overlap->Entry,
                    overlap->Claimed, overlap->Holder);
  return {};
}

Result<void> append(ClientsEdit& edit, const std::vector<Client>& clients) {
  for (const Client& client : clients) {
    json::object entry;
    TRY(WriteClientEntry(edit.Inbound.Protocol, edit.Settings.Root(), client, entry));
    edit.Settings.AppendClient(std::move(entry));
    edit.Clients.push_back({.After = client});
  }
  return {};
}

// The charge may have started, renewed or disabled the clients since they were read from the directory.
Result<void> takeStoredLimits(db::Handle& handle, const std::vector<Client>& clients,
                              SettingsDocument& settings) {
  std::vector<std::string> emails;
  for (const Client& client : clients) emails.push_back(client.Email);
  auto records = TRY(store::ClientRecordsByEmail(handle, emails));
  for (const Client& client : clients)
    if (const auto record = records.find(client.Email); record != records.end() &&
                                                        record->second.Enable == client.Enable &&
                                                        record->second.ExpiryTime == client.ExpiryTime)
      records.erase(record);
  if (records.empty()) return {};
  settings.ChangeClients([&](json::object& entry) {
    const auto record = records.find(std::string(EmailOf(entry)));
    if (record == records.end()) return false;
    entry["enable"] = record->second.Enable;
    entry["expiryTime"] = record->second.ExpiryTime;
    return true;
  });
  return {};
}

}  // namespace

// Returns the ports that clients may not forward.
Result<store::BuiltInPorts> InboundClients::builtInPorts() const {
  return store::GetBuiltInPorts(settings_, egressPort_());
}

Result<void> InboundClients::checkForwardedPorts(store::Write& write, const Inbound& inbound,
                                                 const store::BuiltInPorts& ports,
                                                 const std::vector<Client>& clients) {
  if (inbound.Protocol != "amneziawg") return {};
  const auto context = TRY(store::LoadPortConflictContext(write, inbound.NodeID, ports));
  for (const Client& client : clients)
    if (const std::string conflict =
            store::CheckForwardedPortsConflict(context, client.ForwardedPorts.value_or(""));
        !conflict.empty())
      return Fail("amneziawg: forwardedPorts collides with {}\n", conflict);
  return {};
}

Result<InboundClients::Emails> InboundClients::AddInboundClient(std::int64_t inboundId,
                                                                const std::vector<Client>& clients,
                                                                Limits limits) {
  // Retries, because a client of another inbound may take a tunnel address between its allocation and the
  // write.
  for (int attempt = 1;; ++attempt) {
    auto added = addClients(inboundId, clients, limits);
    if (added || !added.error().Is(AddressTaken) || attempt == mostPlacements) return added;
  }
}

Result<InboundClients::Emails> InboundClients::addClients(std::int64_t inboundId, std::vector<Client> clients,
                                                          Limits limits) {
  TRY(Change(inboundId, [&](ClientsEdit& edit) -> Result<void> {
    const std::string& protocol = edit.Inbound.Protocol;
    TRY(checkNamesakes(database_, clients));
    dropThoseThere(edit.Settings, clients);
    if (clients.empty()) return {};

    for (const Client& client : clients) TRY(ValidateClientRenewal(client));
    TRY(ValidateClientsKeepAlive(protocol, clients));
    FitToInbound(edit.Inbound, edit.Settings.Root(), clients);
    stamp(clients, clock_() / 1000 * 1000);
    if (IsTunnelProtocol(protocol))
      TRY(DefaultTunnelClients(
          protocol, edit.Settings,
          TRY(store::OtherTunnelAllowedIPs(database_, inboundId, FoldedEmails(clients, &Client::Email))),
          clients));
    TRY(ValidateAmneziaWGClientWrite(edit.Inbound, edit.Settings.Root(), clients));
    for (const Client& client : clients) TRY(CheckCredentials(protocol, client));
    TRY(CheckJoiningClients(protocol, edit.Settings, clients));

    store::CompactOrphans(database_, inboundId, edit.Settings);
    TRY(append(edit, clients));
    store::BuiltInPorts ports;
    if (protocol == "amneziawg") ports = TRY(builtInPorts());
    edit.Rows = [&, ports](store::Write& write) -> Result<void> {
      TRY(store::CheckEmailsAreFree(write, clients));
      if (IsTunnelProtocol(protocol)) TRY(checkAddresses(write, inboundId, clients));
      TRY(checkForwardedPorts(write, edit.Inbound, ports, clients));
      if (limits == Limits::AsInDirectory) TRY(takeStoredLimits(write, clients, edit.Settings));
      return store::AddClientStats(write, inboundId, clients);
    };
    return {};
  }));
  Emails emails;
  for (const Client& client : clients) emails.push_back(client.Email);
  return emails;
}

}  // namespace changes
