#include "nodes/sync/job.h"

#include "base/logging/logger.h"
#include "base/threads/errand.h"
#include "base/time/time.h"
#include "store/nodes/rows.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

constexpr int mostWorkers = 32;
constexpr int mostCallers = 32;
constexpr auto patience = 4s;
constexpr UnixMs onlineWindow = 20'000;
// Addresses are exchanged at every second run, and totals are pushed at every sixth. Runs come a little early
// or late.
constexpr auto ipsPeriod = 9s;
constexpr auto globalsPeriod = 29s;

bool isServed(const Node& node) { return node.Enable && node.Status == "online"; }

// Returns whether the period is over, and begins the next one.
bool isDue(std::map<std::int64_t, UnixMs>& times, std::int64_t nodeId, UnixMs now,
           std::chrono::milliseconds period) {
  UnixMs& last = times[nodeId];
  if (!IsDue(now, last + period.count(), period)) return false;
  last = now;
  return true;
}

}  // namespace

// A node is idle, waits for a worker, or is being synchronized by one. It is in `busy_` until that is over,
// so a slow one never waits twice. Workers start as nodes begin to wait, and end when none does.

std::optional<NodeTrafficNews> NodeTrafficSyncJob::Run(const Context& context) {
  const auto nodes = store::GetNodes(sources_.Database);
  if (!nodes) {
    logger::Warning("node traffic sync: load nodes failed: {}", nodes.error().Text);
    return std::nullopt;
  }
  sources_.Online.RetainNodeOnlineClients([&](std::int64_t id) {
    const auto node = std::ranges::find(*nodes, id, &Node::Id);
    return node != nodes->end() && isServed(*node);
  });
  if (nodes->empty()) return std::nullopt;

  const std::vector<std::int64_t> begun = begin(*nodes);
  NodeSync::Outcome outcome;
  {
    const auto stop = context.OnCancel([this] {
      const LockGuard lock(mutex_);
      done_.notify_all();
    });
    UniqueLock lock(mutex_);
    done_.wait_for(lock, patience, [&] {
      return context.Ended() ||
             std::ranges::none_of(begun, [&](auto id) REQUIRES(mutex_) { return busy_.contains(id); });
    });
    outcome = std::exchange(outcome_, {});
  }
  if (context.Ended()) return std::nullopt;
  enforceLimits();
  sources_.Online.RefreshLocalOnline({}, {}, clock_(), onlineWindow);
  if (outcome.IsVisible) notifyPages_(changes::Stale::Inbounds);
  return NodeTrafficNews{.ActiveEmails = std::move(outcome.ActiveEmails), .Speeds = takeSpeeds()};
}

// Returns the nodes whose synchronization has begun.
std::vector<std::int64_t> NodeTrafficSyncJob::begin(const std::vector<Node>& nodes) {
  const UnixMs now = clock_();
  std::vector<std::int64_t> begun;
  const LockGuard lock(mutex_);
  for (const Node& node : nodes) {
    if (!isServed(node)) expected_.erase(node.Id);
    if (!isServed(node) || !busy_.insert(node.Id).second) continue;
    waiting_.push_back({node.Id,
                        {.ClientIps = isDue(ipsExchangedAt_, node.Id, now, ipsPeriod),
                         .GlobalTraffic = isDue(globalsPushedAt_, node.Id, now, globalsPeriod)}});
    begun.push_back(node.Id);
  }
  const std::size_t wanted = std::min<std::size_t>(waiting_.size(), std::max(mostWorkers - workers_, 0));
  for (std::size_t i = 0; i < wanted; ++i)
    tasks_.Start("node-traffic-sync", [this](const Context& life) { work(life); });
  return begun;
}

void NodeTrafficSyncJob::work(const Context& context) {
  UniqueLock lock(mutex_);
  ++workers_;
  while (!waiting_.empty()) {
    const Turn turn = waiting_.front();
    waiting_.pop_front();
    lock.unlock();
    const NodeSync::Outcome outcome = synchronize(context, turn);
    lock.lock();
    busy_.erase(turn.NodeId);
    if (outcome.IsMerged) expected_.erase(turn.NodeId);
    outcome_.IsVisible |= outcome.IsVisible;
    std::ranges::copy(outcome.ActiveEmails, std::back_inserter(outcome_.ActiveEmails));
    done_.notify_all();
  }
  --workers_;
}

// What a slow node answers is of no use after an import, and its successor in the new database waits for the
// turn.
NodeSync::Outcome NodeTrafficSyncJob::synchronize(const Context& context, const Turn& turn) {
  const Context basis = sources_.Database.UntilReplaced();
  const Errand errand(basis);
  const Context either = context.WithCancel();
  const auto watch = basis.OnCancel([&] { either.Cancel(); });
  return sources_.Sync.Run(either, turn.NodeId, turn.Due);
}

void NodeTrafficSyncJob::ExpectReports() {
  const auto nodes = store::GetNodes(sources_.Database);
  const LockGuard lock(mutex_);
  expectedUntil_ = std::chrono::steady_clock::now() + 14s;
  for (const Node& node : nodes.value_or(std::vector<Node>()))
    if (isServed(node)) expected_.insert(node.Id);
}

bool NodeTrafficSyncJob::AwaitReports(const Context& context) {
  const auto watch = context.OnCancel([this] {
    const LockGuard lock(mutex_);
    done_.notify_all();
  });
  UniqueLock lock(mutex_);
  if (callers_ == mostCallers) return false;
  ++callers_;
  while (!hasReports() && !context.Ended()) done_.wait_until(lock, expectedUntil_);  // which may move
  --callers_;
  return !context.Ended();
}

bool NodeTrafficSyncJob::HasReports() {
  const LockGuard lock(mutex_);
  return hasReports();
}

bool NodeTrafficSyncJob::hasReports() const {
  return expected_.empty() || std::chrono::steady_clock::now() >= expectedUntil_;
}

void NodeTrafficSyncJob::WaitUntilIdle() {
  UniqueLock lock(mutex_);
  done_.wait(lock, [this]() REQUIRES(mutex_) { return busy_.empty(); });
}

// The open connections of disabled clients are closed by the job that reads the core's counters.
void NodeTrafficSyncJob::enforceLimits() {
  const auto charged = sources_.Charge.AddTraffic({}, {});
  if (!charged) logger::Warning("node traffic sync: depletion check failed: {}", charged.error().Text);
  else if (charged->ClientsDisabled) notifyPages_(changes::Stale::Inbounds);
}

std::optional<std::vector<core::Traffic>> NodeTrafficSyncJob::takeSpeeds() {
  const auto totals = store::GetNodeInboundTrafficTotals(sources_.Database);
  return totals ? std::optional(speeds_.Update(*totals, clock_())) : std::nullopt;
}

}  // namespace nodes
