/*
 * Works out what the core can run after some relay changes failed: it takes `next`, puts the
 * running form in place of each inbound that must wait, and adds the old relays that are still
 * missing.
 */
#include <set>

#include "core/config/bind_conflicts.h"
#include "core/live/relays.h"

namespace core {

Config WithDeferredRelays(const Config& running, const Config& next, const RelayChanges& deferred) {
  std::vector<const InboundConfig*> held;  // the relays that stay as they are
  std::set<std::string> newTags;
  for (const InboundReplacement& change : deferred) {
    if (change.Previous) held.push_back(&*change.Previous);
    if (change.Next) newTags.insert(change.Next->Tag);
  }
  const auto mustWait = [&](const InboundConfig& inbound) {
    if (inbound.IsRelay) return newTags.contains(inbound.Tag);
    return std::ranges::any_of(held,
                               [&](const InboundConfig* relay) { return ExcludeEachOther(inbound, *relay); });
  };
  Config effective = next;
  effective.InboundConfigs.clear();
  for (const InboundConfig& inbound : next.InboundConfigs) {
    // An inbound that must wait and isn't in `running` is left out.
    const InboundConfig* present = mustWait(inbound) ? FindInbound(running, inbound.Tag) : &inbound;
    if (present) effective.InboundConfigs.push_back(*present);
  }
  // The loop above misses a held relay whose tag `next` no longer has, for example after it was
  // deleted or renamed.
  for (const InboundConfig* relay : held)
    if (!FindInbound(effective, relay->Tag)) effective.InboundConfigs.push_back(*relay);
  return effective;
}

bool ExcludeEachOther(const InboundConfig& a, const InboundConfig& b) {
  if (a.Tag == b.Tag) return true;
  return a.Port > 0 && a.Port == b.Port && !RawBindConflicts({.InboundConfigs = {a, b}}).empty();
}

}  // namespace core
