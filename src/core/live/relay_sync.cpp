/*
 * Keeps the relays in the core and the gates in front of them in step. Publish waits until the
 * relays of a started core answer, and then opens their gates. For changes to a running core,
 * Prepare builds the pieces into `built_`, from which Stage and Repair take them, so it must come
 * first and with the same changes. A gate that isn't ready for its inbound marks a relay as
 * broken, which is how all of them find what needs repair.
 */
#include "core/live/relay_sync.h"

#include "base/threads/parallel.h"
#include "core/config/names.h"
#include "core/live/relays.h"

namespace core {
namespace {

constexpr int relaysAtOnce = 4;
constexpr std::chrono::milliseconds pause(20);

// A core that has just been started may not listen yet.
Result<void> awaitRelay(const Context& context, const InboundConfig& relay) {
  // Tries again after any failure, until Sleep returns false, and then returns the error of the
  // last check.
  while (true) {
    Result<void> checked = CheckRelay(context, relay, nullptr);
    if (checked || !context.Sleep(pause)) return checked;
  }
}

Result<void> apply(const RelayChanges& changes, CoreApi& api, servers::RelayGates& gates,
                   const BuiltRelays& built) {
  // Each group is a temporary that ends with its statement, so its gates are released before the
  // next group starts, and it can't be rolled back later. A failed group doesn't stop the others.
  std::vector<Error> failures;
  for (RelayChanges& group : GroupRelayChanges(changes))
    if (const auto staged = RelayGroup(std::move(group)).Stage(api, gates, built); !staged)
      failures.push_back(staged.error());
  return Combine(std::move(failures));
}

// Owns the groups, and so keeps their gates shut until the caller lets go of it. It has its own
// copy of the built pieces, because a later Prepare clears `built_` and Rollback needs the old
// relays.
struct Staged final : StagedRelays {
  Result<void> Rollback(CoreApi& api) override {
    std::vector<Error> failures;
    for (const auto& group : Groups)
      if (const auto done = group->Rollback(api, Built); !done) failures.push_back(done.error());
    return Combine(std::move(failures));
  }

  std::vector<std::unique_ptr<RelayGroup>> Groups;
  BuiltRelays Built;
};

void append(RelayChanges& to, const RelayChanges& changes) {
  to.insert(to.end(), changes.begin(), changes.end());
}

}  // namespace

void RelaySync::SetNames(const std::shared_ptr<const Names>& names) {
  // The function holds a share of `names`, which keeps them alive for as long as the gates use it.
  gates_.SetAccountOf([names](const std::string& email) { return names->Of(email); });
}

void RelaySync::Invalidate(const Config& config) {
  for (const InboundConfig& inbound : config.InboundConfigs) {
    servers::RelayGate* const gate = inbound.IsRelay ? gates_.At(inbound.Port) : nullptr;
    if (gate) gate->Invalidate(inbound.InboundID);
  }
}

Result<void> RelaySync::Publish(const Config& config) {
  // Must come first: brokenRelays skips gates that are ready, so one left open from an earlier run
  // of the core would not be checked.
  Invalidate(config);
  const RelayChanges relays = brokenRelays(config);
  const Context context = Context().WithTimeout(patience_);
  std::vector<Error> failures;
  for (const Result<void>& published : Parallel(
           relays.size(), relaysAtOnce, [&](std::size_t i) { return publish(context, *relays[i].Next); }))
    if (!published) failures.push_back(published.error());
  return Combine(std::move(failures));
}

Result<void> RelaySync::publish(const Context& context, const InboundConfig& relay) const {
  const std::string_view protocol = ProtocolBehind(relay);
  // Read before the update begins, so that unusable settings leave the gate alone.
  const auto accounts = TRY(Wrap(AccountsOf(relay), "{} relay {} not ready", protocol, relay.Tag));
  const auto deadline = std::chrono::steady_clock::now() + context.Remaining();
  // The gate can't be null here, as brokenRelays lists only relays that have one. It stays shut
  // while the relay is awaited.
  auto update = TRY(Wrap(gates_.At(relay.Port)->BeginUpdate(deadline), "publish {} relay {} readiness",
                         protocol, relay.Tag));
  if (auto ready = awaitRelay(context, relay); !ready) {
    std::move(update).FinishUnready(relay.InboundID);
    return Wrap(std::move(ready).error(), "{} relay {} not ready", protocol, relay.Tag);
  }
  OpenGate(std::move(update), relay, accounts);
  return {};
}

Result<void> RelaySync::Prepare(const Config& config, const RelayChanges& changes) {
  RelayChanges all = changes;
  // Broken relays are built as well, as Stage and Repair replace them, too. The previous form of
  // each relay is needed to restore it after a failure.
  append(all, brokenRelays(config));
  std::vector<RawJson> relays;
  for (const auto& [previous, next] : all)
    for (const auto* relay : {&previous, &next})
      if (*relay) relays.push_back(ToJson(**relay));
  // Cleared before the build, so that after a failed one no stale pieces are left.
  built_.clear();
  if (relays.empty()) return {};
  const BuiltPieces built = TRY(loader_.Build({.Inbounds = relays}));
  // Relies on the built inbounds being in the order of `relays`. A broken relay is in the list
  // twice with the same text, and the later piece is kept.
  for (std::size_t i = 0; i < relays.size(); ++i) built_[relays[i].Text] = built.Inbounds[i];
  return {};
}

Result<void> RelaySync::Repair(const Config& config, CoreApi& api) {
  return apply(brokenRelays(config), api, gates_, built_);
}

// Stage doesn't remove inbounds that aren't relays. True means that one of them has the tag or
// address that a new relay needs.
bool RelaySync::RequiresOrdinaryRemoval(const Config& running, const RelayChanges& changes) {
  for (const InboundReplacement& change : changes)
    for (const InboundConfig& inbound : running.InboundConfigs)
      if (change.Next && !inbound.IsRelay && ExcludeEachOther(inbound, *change.Next)) return true;
  return false;
}

std::unique_ptr<StagedRelays> RelaySync::Stage(CoreApi& api, const Config& running, const Config& next,
                                               const RelayChanges& changes) {
  auto staged = std::make_unique<Staged>();
  staged->Built = built_;
  std::vector<Error> failures;
  RelayChanges deferred;
  for (RelayChanges& changesOfGroup : GroupRelayChanges(changes)) {
    RelayGroup& group = *staged->Groups.emplace_back(std::make_unique<RelayGroup>(std::move(changesOfGroup)));
    if (const auto done = group.Stage(api, gates_, built_); !done) {
      failures.push_back(done.error());
      // The whole group counts as deferred, even if only one of its relays failed, since its
      // changes are undone together.
      append(deferred, group.Changes());
    }
  }
  staged->Effective = WithDeferredRelays(running, next, deferred);

  RelayChanges untouched = brokenRelays(running);
  // A broken relay that belongs with a change is left to that change's group, whose gates may
  // still be shut. Only the others are repaired here, at once and outside the reach of Rollback.
  std::erase_if(untouched, [&](const InboundReplacement& repair) {
    return std::ranges::any_of(changes, std::bind_front(BelongTogether, repair));
  });
  if (auto repaired = apply(untouched, api, gates_, built_); !repaired) {
    // There is a first element, as without changes there is no group that could fail.
    const std::string_view protocol = ProtocolBehind(*untouched.front().Next);
    failures.push_back(Wrap(std::move(repaired).error(), "repair {} relay", protocol).value());
  }
  staged->Failures = Combine(std::move(failures));
  return staged;
}

// Returns the relays whose gates are not open, as replacements of themselves.
RelayChanges RelaySync::brokenRelays(const Config& config) {
  RelayChanges broken;
  for (const InboundConfig& inbound : config.InboundConfigs) {
    const servers::RelayGate* const gate = inbound.IsRelay ? gates_.At(inbound.Port) : nullptr;
    // With the same inbound on both sides, the relay is removed and added anew, and CheckRelay
    // finds no removed accounts.
    if (gate && !gate->ReadyFor(inbound.InboundID)) broken.push_back({inbound, inbound});
  }
  return broken;
}

}  // namespace core
