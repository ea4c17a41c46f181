// The panel's interface to its core: keeps it in sync with the stored configuration, tells how it is, and
// hands out what changes and reads it.
//
//   if (!xray.Live().AddUser("vless", inbound.Id, user)) xray.MayLack("client ann");
//
// What the core may lack is on one list with its reasons (owed.h), which PayDebts works off. RestartXray
// decides how: with nothing, live changes or a restart, which the log explains.
//
// Thread-safe. Calls of RestartXray are serialized and run the loader, which may take seconds. StopXray and
// OverrideBalancer wait only while the core itself is being changed. Never call any of these inside a write,
// nor a live change, except for ChangeUsers and DelInbound in Write::OnCommit. The destructor stops the core.
#pragma once

#include "core/live_update.h"

namespace core {

enum class Force { No, Yes };

// What the status page shows of the core.
struct Health {
  bool Serves = false;  // it runs and has come up

  // Why the core is down, from a crash or a failed start until a later start succeeds. "" after StopXray.
  std::string Failure;

  std::string HeldBack;  // see GetHeldBackConfig

  // The inbounds that are stored and enabled, but not served. The metrics page is listed as "metrics".
  RefusedInbounds LeftOut;

  // The outbounds that are left out or missing, see Config.
  RefusedOutbounds LeftOutOutbounds;
};

class XrayService {
 public:
  struct Hooks {
    // Builds the configuration from what is stored.
    std::function<Result<Config>()> GetXrayConfig;

    // Like GetXrayConfig, with another template than the stored one.
    std::function<Result<Config>(const std::string& configTemplate)> GetConfigWith =
        [](const std::string&) -> Result<Config> { return Fail("there is no other template"); };

    // Whether the panel fetches what the core lacks by its own words. It then calls RestartXray again.
    std::function<bool(const std::string& complaint)> IsOnItsWay = [](auto&) { return false; };

    // Returns the ids of the traffic rows of those clients that have one.
    std::function<Result<People>(const std::vector<std::string>& emails)> FindPeople =
        [](auto&) -> Result<People> { return People(); };

    // Whether to end the connections of clients that are disabled or removed.
    std::function<Result<bool>()> RestartXrayOnClientDisable;

    // Tells the operator what a client did to others. Must not block.
    std::function<void(const std::string& email, const std::string& what)> Tell = [](auto&, auto&) {};

    // Returns the machine's memory in use and altogether, in bytes.
    std::function<std::pair<std::int64_t, std::int64_t>()> GetMemory = [] { return std::pair(0, 1); };

    // See LiveCore::Sources.
    std::function<std::pair<std::int64_t, std::int64_t>()> GetProcessorTimes = [] { return std::pair(0, 0); };

    // Called before a core starts, and so before it reads its certificates.
    std::function<void()> Starting = [] {};

    // Called when the core exits unexpectedly. Must not block.
    std::function<void(const Error&)> Crashed;
  };
  XrayService(const Environment& environment, Loader& loader, Hooks hooks);
  ~XrayService();

  // Brings the core in sync with the stored configuration: does nothing, changes it live, or restarts it if
  // that takes a restart; NeedsRestart (live/diff.h) lists what does. Force::Yes always restarts it, and is
  // the only way to start it after StopXray.
  //
  // An inbound that doesn't run yet and can't start is left out, which is no failure. Nor is it one if lists
  // are on their way to a core that runs without them: it follows all else until they are there. If anything
  // else wouldn't start, the call fails and the configuration is held back: a running core keeps the one that
  // it has, and one that is down is started with the last template that ran. Each serves only the clients
  // that are still stored and enabled. PayDebts keeps trying the whole configuration.
  Result<void> RestartXray(Force force);

  // For somebody who has stored something and waits for the outcome: like RestartXray(Force::No), but a core
  // that hangs or is down gets `what` a moment later, which is no failure.
  Result<void> CatchUp(const std::string& what);

  // Stops the core until a forced restart. Fails with XrayNotRunning if it isn't running.
  Result<void> StopXray();

  // Records that the core may lack something that is stored. PayDebts compares it with what is stored within
  // half a minute, or at once if that is asked for or the core is down. Never blocks.
  void MayLack(const std::string& what, Haste haste = Haste::Soon);

  // Ends the connections of those who have left the core, and does what else is due. A job runs this every
  // second. Pay::All also does what can wait, and waits for what another thread is doing.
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

  // Returns the running or most recent process, or null before the first start.
  std::shared_ptr<Process> CurrentProcess() const;

  // For what the running core is asked directly; see queries.h and bridges.h.
  const LatestRun& Latest() const { return latest_; }

  // For live changes, to be made right after they were stored.
  LiveCore& Live() { return live_; }

  // Reads the core's counters and returns the traffic since the previous call. Counters().Collect() has the
  // traffic to charge.
  Result<CoreTraffic> GetXrayTraffic();

  // Like GetXrayTraffic, but leaves the news to its next call.
  Result<void> ReadCounters();

  TrafficCounters& Counters() { return counters_; }

  OnlineClients& Online() { return online_; }

  // Forces a balancer to use one outbound or balancer until the core restarts. An empty `target` clears the
  // override.
  Result<void> OverrideBalancer(const std::string& tag, const std::string& target);

 private:
  void tellOfFailedStart(const Error& failure);
  Result<void> bringInStep(const Planning& planning, const std::string& whyRestart);
  Result<void> judgeLists(const Run& run, const Config& next) const;
  bool lacksOnlyLists(const Error& failure) const;
  Result<void> serveUnread(const Planning& planning, const Error& unread);
  Result<void> reconcile(const Planning& planning, Run& run, const LiveChanges& changes, Config& next,
                         const std::string& whyRestart);
  Result<void> applyOrRestart(const Planning& planning, const Update& update, const std::string& whyRestart);
  Result<void> applyLive(const Planning& planning, const Update& update);
  Result<void> checkBinds(const Update& update);
  Result<void> testConfig(const Config& next) const;
  tl::unexpected<Error> refuse(const std::vector<std::string>& reasons) const;
  void followClients(const Planning& planning, Run& run, const LiveChanges& changes, const Config& next);
  void remember(const Planning& planning, const std::shared_ptr<const Config>& running);

  const Environment& environment_;
  Loader& loader_;
  const Hooks hooks_;
  GuardedPlans plans_;
  LatestRun latest_;
  TrafficCounters counters_;
  OnlineClients online_;
  Troubles troubles_;
  Owed owed_;
  LastServed lastServed_;
  LiveCore live_;
  Starter starter_;
  LiveUpdater updater_;
};

}  // namespace core
