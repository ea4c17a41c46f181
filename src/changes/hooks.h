// What changes call once they have committed, on any thread. Only ToldOf and BookTraffic come before.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/result.h"
#include "core/owed.h"
#include "model/inbounds/earlier.h"
#include "model/inbounds/inbound.h"

namespace changes {

// Which of the data that open pages show is out of date after an operation.
enum class Stale {
  Clients,
  InboundFields,  // fields of an inbound that no client depends on
  Inbounds,  // the list of inbounds, and with it the clients
};

using core::Haste;

struct Hooks {
  // Tells the core to catch up with something that it may lack. `what` names that in the log. May run under
  // an inbound's lock, so it can't block.
  std::function<void(const std::string& what, Haste haste)> CoreMayLack = [](auto&, Haste) {};

  // Call it after a change of limits or counters of clients or inbounds. Whoever was switched off for them
  // and is within them now is served again, and whoever is beyond them no longer. May wait a few seconds for
  // nodes, so call it without an inbound's lock, and not inside a write.
  std::function<void()> EnforceLimits = [] {};

  // Books what clients have used until now. Call it before counters are set, as they would otherwise count
  // it. Like EnforceLimits, it may wait, so call it without a lock and not inside a write.
  std::function<void()> BookTraffic = [] {};

  // Makes subscriptions read all inbounds, hosts and fallbacks again. May run under an inbound's lock, so it
  // only clears a cache.
  std::function<void()> InvalidateSubData = [] {};

  // Like InvalidateSubData, but far cheaper, after a change of nothing but one inbound's entries.
  std::function<void(std::int64_t inboundId)> InvalidateSubClients = [](std::int64_t) {};

  // Returns what apps are told of an inbound, for store::NoteChange.
  std::function<ToldParts(const Inbound&)> ToldOf = [](auto&) { return ToldParts(); };

  // Makes open pages load their data again. May run under an inbound's lock, so it must not block.
  std::function<void(Stale)> NotifyPages = [](Stale) {};

  // Resets what the MTProto servers have counted for these clients. Logs its own failures.
  std::function<void(const std::vector<std::string>& emails)> ResetMtprotoQuotas = [](const auto&) {};

  // Resets what the MTProto servers have counted for all clients. Logs its own failures.
  std::function<void()> ResetAllMtprotoQuotas = [] {};

  // Has the queued traffic resets sent to these nodes. Logs its own failures and must not block.
  std::function<void(const std::vector<std::int64_t>& nodeIds)> DeliverNodeResets = [](const auto&) {};
};

// An operation failed after it had committed some of its writes.
inline constexpr ErrorKind PartlyDone;

// Marks a failure as PartlyDone. For the steps of an operation that follow its first commit.
template <class T>
Result<T> Partly(Result<T> done) {
  if (!done) done.error().Kinds.push_back(&PartlyDone);
  return done;
}

// Runs an operation on clients and returns its result. Notifies the pages unless the operation failed without
// changing anything.
template <class Operation>
auto ChangingClients(const Hooks& hooks, const Operation& operation) {
  auto done = operation();
  if (done || done.error().Is(PartlyDone)) hooks.NotifyPages(Stale::Clients);
  return done;
}

}  // namespace changes
