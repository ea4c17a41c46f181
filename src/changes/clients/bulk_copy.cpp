#include "base/maps.h"
#include "base/random.h"
#include "changes/clients/bulk.h"
#include "model/clients/emails_of.h"
#include "model/clients/shared.h"
#include "model/emails.h"
#include "model/protocols.h"
#include "model/protocols/credentials.h"
#include "model/stream/rules.h"
#include "store/clients/devices.h"
#include "store/directory/attachments.h"
#include "store/directory/names.h"
#include "store/inbounds/rows.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

struct Copies {
  std::vector<Client> Clients;
  std::vector<std::string> Concerned;  // the emails of originals and copies
  std::vector<store::DeviceLimit> DeviceLimits;
  std::unordered_map<std::string, std::string> NewSubIds;  // for originals who had none, by email
};

std::string nextAvailableCopiedEmail(const std::string& email, std::int64_t inboundId,
                                     std::unordered_set<std::string>& taken) {
  const std::string first = fmt::format("{}_{}", email, inboundId);
  std::string free = first;
  for (int i = 1; !taken.insert(FoldedEmail(free)).second; ++i) free = fmt::format("{}_{}", first, i);
  return free;
}

Client buildTargetClientFromSource(const Inbound& target, const std::string& domain, const std::string& flow,
                                   const ClientRecord& source) {
  Client copy = ToClient(source);
  for (const SharedCredential& credential : SharedCredentials) (copy.*credential.Value).clear();
  FillCredentials(target.Protocol, domain, copy);
  if (!ProtocolOf(target.Protocol).HasClients()) copy.ID = NewUuid();
  // Two peers can't share what they have in a tunnel, and a later inbound of the copy may be one.
  copy.PrivateKey = copy.PublicKey = copy.PreSharedKey = "";
  copy.AllowedIPs.clear();
  copy.ForwardedPorts.reset();
  copy.Flow = CoreFlow(flow) == "xtls-rprx-vision" ? flow : "";
  copy.CreatedAt = 0;
  SetDates(copy, ValueDates());
  return copy;
}

Result<Copies> makeCopies(db::Handle& handle, const CopyRequest& request) {
  const Inbound target = TRY(store::GetInbound(handle, request.To));
  const std::string domain = FakeTlsDomain(TRY(ParseJson(target.Settings.Text)));
  const auto emails = TRY(store::EmailsByInbound(handle, request.From));
  const auto stored = TRY(store::StoredClients::Read(handle, emails));
  const auto wanted = FoldedEmails(request.Emails);
  auto taken = FoldedEmails(TRY(store::AllClientEmails(handle)));
  Copies copies;
  for (const std::string& email : emails) {
    const ClientRecord* source = stored.Find(email);
    if (!source || (!wanted.empty() && !wanted.contains(FoldedEmail(email)))) continue;
    Client copy = buildTargetClientFromSource(target, domain, request.Flow, *source);
    copy.Email = nextAvailableCopiedEmail(email, request.To, taken);
    if (copy.SubID.empty()) copies.NewSubIds[email] = copy.SubID = NewUuid();
    copies.Concerned.insert(copies.Concerned.end(), {email, copy.Email});
    copies.DeviceLimits.push_back({copy.Email, source->LimitHwid});
    copies.Clients.push_back(std::move(copy));
  }
  return copies;
}

Result<CopyClientsResult> addCopies(const ClientLocks::Turn& turn, InboundClients& inbounds,
                                    std::int64_t inboundId, const Copies& copies) {
  const std::vector<std::string> withoutSubId = KeysOf(copies.NewSubIds);
  const auto plan = [&](db::Handle&, const store::StoredClients& stored) -> Result<InboundIds> {
    InboundIds ids{inboundId};
    for (const auto& [clientId, attached] : stored.Inbounds)
      ids.insert(ids.end(), attached.begin(), attached.end());
    return EachOnce(ids);
  };
  const auto edit = [&](ClientsEdit& inbound) -> Result<void> {
    ChangeEntries(inbound, {withoutSubId.begin(), withoutSubId.end()},
                  [&](const std::string& email, json::object& entry) {
                    entry["subId"] = copies.NewSubIds.at(email);
                    DateDecision(entry, {"subId"}, inbound.Now);
                    return true;
                  });
    std::vector<Client> joining = copies.Clients;
    return inbound.Inbound.Id == inboundId ? AddClients(inbound, joining) : Result<void>();
  };
  const auto begin = [&](store::Write& write) {
    return store::AddClientStats(write, inboundId, copies.Clients);
  };
  const auto finish = [&](store::Write& write) { return store::SetDeviceLimits(write, copies.DeviceLimits); };
  TRY(NoneRefused(TRY(inbounds.Change(
      turn, {.Emails = withoutSubId, .Plan = plan, .Edit = edit, .Begin = begin, .Finish = finish}))));
  return CopyClientsResult{.Added = EmailsOf(copies.Clients)};
}

}  // namespace

// The copies' emails are known only once they are made, and are free for certain only once they are locked.
Result<CopyClientsResult> BulkClients::CopyInboundClients(const CopyRequest& request) {
  if (request.From == request.To) return Fail("source and target inbounds must be different\n");
  return ChangingClients(hooks_, [&]() -> Result<CopyClientsResult> {
    for (Emails locked;;) {
      const auto turn = locks_.LockClients(locked);
      const Copies copies = TRY(makeCopies(database_, request));
      if (copies.Concerned == locked) return addCopies(turn, inbounds_, request.To, copies);
      locked = copies.Concerned;
    }
  });
}

}  // namespace changes
