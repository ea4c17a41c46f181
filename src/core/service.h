// The panel's only interface to its core: starts, restarts and stops it, keeps it in sync with the stored
// configuration, and reads its counters and state.
//
//   if (const auto done = xray.RestartXray(Force::No); !done) xray.SetToNeedRestart();
//
// Thread-safe. RestartXray and the opening and closing of bridges are serialized and run the loader, which
// may take seconds. StopXray and OverrideBalancer wait only while the core itself is being changed. Never
// call any of these, or AddInbound, inside a write. The destructor stops the core.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "base/ranked_mutex.h"
#include "core/live/notes.h"
#include "core/live/overrides.h"
#include "core/live/tuic_relays.h"
#include "core/program/loader.h"
#include "core/program/process.h"
#include "core/readings/online.h"
#include "core/readings/traffic.h"
#include "core/troubles.h"

namespace core {

enum class Force { No, Yes };

struct BalancerStatus {
  std::string Tag;
  bool Running = false;
  std::string Override;
  std::vector<std::string> Selected;

  static std::span<const Field> Fields();
};

// What the status page shows of the core.
struct Health {
  bool Serves = false;  // it runs and has come up

  // Why the core is down, from a crash or a failed start until a later start succeeds. "" after StopXray.
  std::string Failure;

  std::string HeldBack;  // see GetHeldBackConfig

  // The inbounds that are stored and enabled, but not served. The metrics page is listed as "metrics".
  RefusedInbounds LeftOut;
};

class XrayService {
 public:
  struct Hooks {
    // Builds the configuration from what is stored.
    std::function<Result<Config>()> GetXrayConfig;

    // Like GetXrayConfig, with another template than the stored one.
    std::function<Result<Config>(const std::string& configTemplate)> GetConfigWith =
        [](const std::string&) -> Result<Config> { return Fail("there is no other template"); };

    // Whether to restart the core when clients are removed that may be connected: nothing else closes their
    // connections.
    std::function<Result<bool>()> RestartXrayOnClientDisable;

    // Called when the core exits unexpectedly. Must not block.
    std::function<void(const Error&)> Crashed;
  };
  XrayService(const Environment& environment, Loader& loader, TuicRelays& relays, Hooks hooks);
  ~XrayService();

  // Brings the core in sync with the stored configuration: does nothing, changes it live, or restarts it.
  // Force::Yes always restarts it, and is the only way to start it after StopXray.
  //
  // An inbound that doesn't run yet and can't start is left out, which is no failure. If anything else
  // wouldn't start, the call fails and the configuration is held back: a running core keeps the one that it
  // has, and one that is down is started with the last template that ran. Either way it serves only the
  // clients that are still stored and enabled. ApplyPendingRestart keeps trying the whole configuration.
  Result<void> RestartXray(Force force);

  // Stops the core until a forced restart. Fails with XrayNotRunning if it isn't running.
  Result<void> StopXray();

  // Schedules RestartXray(Force::No) for the next ApplyPendingRestart. If a direct call of
  // RestartXray comes first, it restarts the core even if the configuration is unchanged. Never blocks.
  void SetToNeedRestart() { restartPending_ = true; }

  // Like SetToNeedRestart, but has no effect on direct calls of RestartXray.
  void SetToNeedReconcile() { reconcilePending_ = true; }

  // Call it after clients or inbounds were removed live, which leaves their connections open. Schedules the
  // restart that closes them, if the operator wants it.
  void CutConnections();

  // These emails may be given to other clients from now on. Until it restarts, the core counts the
  // connections that are open under them for the new ones, so the next CutConnections closes them in any
  // case.
  void FreeEmails(const std::vector<std::string>& emails);

  // Clears the flag of SetToNeedRestart, and returns whether it was set.
  bool IsNeedRestartAndSetFalse() { return restartPending_.exchange(false); }

  // Calls RestartXray(Force::No) if it was scheduled, and at growing intervals after it has failed or left an
  // inbound out. A job runs this every 30 s.
  void ApplyPendingRestart();

  // Schedules FollowRelays. Never blocks.
  void SetRelaysChanged() { relaysPending_ = true; }

  // If it was scheduled, replaces the relays of the running core whose accounts have changed, so that new
  // clients of the panel's own protocol servers get in without waiting for ApplyPendingRestart. Leaves
  // everything else as it is, never restarts the core, and does nothing while it needs another routing. A job
  // runs this every second.
  void FollowRelays();

  bool IsXrayRunning() const;

  // Whether the core is down although StopXray wasn't called.
  bool DidXrayCrash() const;

  // Returns why the latest core couldn't be started or crashed, or nullopt.
  std::optional<Error> GetXrayErr() const;

  // Returns the output that explains why the core is down, or "" while it runs.
  std::string GetXrayResult() const;

  // Returns why the stored configuration is held back, or "" if it isn't.
  std::string GetHeldBackConfig() const;

  Health GetHealth() const;

  // Returns "Unknown" until a core has been started.
  std::string GetXrayVersion() const;

  // Returns 0 while the core isn't running.
  std::int64_t GetXrayAPIPort() const;

  // Returns the running or most recent process, or null before the first start.
  std::shared_ptr<Process> CurrentProcess() const;

  // Live changes, to be made right after they were stored. They are serialized, and fail with "local xray is
  // not running" if the core is down. After one has timed out or lost the connection, the following ones fail
  // immediately until the next RestartXray, which is scheduled and makes up for them. If the core refuses
  // an inbound or its port is taken, nothing changes: the inbound that it was to replace runs on.
  Result<void> AddInbound(const InboundConfig& inbound);
  Result<void> ReplaceInbound(const std::string& oldTag, const InboundConfig& inbound);
  Result<void> DelInbound(const std::string& tag);
  Result<void> AddUser(const std::string& protocol, const std::string& tag, const json::object& user);
  Result<void> RemoveUser(const std::string& tag, const std::string& email);

  // Reads the core's counters and returns the traffic since the previous call. The traffic to charge is in
  // Counters().Unbooked().
  Result<CoreTraffic> GetXrayTraffic();

  TrafficCounters& Counters() { return counters_; }

  OnlineClients& Online() { return online_; }

  // Returns nullopt if the core isn't running, or is too old to report who is online.
  Result<std::optional<std::vector<OnlineUser>>> GetOnlineUsers();

  // Returns one row for each tag. Running is false if the core is down or can't report on that balancer.
  Result<std::vector<BalancerStatus>> GetBalancersStatus(const std::vector<std::string>& tags);

  // Forces a balancer to use one outbound or balancer until the core restarts. An empty `target` clears the
  // override.
  Result<void> OverrideBalancer(const std::string& tag, const std::string& target);

  Result<RouteTestResult> TestRoute(const RouteTestRequest& request);

  // Opens a temporary bridge to an outbound or balancer of the running core, and calls `work` with its SOCKS
  // URL, or with "" if it can't be opened. The bridge is closed when `work` returns.
  void WithOutboundBridge(std::int64_t nodeId, const std::string& outboundTag,
                          const std::function<void(const std::string& proxyUrl)>& work);

 private:
  // One run of the core, and the state that ends with it.
  struct Run {
    explicit Run(std::shared_ptr<core::Process> process) : Process(std::move(process)) {}

    const std::shared_ptr<core::Process> Process;
    std::shared_ptr<CoreApi> Api;  // null without an API port
    LiveNotes Notes;
    std::atomic<bool> TellsOnline = false;  // this core has reported online users
    std::atomic<bool> LacksOnline = false;  // this core can't report online users
    std::atomic<bool> Silent = false;  // a live change timed out or lost the connection
    std::map<std::string, json::object> BridgeRules;  // by inbound tag; under planning_
  };

  std::shared_ptr<Run> current() const;

  // Returns null while the core isn't running.
  std::shared_ptr<Run> running() const;

  Result<std::shared_ptr<Run>> reachable() const;

  // Parts of RestartXray, under planning_.
  struct Update {
    Run& Of;
    const LiveChanges& Changes;
    const Config& Next;
    LiveChanges::Drift Drift;
  };
  enum class Urge { IfNeeded, EvenIfUnchanged, Always };  // when to restart the core
  enum class Outcome { InStep, NeedsRestart };
  Result<void> bringInStep(Urge urge);
  Result<void> reconcile(Run& run, const LiveChanges& changes, Result<Config> stored, Urge urge);
  Result<void> applyOrRestart(const Update& update, Urge urge);
  Result<Outcome> keepInStep(const Update& update, Urge urge);
  Result<Outcome> tryHotApply(const Update& update);
  Result<void> checkBinds(const Update& update);
  Result<void> test(const Config& next);
  Result<void> testConfig(const Config& next);
  bool closesConnections() const;
  bool restartToDropClients(const Update& update, const HotDiff& plan) const;

  Result<void> followRelays();  // under planning_

  // Parts of RestartXray for a configuration that is refused, under planning_.
  RefusedInbounds leaveOutNewcomers(const Update& update, Config& next);
  RefusedInbounds findUnstartable(const Config& next, std::span<const InboundConfig> newcomers) const;
  Result<void> startWhatCan(Config next);
  Result<void> startWithoutCulprits(Config next, Result<void> started, RefusedInbounds leftOut);
  Result<void> startWithEarlier(const Result<Config>& stored, const Error& failure);
  Result<void> startWithFile();
  void followClients(Run& run, const LiveChanges& changes, const Config& next);
  void rememberTemplate(const Config& running) const;

  tl::unexpected<Error> refuse(const std::vector<std::string>& reasons) const;

  // Parts of RestartXray that also lock restart_.
  Result<void> keepRelays(Run& run, const Config& config);
  Result<Outcome> apply(const Update& update, HotDiff plan, BuiltPieces built);
  Result<void> replace(const Config& next);

  // Under restart_.
  Result<void> stop(const Run& run);
  Result<void> start(const Config& next);
  std::shared_ptr<Run> begin(const Config& next);

  Result<void> readCounters(CoreApi& api, std::chrono::milliseconds patience);

  struct Bridge {
    std::shared_ptr<Run> To;
    std::string Tag;
    std::string ProxyUrl;
  };
  Result<Bridge> openBridge(std::int64_t nodeId, const std::string& outboundTag);
  void closeBridge(const Bridge& bridge);
  Result<void> loadBridges(Run& run);
  void restoreRouting(Run& run);

  using Call = std::function<Result<void>(CoreApi&)>;
  Result<void> change(const LiveSubject& subject, const LiveNote& wanted, const Call& call);
  Result<Built> buildInbound(const InboundConfig& inbound);
  Result<void> addBuilt(const InboundConfig& inbound, const Built& built);
  Result<void> removeInbound(const std::string& tag, const LiveNote& note);

  const Environment& environment_;
  Loader& loader_;
  TuicRelays& relays_;
  const Hooks hooks_;

  // Lock planning_ before restart_. The loader may run under planning_, but never under restart_.
  RankedMutex<LockRank::CorePlanning> planning_;  // serializes deciding what the core should run
  RankedMutex<LockRank::CoreRestart> restart_;  // serializes starts, stops and reconfigurations

  std::atomic<bool> restarting_ = false;
  std::atomic<bool> starting_ = false;  // an exit is not reported as a crash while this is set
  std::atomic<bool> restartPending_ = false;
  std::atomic<bool> reconcilePending_ = false;
  std::atomic<bool> relaysPending_ = false;
  std::chrono::steady_clock::time_point nextFollowing_;  // of relays; under planning_
  std::atomic<bool> manuallyStopped_ = false;
  BalancerOverrides overrides_;  // under restart_

  // A template that passed the core's check and still ended a start. Only a forced restart tries it again, as
  // each try cuts all connections. Under planning_.
  struct Unstartable {
    std::string Template;
    std::string Reason;
  };
  std::optional<Unstartable> unstartable_;

  Troubles troubles_;

  mutable std::mutex state_;  // guards run_
  std::shared_ptr<Run> run_;

  RankedMutex<LockRank::CoreLiveChange> change_;  // serializes live changes

  // Held from querying the counters until the result is in counters_.
  RankedMutex<LockRank::CoreCounterRead, std::timed_mutex> read_;
  TrafficCounters counters_;
  OnlineClients online_;
};

}  // namespace core
