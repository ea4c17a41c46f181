// Starts and stops the core. If it can't start with a configuration, finds out what of it can run, or starts
// it with an earlier one.
//
//   const Planning planning = plans.Lock();
//   Result<void> started = starter.StartWhatCan(planning, config);
//   if (!started && starter.IsDown()) started = starter.StartWithEarlier(planning, &config, started.error());
#pragma once

#include "core/live/overrides.h"
#include "core/live_core.h"
#include "core/moved_ports.h"
#include "core/readings/online.h"

namespace core {

// What is remembered between decisions about what the core should run.
struct Plans {
  MovedPorts Ports;

  // A template that passed the core's check and still ended a start. Only a forced restart tries it again, as
  // each try cuts all connections.
  struct Unstartable {
    std::string Template;
    std::string Reason;
  };
  std::optional<Unstartable> Unstartable;

  std::optional<Error> FailedStart;  // of which the operator is told once it is clear what runs in its place

  std::shared_ptr<const Config> Remembered;  // what LastServed keeps
};

// Held while it is decided what the core should run. The loader may run meanwhile.
using GuardedPlans = Guarded<Plans, RankedMutex<LockRank::CorePlanning>>;
using Planning = Locked<Plans, RankedMutex<LockRank::CorePlanning>>;

// Thread-safe. Stop and Lock wait only while the core itself is being changed, never for the loader.
class Starter {
 public:
  struct Sources {
    const ::Environment& Environment;
    core::Loader& Loader;
    LatestRun& Latest;
    TrafficCounters& Counters;
    OnlineClients& Online;
    core::Troubles& Troubles;
    core::Owed& Owed;
    core::LastServed& LastServed;
  };
  struct Hooks {
    // Builds the configuration from what is stored, but with this template.
    std::function<Result<Config>(const std::string& configTemplate)> GetConfigWith;

    // See XrayService::Hooks.
    std::function<bool(const std::string& complaint)> IsOnItsWay = [](auto&) { return false; };

    // See XrayService::Hooks.
    std::function<void()> Starting = [] {};

    // Called when the core exits unexpectedly. Must not block.
    std::function<void(const Error&)> Crashed;
  };
  Starter(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  // Held while the core is started, stopped or reconfigured, which may undo overrides. The loader never runs
  // meanwhile.
  using Turn = Locked<BalancerOverrides, RankedMutex<LockRank::CoreRestart>>;
  Turn Lock() { return restart_.Lock(); }

  // Stops the core. It isn't started again before Allow. Fails with XrayNotRunning if it isn't running.
  Result<void> Stop();
  void Allow() { isStopped_ = false; }
  bool IsStopped() const { return isStopped_; }

  // Whether the core is down although Stop wasn't called.
  bool IsDown() const { return !sources_.Latest.Running() && !isStopped_; }

  // Starts the core with `next`, once the running one has ended. Does nothing after Stop.
  Result<void> Replace(const Planning& planning, const Config& next);

  // Starts a core that is down, without the inbounds that can't start.
  Result<void> StartWhatCan(const Planning& planning, Config next);

  // `started` is the outcome of Replace(next), and `leftOut` what `next` lacks already. If the core is down
  // now, looks for the inbounds that caused it, and starts the core without them.
  Result<void> StartWithoutCulprits(const Planning& planning, Config next, Result<void> started,
                                    RefusedInbounds leftOut);

  // For a core that is down because `stored` has failed with `failure`, whichever inbounds were left out.
  // While a list is on its way, starts it with all missing ones empty; otherwise, or if that fails, with the
  // last template that ran. If nothing can be read, so that `stored` is null, with what it served last.
  // Always fails, as what is stored doesn't run.
  tl::unexpected<Error> StartWithEarlier(const Planning& planning, const Config* stored,
                                         const Error& failure);

  // Leaves out of `next` what only it has and the running core couldn't start: `newcomers` are its new
  // inbounds, and its metrics if they are new. Returns what was left out.
  RefusedInbounds LeaveOutNewcomers(const Config& newcomers, Config& next) const;

 private:
  Result<void> stop(const Turn&, const Run& run);
  Result<void> start(const Turn& turn, const Planning& planning, Config next,
                     const std::shared_ptr<Roster>& served);
  std::shared_ptr<Run> begin(const Turn&, const Config& next, const std::shared_ptr<Roster>& served);
  void leaveOutUnbindable(Config& next, RefusedInbounds& leftOut) const;
  RefusedInbounds findUnstartable(const Config& next, std::span<const InboundConfig> newcomers) const;

  const Sources sources_;
  const Hooks hooks_;
  Guarded<BalancerOverrides, RankedMutex<LockRank::CoreRestart>> restart_;
  std::atomic<bool> isStopped_ = false;
};

// Tests a whole configuration with the loader. The panel writes the logs, so one that can't be written is no
// fault.
Result<void> TestWhole(Loader& loader, const Config& config);

}  // namespace core
