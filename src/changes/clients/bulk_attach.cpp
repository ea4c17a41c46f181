#include <map>

#include "base/logging/logger.h"
#include "changes/clients/bulk.h"
#include "changes/clients/targets.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;

class Errors {
 public:
  Errors(const char* operation, Emails& texts) : operation_(operation), texts_(texts) {}

  void Add(std::string text) {
    logger::Warning("[{}] {}", operation_, text);
    texts_.push_back(std::move(text));
  }

 private:
  const char* operation_;
  Emails& texts_;
};

// Returns each client once, in the order of the request.
Result<std::vector<Joiner>> findJoiners(db::Handle& handle, const Emails& emails,
                                        const InboundIds& inboundIds, Errors& errors) {
  auto records = TRY(store::ClientRecordsByEmail(handle, emails));
  std::vector<Joiner> joiners;
  std::unordered_set<std::string> seen;
  for (const std::string& email : emails) {
    if (email.empty() || !seen.insert(FoldedEmail(email)).second) continue;
    const auto record = records.find(email);
    if (record == records.end()) errors.Add(email + ": record not found");
    else joiners.push_back({.Wish = {.Client = ToClient(record->second), .InboundIds = inboundIds}});
  }
  return joiners;
}

// Takes the inbounds that have refused these clients off their wishes.
void giveIn(std::vector<Joiner>& refused, Errors& errors) {
  std::map<std::pair<std::int64_t, std::string>, Emails> refusals;  // by inbound and reason
  for (Joiner& joiner : refused) {
    refusals[{joiner.RefusedBy, joiner.Refusal->Text}].push_back(joiner.Wish.Client.Email);
    if (!joiner.RefusedBy) joiner.Wish.InboundIds.clear();
    std::erase(joiner.Wish.InboundIds, joiner.RefusedBy);
    joiner.RefusedBy = 0;
    joiner.Refusal.reset();
  }
  for (const auto& [refusal, emails] : refusals) {
    const std::string who = emails.size() == 1 ? emails[0] + " -> " : "";
    errors.Add(fmt::format("{}inbound {}: {}", who, refusal.first, refusal.second));
  }
}

// Moves those who have joined, or were there already, behind `joined`. Those who were refused stay.
void settle(std::vector<Joiner>& joiners, std::vector<Joiner>& joined) {
  const auto refused =
      std::ranges::stable_partition(joiners, [](const Joiner& joiner) { return !joiner.Refusal; });
  joined.insert(joined.end(), std::move_iterator(joiners.begin()), std::move_iterator(refused.begin()));
  joiners.erase(joiners.begin(), refused.begin());
}

}  // namespace

Result<BulkAttachResult> BulkClients::BulkAttach(const Emails& emails, const InboundIds& inboundIds) {
  BulkAttachResult result;
  if (emails.empty() || inboundIds.empty()) return result;
  const auto turn = locks_.LockClients(emails);
  Errors errors("BulkAttach", result.Errors);
  InboundIds wanted = EachOnce(inboundIds);
  const InboundIds existing = TRY(Targets::Find(database_, wanted)).Existing(wanted);
  auto joiners = TRY(findJoiners(database_, emails, existing, errors));
  for (const std::int64_t id : Without(wanted, existing))
    errors.Add(fmt::format("inbound {}: record not found", id));
  std::vector<Joiner> settled;
  while (!joiners.empty()) {
    const auto joined = JoinInbounds(turn, inbounds_, joiners, Sender::Panel);
    if (settled.empty()) TRY(joined);
    if (!joined) {  // the answer must still tell who has joined before
      errors.Add(joined.error().Text);
      break;
    }
    settle(joiners, settled);
    giveIn(joiners, errors);
  }
  for (const std::int64_t id : existing)
    for (const Joiner& joiner : settled) {
      if (!IsAmong(id, joiner.Wish.InboundIds)) continue;
      auto& there = IsAmong(id, joiner.Joined) ? result.Attached : result.Skipped;
      there.push_back(joiner.Wish.Client.Email);
    }
  hooks_.NotifyPages(Stale::Clients);
  return result;
}

Result<BulkDetachResult> BulkClients::BulkDetach(const Emails& emails, const InboundIds& inboundIds) {
  BulkDetachResult result;
  if (emails.empty() || inboundIds.empty()) return result;
  const auto turn = locks_.LockClients(emails);
  Selection selection(emails);
  std::unordered_set<std::string> leaving;
  TRY(selection.Change(turn, inbounds_,
                       {.Plan = [&] { leaving.clear(); },
                        .Where =
                            [&](const ClientRecord& client, const InboundIds& attached) {
                              const InboundIds ids = Among(attached, inboundIds);
                              if (!ids.empty()) leaving.insert(client.Email);
                              return ids;
                            },
                        .Edit = [](ClientsEdit& edit, const auto& people) -> Result<Selection::People> {
                          TRY(RemoveClients(edit, {people.begin(), people.end()}));
                          return people;
                        },
                        .Finish = [](auto&) { return Result<void>(); }}));
  for (const ClientRecord& client : selection.Remaining())
    (leaving.contains(client.Email) ? result.Detached : result.Skipped).push_back(client.Email);
  Errors errors("BulkDetach", result.Errors);
  for (const SkippedClient& client : selection.Skipped()) errors.Add(client.Email + ": " + client.Reason);
  hooks_.NotifyPages(Stale::Clients);
  return result;
}

}  // namespace changes
