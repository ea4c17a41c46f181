#include "base/parallel.h"
#include "changes/clients/delta.h"
#include "changes/clients/fanout.h"
#include "changes/clients/inbound_clients.h"
#include "db/record.h"
#include "store/directory/together.h"
#include "store/inbounds/rows.h"
#include "store/nodes/marks.h"

namespace changes {
namespace {

// An inbound with its edit made. It can't move, because Change refers to the other members.
struct Edited {
  Edited(::Inbound inbound, SettingsDocument settings)
      : Inbound(std::move(inbound)), Settings(std::move(settings)) {}
  Edited(const Edited&) = delete;

  ::Inbound Inbound;
  SettingsDocument Settings;
  ClientsEdit Change{.Inbound = Inbound, .Settings = Settings};
  bool IsChanged = false;
};

// The part that one inbound has in the change.
struct Share {
  std::unique_ptr<changes::Edited> Edited;  // null if the inbound is gone
  runtime::PushPlan Plan;
  bool IsOutdated = false;  // the edit was made by a plan that has changed since

  bool IsChanged() const { return Edited && Edited->IsChanged; }
};

Result<std::unique_ptr<Edited>> makeEdit(Inbound inbound, const InboundClients::Edit& edit) {
  SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(inbound.Settings.Text)));
  auto edited = std::make_unique<Edited>(std::move(inbound), std::move(settings));
  TRY(edit(edited->Change));
  edited->IsChanged = edited->Settings.IsChanged();  // serializes it now, and not in the write
  return edited;
}

Result<void> prepare(runtime::Router& router, Inbound inbound, const InboundClients::Edit& edit,
                     Share& share) {
  share.Plan = TRY(router.NodePushPlan(inbound));
  share.Edited = TRY(makeEdit(std::move(inbound), edit));
  return {};
}

using Shares = std::map<std::int64_t, Share>;

Result<void> findOutdated(store::Write& write, Shares& shares) {
  std::map<std::int64_t, const std::string*> settings;
  for (const auto& [id, share] : shares)
    if (share.Edited) settings[id] = &share.Edited->Settings.Base();
  const auto unchanged = TRY(store::HaveSettings(write, settings));
  for (auto& [id, share] : shares) share.IsOutdated |= !unchanged.contains(id);
  return {};
}

// Traffic accounting changes entries without their inbound's lock. Merging its changes with the edit could
// end differently on each inbound, so the edit is repeated on what is stored now.
Result<void> saveSettings(store::Write& write, const InboundClients::Edit& edit, Share& share) {
  const std::int64_t id = share.Edited->Inbound.Id;
  if (share.IsOutdated) share.Edited = TRY(makeEdit(TRY(store::GetInboundForUpdate(write, id)), edit));
  if (!share.IsChanged()) return {};
  Edited& edited = *share.Edited;
  if (edited.Change.Rows) TRY(edited.Change.Rows(write));
  edited.Inbound.Settings.Text = edited.Settings.Text();
  return store::SetInboundSettings(write, edited.Inbound.Id, edited.Inbound.Settings.Text);
}

// After a failure, `inboundId` says which inbound it concerns.
Result<void> save(store::Write& write, store::ClientTables& tables, const InboundIds& inboundIds,
                  const InboundClients::Edit& edit, Shares& shares, std::int64_t& inboundId) {
  std::vector<store::InboundDelta> changed;
  for (const std::int64_t id : inboundIds) {
    inboundId = id;
    Share& share = shares.at(id);
    if (share.Edited) TRY(saveSettings(write, edit, share));
    if (!share.IsChanged()) continue;
    const Edited& edited = *share.Edited;
    changed.push_back({id, edited.Inbound.Protocol, edited.Settings, DeltaOf(edited.Change.Clients)});
    TRY(store::MarkNodeDirty(write, edited.Inbound.NodeID));
  }
  return changed.empty() ? Result<void>() : store::ApplyTogether(write, tables, changed, inboundId);
}

}  // namespace

Result<InboundClients::Refusals> InboundClients::ChangeTogether(const InboundIds& inboundIds,
                                                                const Edit& edit,
                                                                const store::Writer::Work& finish,
                                                                const Replan& replan) {
  auto locks = locks_.LockInbounds(inboundIds);
  Shares shares;
  for (const std::int64_t id : inboundIds) shares[id];
  std::map<std::int64_t, Inbound> found;
  for (Inbound& inbound : TRY(store::GetInbounds(database_, inboundIds)))
    found[inbound.Id] = std::move(inbound);
  const auto prepared = OnInbounds(inboundIds, [&](std::int64_t id) -> Result<void> {
    const auto inbound = found.find(id);
    if (inbound == found.end()) return {};
    return prepare(router_, std::move(inbound->second), edit, shares.at(id));
  });
  Refusals refusals;
  for (std::size_t i = 0; i < inboundIds.size(); ++i)
    if (!prepared[i]) refusals.emplace(inboundIds[i], prepared[i].error());
  if (!refusals.empty()) return refusals;

  const auto written = writer_.Run([&](store::Write& write) -> Result<void> {
    const bool isNewPlan = replan && TRY(replan(write));
    for (auto& [id, share] : shares) share.IsOutdated = isNewPlan;
    TRY(findOutdated(write, shares));
    std::int64_t inboundId = 0;
    if (const auto saved = save(write, tables_, inboundIds, edit, shares, inboundId); !saved) {
      refusals.emplace(inboundId, saved.error());
      return saved;
    }
    return finish(write);
  });
  if (!refusals.empty()) return refusals;
  TRY(written);

  InboundIds changed;
  for (const std::int64_t id : inboundIds)
    if (shares.at(id).IsChanged()) changed.push_back(id);
    else locks.Release(id);
  for (const std::int64_t id : changed) hooks_.InvalidateSubClients(id);
  // A slow node must not keep this panel's inbounds waiting.
  std::ranges::stable_partition(changed, [&](auto id) { return !shares.at(id).Edited->Inbound.NodeID; });
  OnInbounds(changed, [&](std::int64_t id) -> Result<void> {
    const Share& share = shares.at(id);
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
