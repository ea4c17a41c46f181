/*
 * Builds copies of a source inbound's clients and adds them to a target inbound.
 * CopyInboundClients holds the lock on all clients throughout, picks the wanted ones, and gives
 * each copy a free email and credentials for the target's protocol. Originals without a
 * subscription id get one through giveSubIds, in a change of its own. A second change then adds
 * the copies and their stats to the target, so if that one fails, the originals have their new ids
 * already.
 */
#include "changes/clients/copy.h"

#include "base/random.h"
#include "base/text/text.h"
#include "model/emails.h"
#include "model/protocols.h"
#include "model/protocols/credentials.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/names.h"
#include "store/inbounds/rows.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

std::string nextAvailableCopiedEmail(const std::string& email, std::int64_t inboundId,
                                     std::unordered_set<std::string>& taken) {
  // For "user" and inbound 7 this tries user_7, then user_7_1, user_7_2 and so on. Inserting also
  // reserves the name, so later copies of the same run avoid it. Names are compared in folded
  // form, but the result keeps its spelling.
  const std::string first = fmt::format("{}_{}", email, inboundId);
  std::string free = first;
  for (int i = 1; !taken.insert(FoldedEmail(free)).second; ++i) free = fmt::format("{}_{}", first, i);
  return free;
}

Client buildTargetClientFromSource(const std::string& protocol, const std::string& domain,
                                   const std::string& flow, Client client) {
  // Must come before FillCredentials, so that nothing of the original's access is left in the
  // copy.
  client.ID = client.Password = client.Auth = client.Secret = "";
  client.Flow = flow == "xtls-rprx-vision" || flow == "xtls-rprx-vision-udp443" ? flow : "";
  client.CreatedAt = 0;
  if (IsTunnelProtocol(protocol)) {  // two peers can't share an address or a port
    client.PrivateKey = client.PublicKey = client.PreSharedKey = "";
    client.AllowedIPs.clear();
    client.ForwardedPorts.reset();
  }
  FillCredentials(protocol, domain, client);
  // For an unknown protocol, or one without clients, the copy still gets an id.
  if (const ProtocolInfo* info = FindProtocol(protocol); !info || !info->HasClients()) client.ID = NewUuid();
  return client;
}

// Gives the clients new subscription ids, which their copies are to share.
Result<void> giveSubIds(InboundClients& inbounds,
                        const std::unordered_map<std::string, std::string>& subIds) {
  if (subIds.empty()) return {};
  std::vector<std::string> emails;
  for (const auto& [email, subId] : subIds) emails.push_back(email);
  const auto plan = [&](db::Handle&, const store::StoredClients& stored) -> Result<InboundIds> {
    InboundIds ids;
    for (const auto& [clientId, attached] : stored.Inbounds)
      ids.insert(ids.end(), attached.begin(), attached.end());
    // Takes in all inbounds of these clients, not just the source, as the id must be the same in
    // their entries everywhere. Two clients on one inbound would otherwise list it twice.
    return EachOnce(ids);
  };
  const auto edit = [&](ClientsEdit& inbound) -> Result<void> {
    ChangeEntries(inbound, {emails.begin(), emails.end()},
                  [&](const std::string& email, json::object& entry) {
                    entry["subId"] = subIds.at(email);
                    entry["updated_at"] = inbound.Now;
                    return true;
                  });
    return {};
  };
  return NoneRefused(TRY(inbounds.Change({.Emails = emails, .Plan = plan, .Edit = edit})));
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
  std::vector<Client> copies;
  std::unordered_map<std::string, std::string> subIds;
  for (Client& client : TRY(ParseInboundSettingsClients(source.Settings.Text))) {
    const std::string email = Trim(client.Email);
    // Requested emails that the source lacks aren't reported; the caller can tell only from what
    // is in Added.
    if (email.empty() || (!wanted.empty() && !wanted.contains(FoldedEmail(email)))) continue;
    // Keyed by the original's email, so this must come before the next line replaces it. Original
    // and copy get the same id.
    if (client.SubID.empty()) subIds[client.Email] = client.SubID = NewUuid();
    client.Email = nextAvailableCopiedEmail(email, request.To, taken);
    copies.push_back(buildTargetClientFromSource(target.Protocol, domain, request.Flow, std::move(client)));
  }
  TRY(giveSubIds(inbounds, subIds));

  CopyClientsResult result;
  const auto add = [&](ClientsEdit& inbound) -> Result<void> {
    // The edit may run more than once, so each run starts from the untouched copies and an empty
    // result.
    std::vector<Client> added = copies;
    TRY(AddClients(inbound, added));
    result.Added.clear();
    for (const Client& client : added) result.Added.push_back(client.Email);
    return {};
  };
  const auto plan = [&](auto&, auto&) -> Result<InboundIds> { return InboundIds{request.To}; };
  const auto begin = [&](store::Write& write) { return store::AddClientStats(write, request.To, copies); };
  TRY(NoneRefused(TRY(inbounds.Change({.Plan = plan, .Edit = add, .Begin = begin}))));
  return result;
}

}  // namespace changes
