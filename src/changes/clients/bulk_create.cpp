#include <unordered_set>

#include "changes/clients/admission.h"
#include "changes/clients/bulk.h"
#include "changes/clients/targets.h"
#include "model/emails.h"

namespace changes {
namespace {

// Within one request, the first client to use an email or a subscription id gets it.
class FirstComers {
 public:
  Result<void> Admit(const Client& client) {
    if (people_.contains(FoldedEmail(client.Email))) return EmailInUse(client);
    if (!subIds_.insert(client.SubID).second) return SubIdInUse(client);
    people_.insert(FoldedEmail(client.Email));
    return {};
  }

 private:
  std::unordered_set<std::string> people_;
  std::unordered_set<std::string> subIds_;
};

// Runs the validation that needs no database.
void accept(std::vector<Joiner>& joiners, UnixMs now) {
  FirstComers firstComers;
  const auto check = [&](ClientCreatePayload& wish) -> Result<void> {
    TRY(PrepareListedNewcomer(wish.Client, now));
    if (wish.InboundIds.empty())
      return FailAt({"inboundIds", "required"}, "at least one inbound is required");
    wish.InboundIds = EachOnce(wish.InboundIds);
    return firstComers.Admit(wish.Client);
  };
  for (Joiner& joiner : joiners)
    if (joiner.Refusal) continue;
    else if (const auto checked = check(joiner.Wish); !checked) joiner.Refusal = checked.error();
}

}  // namespace

Result<BulkCreateResult> BulkClients::BulkCreate(std::vector<ClientToAdd> clients) {
  std::vector<Joiner> joiners;
  Emails emails;
  InboundIds mentioned;
  for (ClientToAdd& client : clients) {
    emails.push_back(client.Client.Email);
    mentioned.insert(mentioned.end(), client.InboundIds.begin(), client.InboundIds.end());
    joiners.push_back({.Wish = std::move(client), .Named = std::move(client.Named)});
  }
  const auto turn = locks_.LockClients(emails);
  Targets targets = TRY(Targets::Find(database_, mentioned));
  for (Joiner& joiner : joiners) {
    const Client& client = joiner.Wish.Client;
    for (const auto& checked :
         {CheckNewcomersLimits(database_, client), targets.CheckGiven(joiner.Wish.InboundIds, client)})
      if (!checked) joiner.Refusal = checked.error();
  }
  return join(turn, joiners);
}

Result<BulkCreateResult> BulkClients::BulkCreate(std::vector<ClientCreatePayload> payloads) {
  std::vector<ClientToAdd> clients;
  for (ClientCreatePayload& payload : payloads) clients.push_back({std::move(payload)});
  return BulkCreate(std::move(clients));
}

Result<BulkCreateResult> BulkClients::BulkCreate(const ClientLocks::Turn& turn,
                                                 std::vector<ClientCreatePayload> payloads,
                                                 std::vector<std::size_t>& created) {
  std::vector<Joiner> joiners;
  for (ClientCreatePayload& payload : payloads) joiners.push_back({.Wish = std::move(payload)});
  BulkCreateResult result = TRY(join(turn, joiners));
  result.Clients.clear();  // `created` tells it
  for (std::size_t i = 0; i < joiners.size(); ++i)
    if (joiners[i].Outcome == Joiner::Outcome::Created) created.push_back(i);
  return result;
}

Result<BulkCreateResult> BulkClients::join(const ClientLocks::Turn& turn, std::vector<Joiner>& joiners) {
  accept(joiners, clock_());
  TRY(JoinInbounds(turn, inbounds_, joiners, Sender::Panel));
  BulkCreateResult result;
  for (const Joiner& joiner : joiners) {
    if (joiner.Refusal) result.Skipped.push_back(Refused(joiner.Wish.Client, *joiner.Refusal));
    else ++result.Created;
    result.Clients.push_back(ReportOf(joiner));
  }
  if (std::ranges::any_of(joiners, &Joiner::MayGoOn)) hooks_.EnforceLimits();
  hooks_.NotifyPages(Stale::Clients);
  return result;
}

}  // namespace changes
