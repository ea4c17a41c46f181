// The panel's one entry to its core: starts, restarts and stops it, keeps it in step with what is stored, and
// passes on what it counts and knows.
//
//   if (const auto done = xray.RestartXray(Force::No); !done) xray.SetToNeedRestart();
//
// Any thread may call it. Restarts and bridges take turns and run the core's loader, which may take seconds;
// stopping and forcing a balancer wait only while the core itself is being changed. Never call those inside a
// write. The core ends with this object.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "core/live/notes.h"
#include "core/live/overrides.h"
#include "core/live/tuic_relays.h"
#include "core/program/loader.h"
#include "core/program/process.h"
#include "core/readings/online.h"
#include "core/readings/traffic.h"

namespace core {

enum class Force { No, Yes };

struct BalancerStatus {
  std::string Tag;
  bool Running = false;
  std::string Override;
  std::vector<std::string> Selected;

  static std::span<const Field> Fields();
};

class XrayService {
 public:
  // What it asks of the rooms above.
  struct Hooks {
    std::function<Result<Config>()> GetXrayConfig;  // what is stored, made into a configuration
    std::function<Result<bool>()> RestartXrayOnClientDisable;
    std::function<void(const Error&)> Crashed;  // must not wait
  };
  XrayService(const Environment& environment, Loader& loader, TuicRelays& relays, Hooks hooks);
  ~XrayService();

  // Brings the core in step with the stored configuration: does nothing, changes it live, or restarts it.
  // With force it restarts, unless the core would refuse the configuration; then the old one runs on. After
  // StopXray only force starts it again.
  Result<void> RestartXray(Force force);
  Result<void> StopXray();

  // What couldn't be applied live is made up for within 30 s. These never wait.
  void SetToNeedRestart() { restartPending_ = true; }
  void SetToNeedReconcile() { reconcilePending_ = true; }
  bool IsNeedRestartAndSetFalse() { return restartPending_.exchange(false); }
  void ApplyPendingRestart();  // every 30 s

  bool IsXrayRunning() const;
  bool DidXrayCrash() const;  // it doesn't run, and nobody stopped it
  std::optional<Error> GetXrayErr() const;
  std::string GetXrayResult() const;
  std::string GetHeldBackConfig() const;  // why the stored configuration doesn't run, "" when it does
  std::string GetXrayVersion() const;
  std::int64_t GetXrayAPIPort() const;  // 0 while it doesn't run
  std::shared_ptr<Process> CurrentProcess() const;  // the running or last one; null before the first

  // Changes of the running core right after they were stored. They go one by one; each fails with
  // "local xray is not running" when there is nothing to change. Once the core has left one unanswered, the
  // others fail at once and are left to the next restart.
  Result<void> AddInbound(const InboundConfig& inbound);
  Result<void> DelInbound(const std::string& tag);
  Result<void> AddUser(const std::string& protocol, const std::string& tag, const json::object& user);
  Result<void> RemoveUser(const std::string& tag, const std::string& email);

  // Reads the core's counters and answers what is new; what to charge stands in Counters().
  Result<CoreTraffic> GetXrayTraffic();
  TrafficCounters& Counters() { return counters_; }

  OnlineClients& Online() { return online_; }
  // Absent when the core can't tell, and while it doesn't run.
  Result<std::optional<std::vector<OnlineUser>>> GetOnlineUsers();

  Result<std::vector<BalancerStatus>> GetBalancersStatus(const std::vector<std::string>& tags);
  Result<void> OverrideBalancer(const std::string& tag, const std::string& target);  // "" clears
  Result<RouteTestResult> TestRoute(const RouteTestRequest& request);

  // Lets the work reach the net through one outbound or balancer of the running core. It gets the address of
  // a proxy that is gone afterwards, or "" when there can be none.
  void WithOutboundBridge(std::int64_t nodeId, const std::string& outboundTag,
                          const std::function<void(const std::string& proxyUrl)>& work);

 private:
  // One run of the core with what belongs to it.
  struct Run {
    explicit Run(std::shared_ptr<core::Process> process) : Process(std::move(process)) {}

    const std::shared_ptr<core::Process> Process;
    std::shared_ptr<CoreApi> Api;  // null without an API port
    LiveNotes Notes;
    std::atomic<bool> TellsOnline = false;
    std::atomic<bool> LacksOnline = false;  // this core can't tell who is online
    std::atomic<bool> Silent = false;  // since a live change got no answer
    std::map<std::string, json::object> BridgeRules;  // by inbound tag; under planning_
  };

  std::shared_ptr<Run> current() const;
  std::shared_ptr<Run> running() const;  // null while the core doesn't run
  Result<std::shared_ptr<Run>> reachable() const;

  // Parts of RestartXray, under planning_.
  struct Update {
    Run& Of;
    const LiveChanges& Changes;
    const Config& Next;
    LiveChanges::Drift Drift;
  };
  enum class Outcome { InStep, NeedsRestart };
  Result<Outcome> keepInStep(const Update& update);
  Result<Outcome> tryHotApply(const Update& update);
  Result<void> checkBinds(const Update& update);
  Result<void> testConfig(const Config& next);
  Result<void> holdBack(const std::vector<std::string>& reasons);
  bool restartToDropClients(bool dropsClients) const;

  // These take restart_ too.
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

  const Environment& environment_;
  Loader& loader_;
  TuicRelays& relays_;
  const Hooks hooks_;

  // In this order. The loader runs under the first alone.
  std::mutex planning_;  // one at a time works out what the core shall run
  std::mutex restart_;  // one at a time starts, stops or changes it as a whole

  std::atomic<bool> restarting_ = false;
  std::atomic<bool> starting_ = false;  // an end is no crash yet
  std::atomic<bool> restartPending_ = false;
  std::atomic<bool> reconcilePending_ = false;
  std::atomic<bool> manuallyStopped_ = false;
  BalancerOverrides overrides_;  // under restart_

  mutable std::mutex state_;
  std::shared_ptr<Run> run_;
  std::string heldBack_;

  std::mutex change_;  // live changes go one by one
  std::timed_mutex read_;  // held from asking for the counters until they are taken in
  TrafficCounters counters_;
  OnlineClients online_;
};

}  // namespace core
