/*
 * Replaces relays in the core while the gates in front of them are shut. GroupRelayChanges first
 * joins the changes that depend on each other. For each group, Stage checks the new accounts,
 * shuts the gates, swaps the inbounds and puts the old ones back if that fails. The gates open
 * only in the destructor, so a group must live as long as a Rollback may be needed.
 */
#include <set>

#include "core/live/relays.h"

namespace core {
namespace {

constexpr std::chrono::seconds patience(10);

std::vector<const InboundConfig*> inboundsOf(const InboundReplacement& change) {
  std::vector<const InboundConfig*> inbounds;
  for (const auto* inbound : {&change.Previous, &change.Next})
    if (*inbound) inbounds.push_back(&**inbound);
  return inbounds;
}

// Removes all relays of the changes from the core, and then adds the new ones.
Result<void> replace(CoreApi& api, const RelayChanges& changes, const BuiltRelays& built) {
  // Checked for all changes before the first removal, so that a piece that wasn't built fails
  // while the core still has its old relays.
  for (const InboundReplacement& change : changes)
    if (change.Next && !built.contains(ToJson(*change.Next).Text))
      return Fail("the relay {} was not prepared", change.Next->Tag);
  std::set<std::string> removed;
  for (const InboundReplacement& change : changes) {
    const std::string& tag = (change.Previous ? change.Previous : change.Next)->Tag;
    // Changes in a group can share a tag, which needs only one removal. A tag that the core lacks
    // is no failure, as restore also runs after a replacement that stopped halfway.
    if (!removed.insert(tag).second) continue;
    if (const auto done = api.DelInbound(tag); !done && !IsMissingHandlerErr(done.error())) return done;
  }
  // Starts when all the old relays are gone, since a new one may need the port or tag of another
  // change's old one.
  for (const auto& [previous, next] : changes) {
    if (!next) continue;
    TRY(api.AddInbound(built.at(ToJson(*next).Text)));
    TRY(CheckRelay(Context().WithTimeout(patience), *next, previous ? &*previous : nullptr));
  }
  return {};
}

}  // namespace

// One match between any of their inbounds is enough. If one relay moves from port 1001 to 1002 and
// another from 1002 to 1003, they meet at 1002. An InboundID of 0 matches nothing.
bool BelongTogether(const InboundReplacement& a, const InboundReplacement& b) {
  for (const InboundConfig* one : inboundsOf(a))
    for (const InboundConfig* other : inboundsOf(b))
      if (one->Port == other->Port || one->Tag == other->Tag ||
          (one->InboundID != 0 && one->InboundID == other->InboundID))
        return true;
  return false;
}

void OpenGate(servers::RelayUpdate update, const InboundConfig& relay,
              const std::vector<RelayAccount>& accounts) {
  std::vector<std::string> emails;
  for (const RelayAccount& account : accounts) emails.push_back(account.User);
  std::move(update).Finish(relay.InboundID, std::move(emails));
}

std::vector<RelayChanges> GroupRelayChanges(const RelayChanges& changes) {
  std::vector<std::size_t> groups(changes.size());  // the place of each group's first change
  for (std::size_t i = 0; i < changes.size(); ++i) {
    groups[i] = i;
    // Links carry over. If change 2 belongs with both 0 and 1, `groups` goes from {0, 1, 2} to {0,
    // 1, 0} and then to {0, 0, 0}, so all three are replaced together.
    for (std::size_t j = 0; j < i; ++j) {
      if (groups[j] == groups[i] || !BelongTogether(changes[i], changes[j])) continue;
      // std::minmax returns references into `groups`. They are copied for std::replace, which
      // would otherwise change the values that it compares with.
      const auto [first, second] = std::minmax(groups[i], groups[j]);
      std::replace(groups.begin(), groups.begin() + static_cast<std::ptrdiff_t>(i) + 1, std::size_t(second),
                   std::size_t(first));
    }
  }
  std::map<std::size_t, RelayChanges> grouped;
  for (std::size_t i = 0; i < changes.size(); ++i) grouped[groups[i]].push_back(changes[i]);
  std::vector<RelayChanges> result;
  for (auto& [first, group] : grouped) result.push_back(std::move(group));
  return result;
}

// The gates in `shut_` are shut from Stage until the end. `present_` are the relays of these changes that the
// core has and that answer: none while they are being replaced. So if the core fails halfway, their gates
// tell the servers that there is no relay.

RelayGroup::~RelayGroup() {
  // After a move from port 1001 to 1002, the gate at 1002 opens with the new accounts, and the one
  // at 1001 finds no relay and finishes with ID 0.
  for (auto& [port, update] : shut_) {
    const auto relay = std::ranges::find(present_, port, &InboundConfig::Port);
    const auto accounts = relay == present_.end() ? std::nullopt : std::optional(AccountsOf(*relay));
    if (accounts && *accounts) OpenGate(std::move(update), *relay, **accounts);
    else std::move(update).FinishUnready(accounts ? relay->InboundID : 0);
  }
}

Result<void> RelayGroup::Stage(CoreApi& api, servers::RelayGates& gates, const BuiltRelays& built) {
  // Fails before a gate is shut or the core is touched.
  for (const InboundReplacement& change : changes_)
    if (change.Next) TRY(Wrap(AccountsOf(*change.Next), "{} relay {} update", Protocol(), change.Next->Tag));
  TRY(shut(gates));
  Result<void> replaced = replace(api, changes_, built);
  // A successful restore still returns the failure, so that the caller knows that the new relays
  // aren't there.
  if (!replaced) {
    const Error failure = Wrap(std::move(replaced).error(), "{} relay update", Protocol()).value();
    const Result<void> restored = restore(api, built);
    return restored ? tl::unexpected(failure) : Combine({failure, restored.error()});
  }
  isChanged_ = true;
  for (const InboundReplacement& change : changes_)
    if (change.Next) present_.push_back(*change.Next);
  return {};
}

// Does nothing if Stage failed, as that has already tried to restore, or if a Rollback came
// before.
Result<void> RelayGroup::Rollback(CoreApi& api, const BuiltRelays& built) {
  return isChanged_ ? restore(api, built) : Result<void>();
}

std::string_view RelayGroup::Protocol() const {
  return ProtocolBehind(*inboundsOf(changes_.front()).front());
}

// If a gate can't be shut, those that are shut already open again as they were.
Result<void> RelayGroup::shut(servers::RelayGates& gates) {
  const net::Moment deadline = std::chrono::steady_clock::now() + patience;
  // The old and the new relay often share a port. The set makes sure that each gate gets only one
  // update. All of them share one deadline.
  std::set<std::int64_t> ports;
  for (const InboundReplacement& change : changes_)
    for (const InboundConfig* inbound : inboundsOf(change)) ports.insert(inbound->Port);
  std::map<std::int64_t, servers::RelayUpdate> updates;
  for (const std::int64_t port : ports) {
    servers::RelayGate* const gate = gates.At(port);
    if (!gate) continue;
    updates.emplace(port, TRY(Wrap(gate->BeginUpdate(deadline), "pause {} relay", Protocol())));
  }
  shut_ = std::move(updates);
  return {};
}

Result<void> RelayGroup::restore(CoreApi& api, const BuiltRelays& built) {
  isChanged_ = false;
  present_.clear();
  RelayChanges reverse;
  // Swaps both sides and the order: A to B, C to D becomes D to C, B to A. The check after it then
  // also makes sure that accounts which only the new relay had are refused.
  for (const auto& [previous, next] : changes_) reverse.insert(reverse.begin(), {next, previous});
  TRY(replace(api, reverse, built));
  for (const InboundReplacement& change : changes_)
    if (change.Previous) present_.push_back(*change.Previous);
  return {};
}

}  // namespace core
