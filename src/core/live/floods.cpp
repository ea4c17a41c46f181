#include "core/live/floods.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr double runsShort = 0.9;
constexpr auto untilNextLook = 2s;

// The core gives memory back late.
constexpr auto untilFreed = 2min;

// Who only loads much keeps the processors busy, too. No household opens so many flows within minutes.
constexpr std::size_t busyWithFlows = 5000;

}  // namespace

// Whether the processors had little rest since the last look, and the core has used most of their time.
bool Floods::wasBusy(const ProcessorTimes& now) {
  const ProcessorTimes before = std::exchange(latest_, now);
  const auto busy = static_cast<double>(now.Busy - before.Busy);
  return before.All > 0 && busy >= runsShort * static_cast<double>(now.All - before.All) &&
         2 * static_cast<double>(now.Core - before.Core) > busy;
}

// Returns how many flows somebody must have opened to be the cause, or nullopt if the core doesn't run short.
std::optional<std::size_t> Floods::fewestFor(const CoreLoad& load) {
  const bool isBusy = wasBusy(load.Processors) || load.IsSilent;
  if (load.Descriptors >= runsShort) return 0;
  if (load.Memory >= runsShort && clock_() >= freedFrom_) return 0;
  if (load.Memory >= runsShort) return std::min(ended_, busyWithFlows);
  return isBusy ? std::optional(busyWithFlows) : std::nullopt;
}

Opener Floods::Check(const std::function<CoreLoad()>& load) {
  const LockGuard lock(mutex_);
  const auto connections = connections_();
  if (!connections || clock_() < mayLookFrom_) return {};
  mayLookFrom_ = clock_() + untilNextLook;
  const auto fewest = fewestFor(load());
  if (!fewest) return {};
  const Opener greediest = connections->TakeGreediest(*fewest);
  if (greediest.Name.empty()) return {};
  connections->End(served_->ConnectionsOf(greediest.Name));
  freedFrom_ = clock_() + untilFreed;
  ended_ = greediest.Flows;
  return greediest;
}

}  // namespace core
