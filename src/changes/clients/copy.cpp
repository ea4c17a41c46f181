#include "changes/clients/copy.h"

#include "base/random.h"
#include "base/text.h"
#include "model/emails.h"
#include "model/protocols.h"
#include "model/protocols/credentials.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/entries.h"
#include "store/directory/names.h"

namespace changes {
namespace {

std::string nextAvailableCopiedEmail(const std::string& email, std::int64_t inboundId,
                                     std::unordered_set<std::string>& taken) {
  const std::string first = fmt::format("{}_{}", email, inboundId);
  std::string free = first;
  for (int i = 1; !taken.insert(FoldedEmail(free)).second; ++i) free = fmt::format("{}_{}", first, i);
  return free;
}

Client buildTargetClientFromSource(const std::string& protocol, const std::string& domain,
                                   const std::string& flow, Client client) {
  client.ID = client.Password = client.Auth = client.Secret = "";
  client.Flow = flow == "xtls-rprx-vision" || flow == "xtls-rprx-vision-udp443" ? flow : "";
  client.CreatedAt = 0;
  if (IsTunnelProtocol(protocol)) {  // two peers can't share an address or a port
    client.PrivateKey = client.PublicKey = client.PreSharedKey = "";
    client.AllowedIPs.clear();
    client.ForwardedPorts.reset();
  }
  FillCredentials(protocol, domain, client);
  if (const ProtocolInfo* info = FindProtocol(protocol); !info || !info->HasClients()) client.ID = NewUuid();
  return client;
}

// Gives the original a subscription id if it has none, so that the copy can share it.
Result<void> shareSubId(InboundClients& inbounds, std::int64_t inboundId, Client& client) {
  if (!client.SubID.empty()) return {};
  client.SubID = NewUuid();
  return inbounds.UpdateInboundClient(inboundId, client.Email, [&](Client stored) {
    stored.SubID = client.SubID;
    return stored;
  });
}

}  // namespace

Result<CopyClientsResult> CopyInboundClients(db::Database& database, InboundClients& inbounds,
                                             ClientLocks& locks, const CopyRequest& request) {
  if (request.From == request.To) return Fail("source and target inbounds must be different\n");
  const auto turn = locks.LockAllClients();  // the emails of the copies depend on all that are taken
  const Inbound target = TRY(store::GetInbound(database, request.To));
  const Inbound source = TRY(store::GetInbound(database, request.From));
  const auto wanted = FoldedEmails(request.Emails);
  auto taken = FoldedEmails(TRY(store::AllClientEmails(database)));

  const std::string domain = FakeTlsDomain(TRY(ParseJson(target.Settings.Text)));
  CopyClientsResult result;
  std::vector<Client> copies;
  for (Client client : TRY(ParseInboundSettingsClients(source.Settings.Text))) {
    const std::string email = Trim(client.Email);
    if (email.empty() || (!wanted.empty() && !wanted.contains(FoldedEmail(email)))) continue;
    if (const auto shared = shareSubId(inbounds, request.From, client); !shared) {
      result.Errors.push_back(
          fmt::format("{}: failed to write source subId: {}", email, shared.error().Text));
      continue;
    }
    client.Email = nextAvailableCopiedEmail(email, request.To, taken);
    copies.push_back(buildTargetClientFromSource(target.Protocol, domain, request.Flow, std::move(client)));
  }
  result.Added = TRY(inbounds.AddInboundClient(request.To, copies));
  return result;
}

}  // namespace changes
