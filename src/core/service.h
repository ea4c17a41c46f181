// The panel's only interface to its core: starts, restarts and stops it, keeps it in sync with the stored
// configuration, and reads its counters and state.
//
//   if (!xray.AddUser("vless", "in-443", user)) xray.MayLack("client ann");
//
// What the core may lack, and whose connections must end, is on one list with its reasons; PayDebts works it
// off. RestartXray decides how: with nothing, live changes or a restart, which the log explains.
//
// Thread-safe. Calls of RestartXray are serialized and run the loader, which may take seconds. StopXray and
// OverrideBalancer wait only while the core itself is being changed. Never call any of these, or AddInbound,
// inside a write. The destructor stops the core.
#pragma once

#include "base/guarded.h"
#include "core/live/overrides.h"
#include "core/live/server_relays.h"
#include "core/live_core.h"
#include "core/readings/online.h"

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

    // Whether to end the connections of clients that are disabled or removed.
    std::function<Result<bool>()> RestartXrayOnClientDisable;

    // Called when the core exits unexpectedly. Must not block.
    std::function<void(const Error&)> Crashed;
  };
  XrayService(const Environment& environment, Loader& loader, ServerRelays& relays, Hooks hooks);
  ~XrayService();

  // Brings the core in sync with the stored configuration: does nothing, changes it live, or restarts it if
  // that takes a restart. Force::Yes always restarts it, and is the only way to start it after StopXray.
  //
  // An inbound that doesn't run yet and can't start is left out, which is no failure. If anything else
  // wouldn't start, the call fails and the configuration is held back: a running core keeps the one that it
  // has, and one that is down is started with the last template that ran. Either way it serves only the
  // clients that are still stored and enabled. PayDebts keeps trying the whole configuration.
  Result<void> RestartXray(Force force);

  // For somebody who has stored something and waits for the outcome: like RestartXray(Force::No), but a core
  // that hangs or is down gets `what` a moment later, which is no failure.
  Result<void> CatchUp(const std::string& what);

  // Stops the core until a forced restart. Fails with XrayNotRunning if it isn't running.
  Result<void> StopXray();

  // The core may lack something that is stored. PayDebts compares it with what is stored within half a
  // minute, or at once if that is asked for or the core is down. Never blocks.
  void MayLack(const std::string& what, Haste haste = Haste::Soon);

  // The accounts of relays may have changed. PayDebts replaces these relays without a comparison of the whole
  // configuration, so that new clients of the panel's own protocol servers get in at once. Never blocks.
  void SetRelaysChanged() { owed_.Add(Debt::Relays, "the accounts of relays", {}); }

  // Ends the connections of those who have left the core, and does what else is due. A job runs this every
  // second. Pay::All also does what can wait.
  enum class Pay { WhatIsDue, All };
  void PayDebts(Pay pay = Pay::WhatIsDue);

  // What PayDebts has yet to do.
  Owed& Debts() { return owed_; }

  // Restarts a core that runs but has stopped answering. Waits up to 4 s for an answer. A job runs this every
  // few seconds.
  void CheckAnswer();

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

  // Live changes, to be made right after they were stored. See LiveCore.
  Result<void> AddInbound(const InboundConfig& inbound) { return live_.AddInbound(inbound); }
  Result<void> ReplaceInbound(const std::string& oldTag, const InboundConfig& inbound) {
    return live_.ReplaceInbound(oldTag, inbound);
  }
  Result<void> DelInbound(const std::string& tag) { return live_.DelInbound(tag); }
  Result<void> AddUser(const std::string& protocol, const std::string& tag, const json::object& user) {
    return live_.AddUser(protocol, tag, user);
  }
  Result<void> RemoveUser(const std::string& tag, const std::string& email) {
    return live_.RemoveUser(tag, email);
  }

  // Reads the core's counters and returns the traffic since the previous call. The traffic to charge is in
  // Counters().Unbooked().
  Result<CoreTraffic> GetXrayTraffic();

  // Like GetXrayTraffic, but leaves the news to its next call.
  Result<void> ReadCounters();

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

  // Opens a temporary bridge to an outbound of the running core, and calls `work` with its SOCKS URL, or with
  // "" if it can't be opened. The bridge is closed when `work` returns. For the tag of a balancer, it leads
  // to an outbound that the balancer would choose now.
  void WithOutboundBridge(const std::string& tag,
                          const std::function<void(const std::string& proxyUrl)>& work);

 private:
  // Parts of RestartXray, under planning_.
  struct Update {
    Run& Of;
    const LiveChanges& Changes;
    const Config& Next;
    Config Running;  // the recorded configuration with the live changes
  };

  // What brings the core in step.
  struct Way {
    enum class By { Nothing, LiveChanges, Restart } How = By::Restart;
    std::string Because = {};  // of a restart
    HotDiff Plan = {};
    BuiltPieces Built = {};
  };
  static Way restartBecause(std::string reason) { return {.Because = std::move(reason)}; }

  Result<void> bringInStep(const std::string& whyRestart);
  Result<void> reconcile(Run& run, const LiveChanges& changes, Result<Config> stored,
                         const std::string& whyRestart);
  Result<void> applyOrRestart(const Update& update, const std::string& whyRestart);
  Result<Way> choose(const Update& update);
  Result<Way> planChanges(const Update& update, HotDiff plan);
  Result<void> checkBinds(const Update& update);
  Result<void> test(const Config& next);
  Result<void> testConfig(const Config& next);
  void placePorts(Config& next);

  static void record(Run& run, Config config);

  void followRelays();
  Result<void> replaceRelays();  // under planning_

  // Parts of RestartXray for a configuration that is refused, under planning_.
  void leaveOutUnbindable(Config& next, RefusedInbounds& leftOut);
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
  Result<Way> apply(const Update& update, HotDiff plan, BuiltPieces built);
  Result<Way> applyOnce(const Update& update, HotDiff plan, BuiltPieces built);
  Result<void> replace(const Config& next);

  // Under restart_.
  Result<void> stop(const Run& run);
  Result<void> start(Config next, const std::shared_ptr<Roster>& served);
  std::shared_ptr<Run> begin(const Config& next, const std::shared_ptr<Roster>& served);

  const Environment& environment_;
  Loader& loader_;
  ServerRelays& relays_;
  const Hooks hooks_;

  // Held while it is decided what the core should run. The loader may run meanwhile.
  RankedMutex<LockRank::CorePlanning> planning_;

  // Held while the core is started, stopped or reconfigured, which may undo overrides. The loader never runs
  // meanwhile.
  Guarded<BalancerOverrides, RankedMutex<LockRank::CoreRestart>> restart_;

  LatestRun latest_;
  TrafficCounters counters_;
  OnlineClients online_;
  Troubles troubles_;
  Owed owed_;
  LiveCore live_;
  std::atomic<bool> manuallyStopped_ = false;
  std::atomic<int> missedAnswers_ = 0;
  std::atomic<std::chrono::steady_clock::time_point> relaysRestUntil_{};

  // The ports of the core's API and of its metrics if another program has those that they should get.
  struct MovedPort {
    std::int64_t Wanted = 0;
    std::int64_t Taken = 0;
  };
  struct MovedPorts {
    MovedPort Api;
    MovedPort Metrics;
  };
  Guarded<MovedPorts> movedPorts_;

  // A template that passed the core's check and still ended a start. Only a forced restart tries it again, as
  // each try cuts all connections.
  struct Unstartable {
    std::string Template;
    std::string Reason;
  };
  Guarded<std::optional<Unstartable>> unstartable_;
};

}  // namespace core
