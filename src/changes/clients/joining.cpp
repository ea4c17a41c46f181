// Each joiner is planned alone, and refused alone if his own values are at fault. What an inbound refuses is
// known only from its edit: then all who concern that inbound are refused, and the others begin again.
#include "changes/clients/joining.h"

#include <set>

#include "base/threads/guarded.h"
#include "changes/clients/admission.h"
#include "changes/clients/targets.h"
#include "model/clients/dates.h"
#include "model/clients/shared.h"
#include "model/emails.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/clients/devices.h"
#include "store/clients/told_clients.h"
#include "store/clients/transfer.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

// A joiner who is not refused, as planned.
struct Planned {
  changes::Joiner& Joiner;
  std::optional<ClientRecord> Known = {};
  Client Next = {};  // with the own values for the inbounds that he joins
  std::vector<std::string> Changed = {};  // the keys of the shared values that a known client gets
  InboundIds Others = {};  // where he is already

  bool Concerns(std::int64_t id) const {
    return IsAmong(id, Joiner.Joined) || (!Changed.empty() && IsAmong(id, Others));
  }
};

class Joining {
 public:
  Joining(const ClientLocks::Turn& turn, InboundClients& inbounds, std::vector<Joiner>& joiners,
          Sender sender)
      : turn_(turn), inbounds_(inbounds), joiners_(joiners), sender_(sender) {}

  Result<void> Run();

 private:
  Result<InboundIds> planAll(db::Handle& handle, const store::StoredClients& stored);
  Result<void> plan(const store::ClientNames& names, const store::StoredClients& stored, Targets& targets,
                    Planned& one) const;
  Result<void> planKnown(Targets& targets, Planned& one) const;

  Result<void> edit(ClientsEdit& edit);
  void changeThoseThere(ClientsEdit& edit) const;
  Result<void> begin(store::Write& write) const;
  Result<void> finish(store::Write& write) const;
  void refuse(const InboundClients::Refusals& refusals);

  const ClientLocks::Turn& turn_;
  InboundClients& inbounds_;
  std::vector<Joiner>& joiners_;
  const Sender sender_;
  std::vector<Planned> planned_;
  store::PortClaims ports_;  // of those planned

  std::map<std::int64_t, std::vector<Client>> onTunnels_;  // those who have joined a tunnel, by inbound

  // Whose email another client has on one of the inbounds. Edits run in parallel, except for tunnels.
  Guarded<std::unordered_set<std::string>> namesakes_;
};

Result<void> Joining::Run() {
  while (true) {
    std::vector<std::string> emails;
    for (const Joiner& joiner : joiners_)
      if (!joiner.Refusal) emails.push_back(joiner.Wish.Client.Email);
    const ClientsOperation operation{
        .Emails = emails,
        .Plan = [&](db::Handle& handle, const auto& stored) { return planAll(handle, stored); },
        .Edit = [&](ClientsEdit& inbound) { return edit(inbound); },
        .Begin = [&](store::Write& write) { return begin(write); },
        .Finish = [&](store::Write& write) { return finish(write); },
    };
    const auto refusals = TRY(inbounds_.Change(turn_, operation));
    if (refusals.empty()) return {};
    refuse(refusals);
  }
}

Result<InboundIds> Joining::planAll(db::Handle& handle, const store::StoredClients& stored) {
  planned_.clear();
  onTunnels_.clear();
  std::vector<std::string> emails, subIds;
  std::set<std::int64_t> mentioned;
  for (const Joiner& joiner : joiners_) {
    if (joiner.Refusal) continue;
    emails.push_back(joiner.Wish.Client.Email);
    subIds.push_back(joiner.Wish.Client.SubID);
    mentioned.insert(joiner.Wish.InboundIds.begin(), joiner.Wish.InboundIds.end());
  }
  for (const auto& [clientId, ids] : stored.Inbounds) mentioned.insert(ids.begin(), ids.end());
  const auto names = TRY(store::ClientNames::Find(handle, emails, subIds));
  Targets targets = TRY(Targets::Find(handle, {mentioned.begin(), mentioned.end()}));

  for (Joiner& joiner : joiners_) {
    if (joiner.Refusal) continue;
    Planned one{.Joiner = joiner};
    const auto planned = plan(names, stored, targets, one);
    if (planned) planned_.push_back(std::move(one));
    else joiner.Refusal = planned.error();
  }
  ports_ = targets.Ports();
  InboundIds concerned;
  for (const std::int64_t id : targets.Existing({mentioned.begin(), mentioned.end()}))
    if (std::ranges::any_of(planned_, [&](const Planned& one) { return one.Concerns(id); }))
      concerned.push_back(id);
  return concerned;
}

Result<void> Joining::plan(const store::ClientNames& names, const store::StoredClients& stored,
                           Targets& targets, Planned& one) const {
  Joiner& joiner = one.Joiner;
  one.Next = joiner.Wish.Client;
  joiner.Joined = joiner.Wish.InboundIds;
  joiner.Outcome = Joiner::Outcome::Created;
  if (TRY(CheckNames(names, one.Next, sender_))) {
    one.Known = *names.HolderOf(one.Next.Email);
    one.Others = stored.InboundsOf(*one.Known);
    joiner.Joined = Without(joiner.Joined, one.Others);
    joiner.Outcome = joiner.Joined.empty() ? Joiner::Outcome::Unchanged : Joiner::Outcome::Joined;
    if (!joiner.Joined.empty()) TRY(planKnown(targets, one));
  }
  for (const std::int64_t id : joiner.Joined) {
    auto prepared = targets.Prepare(id, one.Next);
    if (prepared && sender_ == Sender::Panel) prepared = targets.ClaimPorts(id, one.Next.Email, one.Next);
    if (prepared) continue;
    joiner.RefusedBy = id;
    return prepared;
  }
  return {};
}

// A master changes no shared value of which another one may have sent a later one.
Result<void> Joining::planKnown(Targets& targets, Planned& one) const {
  const Joiner& joiner = one.Joiner;
  const Client& wish = joiner.Wish.Client;
  const Client before = ToClient(*one.Known);
  const bool isPanel = sender_ == Sender::Panel;
  const std::vector<std::string> later = isPanel ? std::vector<std::string>() : LaterValues(before, wish);
  // A duration counts from the first use. While the term that has begun with it runs, it is no new one.
  const bool hasBegun = wish.ExpiryTime < 0 && before.ExpiryTime > wish.UpdatedAt;
  // A key for Shadowsocks 2022 is not the client's password elsewhere.
  bool bringsOwnKey = true;
  for (const std::int64_t id : targets.Existing(joiner.Joined)) bringsOwnKey &= TRY(targets.HasOwnKeys(id));

  std::vector<std::string> own, shared;
  for (const Field& field : Client::Fields()) {
    if (!joiner.Names(field.Json) || (hasBegun && field.Json == std::string_view("expiryTime"))) continue;
    const bool isOwn = KindOfValue(field.Json) == ClientValue::Own ||
                       (bringsOwnKey && field.Json == std::string_view("password"));
    if (isOwn) own.emplace_back(field.Json);
    else if (KindOfValue(field.Json) == ClientValue::Shared &&
             (isPanel || std::ranges::count(later, field.Json)))
      shared.emplace_back(field.Json);
  }
  Client next = WithValues(before, wish, shared);
  KeepCredentials(next, *one.Known);
  one.Changed = ChangedValues(before, next);
  one.Joiner.MayGoOn = !before.Enable && !one.Changed.empty();
  DateChanges(before, next,
              isPanel ? ValueDates(DateDecision(before.UpdatedAt, wish.UpdatedAt)) : DatesOf(wish));
  for (const std::int64_t id : one.Changed.empty() ? InboundIds() : targets.Existing(one.Others))
    TRY(targets.CheckIdentity(id, next, before));

  one.Next = WithValues(next, wish, own);
  KeepCredentials(one.Next, *one.Known);
  return {};
}

Result<void> Joining::edit(ClientsEdit& edit) {
  const std::int64_t id = edit.Inbound.Id;
  changeThoseThere(edit);
  std::vector<Client> clients;
  std::unordered_set<std::string> returning;
  for (const Planned& one : planned_) {
    if (!IsAmong(id, one.Joiner.Joined)) continue;
    Client& client = clients.emplace_back(one.Next);
    if (one.Known && sender_ == Sender::Panel) {
      ValueDates dates = DatesOf(client);
      dates.Set(JoinedKey, edit.Now);
      SetDates(client, dates);
    }
    if (one.Known && !one.Joiner.Names("allowedIPs")) returning.insert(FoldedEmail(one.Next.Email));
  }
  const std::vector<Client> wanted = clients;
  std::vector<Client> placed;
  if (IsTunnelProtocol(edit.Inbound.Protocol))
    for (const auto& [tunnel, there] : onTunnels_)
      if (tunnel != id) placed.insert(placed.end(), there.begin(), there.end());
  TRY(AddClients(edit, clients, placed, returning));
  if (IsTunnelProtocol(edit.Inbound.Protocol)) onTunnels_[id] = clients;
  if (clients.size() == wanted.size()) return {};

  const auto joined = FoldedEmails(clients, &Client::Email);
  const auto namesakes = namesakes_.Lock();
  for (const Client& client : wanted)
    if (!joined.contains(FoldedEmail(client.Email))) namesakes->insert(client.Email);
  return FailAt({"email", "taken"}, "email already in use");
}

void Joining::changeThoseThere(ClientsEdit& edit) const {
  std::unordered_set<std::string> emails;
  std::unordered_map<std::string_view, const Planned*> changed;
  for (const Planned& one : planned_)
    if (!one.Changed.empty() && IsAmong(edit.Inbound.Id, one.Others)) {
      emails.insert(one.Next.Email);
      changed[one.Next.Email] = &one;
    }
  if (emails.empty()) return;
  const bool hasOwnKeys = edit.Inbound.Protocol == "shadowsocks" &&
                          Shadowsocks2022KeyBytes(FindText(edit.Settings.Root(), "method"));
  ChangeEntries(edit, emails, [&](const std::string& email, json::object& entry) {
    const Planned& one = *changed.at(email);
    std::vector<std::string> keys = one.Changed;
    if (hasOwnKeys) std::erase(keys, "password");
    TakeValues(one.Next, keys, entry);
    TakeDates(entry, keys, DatesOf(one.Next));
    return true;
  });
}

Result<void> Joining::begin(store::Write& write) const {
  if (const auto free = ports_.Repeat(write); !free) return FailAs(Overtaken, "{}", free.error().Text);
  std::map<std::int64_t, std::vector<Client>> joining;  // by the first of their inbounds
  for (const Planned& one : planned_)
    if (!one.Joiner.Joined.empty()) joining[one.Joiner.Joined.front()].push_back(one.Next);
  for (const auto& [id, clients] : joining) TRY(store::AddClientStats(write, id, clients));
  return {};
}

Result<void> Joining::finish(store::Write& write) const {
  std::vector<store::DeviceLimit> limits;
  std::set<std::string> leftGroups;
  std::vector<ClientCreatePayload> withTraffic;
  store::ToldClients told;
  for (const Planned& one : planned_) {
    const ClientCreatePayload& wish = one.Joiner.Wish;
    if (one.Joiner.Joined.empty()) continue;
    if (one.Known ? one.Joiner.Names("limitHwid") : wish.LimitHwid > 0)
      limits.push_back({one.Next.Email, wish.LimitHwid});
    const bool hasEmptied = one.Next.ClientHostRuleIds && one.Next.ClientHostRuleIds->empty();
    if (!one.Changed.empty() || hasEmptied) TRY(store::StoreEmptiedValues(write, one.Next));
    if (one.Known && one.Known->Group != one.Next.Group) leftGroups.insert(one.Known->Group);
    if (!one.Known && wish.Traffic) withTraffic.push_back(wish);
    if (wish.Renewals && one.Others.empty()) told.Renewals.push_back({one.Next.Email, wish.Renewals});
  }
  if (!limits.empty()) TRY(store::SetDeviceLimits(write, limits));
  TRY(store::AdjustGroupBaselinesForLeftMembers(write, leftGroups));
  TRY(store::TakeToldClients(write, told));
  return store::RestoreTraffic(write, withTraffic);
}

void Joining::refuse(const InboundClients::Refusals& refusals) {
  const auto namesakes = namesakes_.Lock();
  const auto refusalOf = [&](Planned& one) -> std::optional<Error> {
    if (!namesakes->empty())
      return namesakes->contains(one.Next.Email) ? std::optional(EmailInUse(one.Next).value()) : std::nullopt;
    for (const auto& [id, error] : refusals)
      if (one.Concerns(id)) {
        one.Joiner.RefusedBy = id;
        return error;
      }
    return std::nullopt;
  };
  for (Planned& one : planned_) one.Joiner.Refusal = refusalOf(one);
  namesakes->clear();
}

}  // namespace

JoinReport ReportOf(const Joiner& joiner) {
  static constexpr const char* outcomes[] = {"created", "joined", "unchanged", "refused"};
  return {.Email = joiner.Wish.Client.Email,
          .Outcome = outcomes[static_cast<int>(joiner.Outcome)],
          .Joined = joiner.Refusal ? InboundIds() : joiner.Joined,
          .Reason = joiner.Refusal ? joiner.Refusal->Text : ""};
}

std::span<const Field> JoinReport::Fields() {
  static constexpr Field fields[] = {
      Key<&JoinReport::Email>("email"),
      Key<&JoinReport::Outcome>("outcome").Means(JoinReport::OutcomeMeaning),
      Key<&JoinReport::Joined>("joined").Means("the inbounds to which he has come").ShowEmptyList(),
      Key<&JoinReport::Reason>("reason").OmitEmpty(),
  };
  return fields;
}

Result<void> JoinInbounds(const ClientLocks::Turn& turn, InboundClients& inbounds,
                          std::vector<Joiner>& joiners, Sender sender) {
  TRY(Joining(turn, inbounds, joiners, sender).Run());
  for (Joiner& joiner : joiners)
    if (joiner.Refusal) joiner.Outcome = Joiner::Outcome::Refused;
  return {};
}

}  // namespace changes
