#include "base/parallel.h"
#include "changes/clients/fanout.h"
#include "changes/clients/inbound_clients.h"
#include "db/record.h"
#include "store/directory/commit.h"
#include "store/inbounds/rows.h"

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

Result<void> prepare(db::Handle& handle, runtime::Router& router, std::int64_t inboundId,
                     const InboundClients::Edit& edit, Share& share) {
  auto found = store::GetInbound(handle, inboundId);
  if (!found && found.error().Is(db::NotFound)) return {};
  Inbound inbound = TRY(std::move(found));
  share.Plan = TRY(router.NodePushPlan(inbound));
  share.Edited = TRY(makeEdit(std::move(inbound), edit));
  return {};
}

// Traffic accounting changes entries without their inbound's lock. Merging its changes with the edit could
// end differently on each inbound, so the edit is repeated on what is stored now.
Result<void> saveSettings(store::Write& write, const InboundClients::Edit& edit, Share& share) {
  const std::int64_t id = share.Edited->Inbound.Id;
  if (!TRY(store::HasSettings(write, id, share.Edited->Settings.Base())) || share.IsOutdated)
    share.Edited = TRY(makeEdit(TRY(store::GetInboundForUpdate(write, id)), edit));
  if (!share.IsChanged()) return {};
  Edited& edited = *share.Edited;
  if (edited.Change.Rows) TRY(edited.Change.Rows(write));
  edited.Inbound.Settings.Text = edited.Settings.Text();
  return store::SetInboundSettings(write, edited.Inbound.Id, edited.Inbound.Settings.Text);
}

}  // namespace

Result<InboundClients::Refusals> InboundClients::ChangeTogether(const InboundIds& inboundIds,
                                                                const Edit& edit,
                                                                const store::Writer::Work& finish,
                                                                const Replan& replan) {
  auto locks = locks_.LockInbounds(inboundIds);
  std::map<std::int64_t, Share> shares;
  for (const std::int64_t id : inboundIds) shares[id];
  const auto prepared = OnInbounds(
      inboundIds, [&](std::int64_t id) { return prepare(database_, router_, id, edit, shares.at(id)); });
  Refusals refusals;
  for (std::size_t i = 0; i < inboundIds.size(); ++i)
    if (!prepared[i]) refusals.emplace(inboundIds[i], prepared[i].error());
  if (!refusals.empty()) return refusals;

  const auto save = [&](store::Write& write, Share& share) -> Result<void> {
    if (share.Edited) TRY(saveSettings(write, edit, share));
    return share.IsChanged() ? syncRows(write, share.Edited->Change) : Result<void>();
  };
  const auto written = writer_.Run([&](store::Write& write) -> Result<void> {
    if (replan && TRY(replan(write)))
      for (auto& [id, share] : shares) share.IsOutdated = true;
    for (const std::int64_t id : inboundIds)
      if (const auto saved = save(write, shares.at(id)); !saved) {
        refusals.emplace(id, saved.error());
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
