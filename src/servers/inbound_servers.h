// Runs the panel's own servers of one protocol, and keeps them in step with the inbounds. Each protocol
// derives a class from this one, and says how a server is started, changed and stopped.
//
//   TRY(servers.Follow(inbound.Id, readIt));  // after each change of the inbound
//   TRY(servers.FollowAll(readAll));  // every 5 s
//
// Thread-safe. Calls wait for each other and for the servers, which may take seconds.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <span>

#include "base/logging/logger.h"
#include "base/mutex.h"
#include "base/result.h"
#include "base/threads/ranked_mutex.h"
#include "servers/protocol_servers.h"

namespace servers {

// An Instance is what an inbound is to run with. It has the inbound's `Id`, `Tag` and `Port`, and as `Fault`
// why it can't be served, or "".
template <class Instance, class Server>
class InboundServers : public ProtocolServers {
 public:
  // Returns the inbounds that are to be served. It runs when no other change is under way, so an older answer
  // never replaces a newer one.
  using Read = std::function<Result<std::vector<Instance>>()>;

  // Serves one inbound as `read` returns it: starts its server, changes it while it runs, or replaces it if
  // the change requires that. Stops it if `read` returns none. A failure is also logged, once until it
  // changes.
  Result<void> Follow(std::int64_t inboundId, const Read& read) {
    const LockGuard lock(mutex_);
    if (ended_) return {};
    const std::vector<Instance> instances = TRY(read());
    if (!instances.empty()) return ensure(instances.front());
    remove(inboundId);
    return {};
  }

  // Makes what `read` returns the only inbounds that are served. Failures to serve one are only logged.
  Result<void> FollowAll(const Read& read) {
    const LockGuard lock(mutex_);
    if (!ended_) reconcile(TRY(read()));
    return {};
  }

  void StopAll() override {
    const LockGuard lock(mutex_);
    stopAll();
  }

  // Follow and FollowAll do nothing from then on.
  void End() override {
    const LockGuard lock(mutex_);
    ended_ = true;
    stopAll();
  }

  // Waits for nothing.
  bool HasRunning() const { return running_ > 0; }

  std::vector<UnservedInbound> Unserved() const override {
    const LockGuard lock(stateMutex_);
    std::vector<UnservedInbound> unserved;
    for (const auto& [id, failure] : failures_)
      unserved.push_back(
          {failure.Tag, ports_.contains(id) ? earlierSettings + failure.Reason : failure.Reason});
    return unserved;
  }

  bool HoldsPort(std::int64_t inboundId, std::int64_t port) const override {
    const LockGuard lock(stateMutex_);
    const auto held = ports_.find(inboundId);
    return held != ports_.end() && held->second == port;
  }

 protected:
  InboundServers() = default;
  ~InboundServers() = default;
  InboundServers(const InboundServers&) = delete;

  virtual Result<std::unique_ptr<Server>> start(const Instance& instance) REQUIRES(mutex_) = 0;

  // Applies the instance to the running server. Returns false if only a new server can take it. If it fails,
  // the server runs on as it is.
  virtual Result<bool> update(Server& server, const Instance& instance) REQUIRES(mutex_) = 0;

  // Comes before the server is destroyed. If it fails, the server is kept.
  virtual Result<void> stop(std::int64_t /*inboundId*/, Server& /*server*/) REQUIRES(mutex_) { return {}; }

  // Ends what a killed panel has left behind and is not wanted.
  virtual void removeLeftovers(const std::set<std::int64_t>& /*wanted*/) REQUIRES(mutex_) {}

  // Returns a line for the log, or "" for none.
  virtual std::string describeFailure(const Instance& instance, const std::string& reason) const = 0;

  // Returns a line for the log, or "" for none.
  virtual std::string describeRemoval(std::int64_t /*inboundId*/, const Server& /*server*/) const {
    return "";
  }

  using Running = std::map<std::int64_t, std::unique_ptr<Server>>;  // by inbound id
  const Running& running() const REQUIRES(mutex_) { return servers_; }

  mutable RankedMutex<LockRank::ProtocolServers> mutex_;

 private:
  void reconcile(std::span<const Instance> instances) REQUIRES(mutex_) {
    std::set<std::int64_t> wanted;
    for (const Instance& instance : instances)
      if (instance.Fault.empty()) wanted.insert(instance.Id);
    removeLeftovers(wanted);
    for (auto server = servers_.begin(); server != servers_.end();) {
      const auto next = std::next(server);
      if (!wanted.contains(server->first)) removeServer(server);
      server = next;
    }
    forgetFailures([&](std::int64_t id) { return !std::ranges::count(instances, id, &Instance::Id); });
    for (const Instance& instance : instances) (void)ensure(instance);
  }

  void remove(std::int64_t inboundId) REQUIRES(mutex_) {
    if (const auto server = servers_.find(inboundId); server != servers_.end()) removeServer(server);
    forgetFailures([&](std::int64_t id) { return id == inboundId; });
  }

  Result<void> ensure(const Instance& instance) REQUIRES(mutex_) {
    Result<void> applied = apply(instance);
    if (applied) noteSuccess(instance);
    else if (noteFailure(instance, applied.error().Text))
      if (const std::string line = describeFailure(instance, applied.error().Text); !line.empty())
        logger::Warning("{}", line);
    return applied;
  }

  void noteSuccess(const Instance& instance) {
    const LockGuard lock(stateMutex_);
    failures_.erase(instance.Id);
    ports_[instance.Id] = instance.Port;
  }

  // Returns whether it is another failure than the last.
  bool noteFailure(const Instance& instance, const std::string& reason) {
    const LockGuard lock(stateMutex_);
    const UnservedInbound last = std::exchange(failures_[instance.Id], {instance.Tag, reason});
    return last.Reason != reason;
  }

  void forgetFailures(const std::function<bool(std::int64_t inboundId)>& selects) {
    const LockGuard lock(stateMutex_);
    std::erase_if(failures_, [&](const auto& failure) { return selects(failure.first); });
  }

  Result<void> apply(const Instance& instance) REQUIRES(mutex_) {
    if (const auto known = servers_.find(instance.Id); known != servers_.end()) {
      if (instance.Fault.empty() && TRY(update(*known->second, instance))) return {};
      TRY(stopServer(known));
    }
    if (!instance.Fault.empty()) return Fail("{}", instance.Fault);
    servers_[instance.Id] = TRY(start(instance));
    running_ = servers_.size();
    return {};
  }

  void stopAll() REQUIRES(mutex_) {
    for (auto server = servers_.begin(); server != servers_.end();) {
      const std::int64_t id = server->first;
      logger::WarnIfFailed(stopServer(server++), "stopping inbound {} on shutdown", id);
    }
  }

  void removeServer(typename Running::iterator server) REQUIRES(mutex_) {
    const std::int64_t id = server->first;
    const std::string line = describeRemoval(id, *server->second);
    if (const auto stopped = stopServer(server); !stopped)
      logger::Warning("stopping removed inbound {}: {}", id, stopped.error().Text);
    else if (!line.empty()) logger::Info("{}", line);
  }

  Result<void> stopServer(typename Running::iterator server) REQUIRES(mutex_) {
    const std::int64_t id = server->first;
    TRY(stop(id, *server->second));
    servers_.erase(server);
    running_ = servers_.size();
    const LockGuard lock(stateMutex_);
    ports_.erase(id);
    return {};
  }

  // A wanted inbound has a server, a failure, or both: then the server runs on with its earlier settings.
  // `ports_` has an entry for each server, for those who can't wait for `mutex_`.
  Running servers_ GUARDED_BY(mutex_);
  std::atomic<std::size_t> running_ = 0;
  bool ended_ GUARDED_BY(mutex_) = false;

  static constexpr const char* earlierSettings = "runs with its earlier settings: ";

  mutable Mutex stateMutex_;
  std::map<std::int64_t, UnservedInbound> failures_ GUARDED_BY(stateMutex_);  // the last, by inbound id
  std::map<std::int64_t, std::int64_t> ports_ GUARDED_BY(stateMutex_);  // of the servers, by inbound id
};

}  // namespace servers
