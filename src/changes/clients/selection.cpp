// Change runs in rounds: whenever inbounds refuse, the next round is without their clients, and so without
// those inbounds. `leftOut_` only grows, and everything else belongs to the latest plan. Edits run in
// parallel, and each writes only to the place of its inbound in `found_`.
#include "changes/clients/selection.h"

#include "db/record.h"
#include "model/clients/dates.h"
#include "model/meanings.h"
#include "store/panel/made_changes.h"

namespace changes {

Result<void> Selection::Change(const ClientLocks::Turn& turn, InboundClients& inbounds,
                               const Operation& operation) {
  const ClientsOperation onInbounds{
      .Emails = emails_,
      .Plan = [&](auto&, const auto& stored) -> Result<InboundIds> { return plan(stored, operation); },
      .Edit = [&](ClientsEdit& edit) -> Result<void> {
        const std::int64_t id = edit.Inbound.Id;
        found_.at(id) = TRY(operation.Edit(edit, wanted_.at(id)));
        return {};
      },
      .Finish = [&](store::Write& write) -> Result<void> {
        noteMissing();
        TRY(operation.Finish(write));
        if (Affected().empty()) return FailAs(store::NothingMade, "nobody has changed");
        return {};
      },
  };
  while (true) {
    const auto refusals = inbounds.Change(turn, onInbounds);
    if (!refusals && refusals.error().Is(store::NothingMade)) return {};
    TRY(refusals);
    if (refusals->empty()) return {};
    for (const auto& [id, error] : *refusals) {
      const Error refusal = FailAt({"inboundIds", "refused", std::to_string(id)}, error).value();
      for (const std::string& email : wanted_.at(id)) leftOut_.try_emplace(email, refusal);
    }
  }
}

InboundIds Selection::plan(const store::StoredClients& stored, const Operation& operation) {
  clients_.clear();
  reports_.clear();
  wanted_.clear();
  found_.clear();
  for (const std::string& email : emails_)
    if (const ClientRecord* client = stored.Find(email)) clients_.push_back(*client);
    else leftOut_.try_emplace(email, FailAt({"email", "unknown"}, "client not found").value());
  if (operation.Plan) operation.Plan();
  InboundIds ids;
  for (const ClientRecord& client : clients_) {
    if (IsLeftOut(client.Email)) continue;
    InboundIds where = stored.InboundsOf(client);
    if (operation.Where) where = operation.Where(client, where);
    for (const std::int64_t id : where) wanted_[id].insert(client.Email);
  }
  for (const auto& [id, people] : wanted_) {
    ids.push_back(id);
    found_[id];
  }
  return ids;
}

void Selection::noteMissing() {
  for (const auto& [id, people] : found_)
    for (const std::string& email : wanted_.at(id))
      if (people && !people->contains(email))
        leftOut_.try_emplace(
            email,
            FailAt({"inboundIds", "refused", std::to_string(id)}, "Client Not Found In Inbound").value());
}

std::vector<ClientRecord> Selection::Remaining() const {
  std::vector<ClientRecord> remaining = clients_;
  std::erase_if(remaining, [&](const ClientRecord& client) { return IsLeftOut(client.Email); });
  return remaining;
}

std::vector<ClientRecord> Selection::Affected() const {
  People changed;
  for (const auto& [id, people] : found_)
    if (people) changed.insert(people->begin(), people->end());
  std::vector<ClientRecord> affected = clients_;
  std::erase_if(affected, [&](const ClientRecord& client) {
    return IsLeftOut(client.Email) && !changed.contains(client.Email);
  });
  return affected;
}

UnixMs Selection::DateWithoutEntry(const ClientRecord& client, UnixMs now) const {
  const auto isOn = [&](const auto& inbound) { return inbound.second.contains(client.Email); };
  return std::ranges::any_of(wanted_, isOn) ? 0 : DateDecision(client.UpdatedAt, now);
}

std::vector<SkippedClient> Selection::Skipped(const People& changed) const {
  std::multimap<std::string, Error> reasons(leftOut_.begin(), leftOut_.end());
  for (const auto& [email, reason] : reports_)
    if (!IsLeftOut(email) || changed.contains(email)) reasons.emplace(email, reason);
  std::unordered_map<std::string, std::int64_t> ids;
  for (const ClientRecord& client : clients_) ids[client.Email] = client.Id;
  std::vector<SkippedClient> skipped;
  for (const auto& [email, reason] : reasons) {
    SkippedClient& one = skipped.emplace_back(SkippedFor(reason, email));
    one.Changed = changed.contains(email);
    one.ClientId = ids[email];
  }
  return skipped;
}

std::vector<SkippedClient> Selection::Skipped() const {
  People changed;
  for (const ClientRecord& client : Affected()) changed.insert(client.Email);
  return Skipped(changed);
}

SkippedClient SkippedFor(Error reason, std::string email) {
  const char* rule = reason.Is(db::NotFound) ? "unknown" : "refused";
  const Error blamed = FailAt({"inboundIds", rule}, std::move(reason)).value();
  return {std::move(email), blamed.Text, *blamed.Fault};
}

std::span<const Field> SkippedClient::Fields() {
  static constexpr Field fields[] = {Key<&SkippedClient::Email>("email"),
                                     Key<&SkippedClient::Reason>("reason"),
                                     Nested<&SkippedClient::Fault>("fault"),
                                     Key<&SkippedClient::Changed>("changed")
                                         .Means("he got the rest of what was asked for: don't repeat that")
                                         .OmitEmpty(),
                                     Key<&SkippedClient::ClientId>("id").Means(ClientIdMeaning).OmitEmpty()};
  return fields;
}

}  // namespace changes
