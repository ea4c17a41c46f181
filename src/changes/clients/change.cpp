// An operation is planned and its edits are made before the writer is asked for, because large settings take
// their time. The write then compares what they depend on with what is stored: the rows of the clients and
// the settings of the inbounds. If a row has changed, the plan and all edits are made anew within the write;
// if only settings have, the edits of those inbounds. Locks of further inbounds can't be taken there, so an
// operation that turns out to need some begins again from the start.
#include "base/threads/parallel.h"
#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "db/record.h"
#include "model/clients/emails_of.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/together.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/nodes/reports.h"

namespace changes {
namespace {

// An attempt is lost only to somebody else who has committed meanwhile.
constexpr int mostAttempts = 100;

// Returns what the directory must follow after an edit of an inbound's clients.
store::ClientTables::Delta deltaOf(const std::vector<ClientSwap>& clients) {
  store::ClientTables::Delta delta;
  for (const ClientSwap& swap : clients) {
    if (swap.After) delta.Changed.push_back(swap.After->Email);
    if (!swap.Before.empty() && (!swap.After || swap.After->Email != swap.Before))
      delta.Removed.push_back(swap.Before);
  }
  return delta;
}

// Notes before the push whom the node gets and loses by it, as the answer may get lost. Returns false if a
// push could hit others who have these emails on the node: then it is left to the synchronization.
Result<bool> notePushes(store::Write& write, const ClientsEdit& change) {
  std::vector<store::PushedClient> clients;
  for (const auto& [before, wasEnabled, after] : change.Clients)
    clients.push_back({.Email = after ? after->Email : before,
                       .Before = before,
                       .CreatedAt = after ? after->CreatedAt : 0,
                       .IsNamed = after && after->Email != before,
                       .IsMoved = !after || before.empty()});
  const std::int64_t nodeId = *change.Inbound.NodeID;
  if (TRY(store::MayHitOthers(write, nodeId, clients))) return false;
  TRY(store::NoteClientsOfNode(write, nodeId, change.Inbound.Id, clients));
  return true;
}

// An inbound with its edit made. It can't move, because Change refers to the other members.
struct Edited {
  Edited(db::Handle& handle, const store::BuiltInPorts& ports, UnixMs now, ::Inbound inbound,
         SettingsDocument settings)
      : Inbound(std::move(inbound)),
        Settings(std::move(settings)),
        Change{.Handle = handle, .Ports = ports, .Now = now, .Inbound = Inbound, .Settings = Settings} {}
  Edited(const Edited&) = delete;

  ::Inbound Inbound;
  SettingsDocument Settings;
  ClientsEdit Change;
  bool IsChanged = false;
};

// The part that one inbound has in an operation.
struct Share {
  std::unique_ptr<changes::Edited> Edited;  // null if the inbound is gone
  runtime::PushPlan Plan;
  bool IsOutdated = false;  // what the edit depends on has changed since

  bool IsChanged() const { return Edited && Edited->IsChanged; }
};

// The edits of one attempt of an operation. A Share, once made, stays at its place.
class Shares {
 public:
  Shares(const ClientsOperation& operation, const InboundIds& ids, store::BuiltInPorts ports, UnixMs now)
      : operation_(operation), ids_(ids), ports_(std::move(ports)), now_(now) {
    for (const std::int64_t id : ids) shares_[id];
  }

  // Returns the inbounds that refuse their edits. Tunnels come last, in turn.
  InboundClients::Refusals MakeEdits(db::Database& database, runtime::Router& router,
                                     std::map<std::int64_t, Inbound> inbounds);

  // Plans again if the clients' rows have changed, and finds the edits that must be repeated.
  Result<void> Follow(store::Write& write, const store::StoredClients& read);

  // After a failure, `inboundId` says which inbound it concerns.
  Result<void> Save(store::Write& write, store::ClientTables& tables, std::int64_t& inboundId);

  const Share& At(std::int64_t id) const { return shares_.at(id); }

 private:
  Result<std::unique_ptr<Edited>> edit(db::Handle& handle, Inbound inbound) const;
  Result<void> repeatEdit(store::Write& write, Share& share) const;

  const ClientsOperation& operation_;
  InboundIds ids_;  // in the order of their edits
  const store::BuiltInPorts ports_;
  const UnixMs now_;
  std::map<std::int64_t, Share> shares_;
};

Result<std::unique_ptr<Edited>> Shares::edit(db::Handle& handle, Inbound inbound) const {
  SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(inbound.Settings.Text)));
  auto edited = std::make_unique<Edited>(handle, ports_, now_, std::move(inbound), std::move(settings));
  TRY(operation_.Edit(edited->Change));
  edited->IsChanged = edited->Settings.IsChanged();  // serializes it now, and not in the write
  return edited;
}

InboundClients::Refusals Shares::MakeEdits(db::Database& database, runtime::Router& router,
                                           std::map<std::int64_t, Inbound> inbounds) {
  const auto isTunnel = [&](std::int64_t id) {
    const auto inbound = inbounds.find(id);
    return inbound != inbounds.end() && IsTunnelProtocol(inbound->second.Protocol);
  };
  const auto make = [&](std::int64_t id) -> Result<void> {
    const auto inbound = inbounds.find(id);
    if (inbound == inbounds.end()) return {};
    Share& share = shares_.at(id);
    share.Plan = TRY(router.NodePushPlan(inbound->second));
    share.Edited = TRY(edit(database, std::move(inbound->second)));
    return {};
  };
  InboundIds tunnels = ids_, others = ids_;
  std::erase_if(tunnels, std::not_fn(isTunnel));
  std::erase_if(others, isTunnel);
  ids_ = others;
  ids_.insert(ids_.end(), tunnels.begin(), tunnels.end());
  auto made = OnInbounds(others, make);
  std::ranges::move(OnInbounds(tunnels, make, 1), std::back_inserter(made));
  InboundClients::Refusals refusals;
  for (std::size_t i = 0; i < ids_.size(); ++i)
    if (!made[i]) refusals.emplace(ids_[i], made[i].error());
  return refusals;
}

Result<void> Shares::Follow(store::Write& write, const store::StoredClients& read) {
  const auto stored = TRY(store::StoredClients::Read(write, operation_.Emails));
  if (!(stored == read)) {
    const InboundIds ids = TRY(operation_.Plan(write, stored));
    for (const std::int64_t id : ids)
      if (!IsAmong(id, ids_)) return FailAs(Overtaken, "the clients are on other inbounds now");
    for (auto& [id, share] : shares_)
      if (IsAmong(id, ids)) share.IsOutdated = true;
      else share.Edited.reset();
  }
  std::map<std::int64_t, const std::string*> settings;
  for (const auto& [id, share] : shares_)
    if (share.Edited) settings[id] = &share.Edited->Settings.Base();
  const auto unchanged = TRY(store::HaveSettings(write, settings));
  for (auto& [id, share] : shares_) share.IsOutdated |= !unchanged.contains(id);
  return {};
}

Result<void> Shares::repeatEdit(store::Write& write, Share& share) const {
  auto inbound = store::GetInboundForUpdate(write, share.Edited->Inbound.Id);
  share.Edited.reset();
  if (!inbound && inbound.error().Is(db::NotFound)) return {};
  share.Edited = TRY(edit(write, TRY(std::move(inbound))));
  return {};
}

Result<void> Shares::Save(store::Write& write, store::ClientTables& tables, std::int64_t& inboundId) {
  std::vector<store::InboundDelta> changed;
  for (const std::int64_t id : ids_) {
    inboundId = id;
    Share& share = shares_.at(id);
    if (share.Edited && share.IsOutdated) TRY(repeatEdit(write, share));
    if (!share.IsChanged()) continue;
    auto& [inbound, settings, change, isChanged] = *share.Edited;
    if (change.Rows) TRY(change.Rows(write));
    inbound.Settings.Text = settings.Text();
    TRY(store::SetInboundSettings(write, id, inbound.Settings.Text));
    TRY(store::MarkNodeDirty(write, inbound.NodeID));
    const bool isPushed =
        inbound.NodeID && share.Plan.Target && IsPushedOneByOne(change) && TRY(notePushes(write, change));
    if (inbound.NodeID && !isPushed) share.Plan.Target = nullptr;
    changed.push_back({id, inbound.Protocol, settings, deltaOf(change.Clients)});
  }
  return changed.empty() ? Result<void>() : store::ApplyTogether(write, tables, changed, inboundId);
}

}  // namespace

Result<InboundClients::Refusals> InboundClients::Change(const ClientLocks::Turn&,
                                                        const ClientsOperation& operation) {
  for (int attempts = 1;; ++attempts) {
    auto done = attempt(operation);
    if (done || !done.error().Is(Overtaken) || attempts == mostAttempts) return done;
  }
}

Result<InboundClients::Refusals> InboundClients::attempt(const ClientsOperation& operation) {
  const auto read = TRY(store::StoredClients::Read(database_, operation.Emails));
  const InboundIds ids = TRY(operation.Plan(database_, read));
  auto locks = locks_.LockInbounds(ids);
  std::map<std::int64_t, Inbound> inbounds;
  bool mayForwardPorts = false;
  for (Inbound& inbound : TRY(store::GetInbounds(database_, ids))) {
    mayForwardPorts |= inbound.Protocol == "amneziawg" && !inbound.NodeID;
    inbounds[inbound.Id] = std::move(inbound);
  }
  store::BuiltInPorts ports;
  if (mayForwardPorts) ports = TRY(store::GetBuiltInPorts(settings_, egressPort_()));
  Shares shares(operation, ids, std::move(ports), clock_());
  Refusals refusals = shares.MakeEdits(database_, router_, std::move(inbounds));
  if (!refusals.empty()) return refusals;

  const auto written = writer_.Run([&](store::Write& write) -> Result<void> {
    TRY(shares.Follow(write, read));
    TRY(operation.Begin(write));
    std::int64_t inboundId = 0;
    const auto saved = shares.Save(write, tables_, inboundId);
    if (!saved && !saved.error().Is(Overtaken)) refusals.emplace(inboundId, saved.error());
    TRY(saved);
    return operation.Finish(write);
  });
  if (!refusals.empty()) return refusals;
  TRY(written);

  InboundIds changed;
  for (const std::int64_t id : ids)
    if (shares.At(id).IsChanged()) changed.push_back(id);
    else locks.Release(id);
  for (const std::int64_t id : changed) hooks_.InvalidateSubClients(id);
  // A slow node must not keep this panel's inbounds waiting.
  std::ranges::stable_partition(changed, [&](auto id) { return !shares.At(id).Edited->Inbound.NodeID; });
  OnInbounds(changed, [&](std::int64_t id) -> Result<void> {
    const Share& share = shares.At(id);
    apply(share.Plan, share.Edited->Inbound, share.Edited->Change);
    locks.Release(id);
    return {};
  });
  return refusals;
}

Result<void> NoneRefused(const InboundClients::Refusals& refusals) {
  std::vector<Error> errors;
  for (const auto& [id, error] : refusals)
    errors.push_back(error.Is(Panicked) ? error : Wrap(error, "inbound {}", id).value());
  return Combine(std::move(errors));
}

}  // namespace changes
