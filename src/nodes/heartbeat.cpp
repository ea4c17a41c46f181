#include "nodes/heartbeat.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "db/record.h"
#include "model/events.h"
#include "nodes/selection.h"
#include "store/nodes/pending.h"
#include "store/nodes/rows.h"

namespace nodes {
namespace {

constexpr int nodesAtOnce = 32;

Event eventOf(const char* type, const Node& node, const NodeHeartbeat& heartbeat) {
  return {.Type = type,
          .Source = node.Name.empty() ? fmt::format("node-{}", node.Id) : node.Name,
          .Data = NodeHealthData{.NodeId = node.Id,
                                 .LatencyMs = heartbeat.LatencyMs,
                                 .CpuPct = heartbeat.CpuPct,
                                 .MemPct = heartbeat.MemPct,
                                 .XrayState = heartbeat.XrayState,
                                 .XrayError = heartbeat.XrayError}};
}

// For the panel's log, which tells what happened while nobody looked.
void logTransition(const Event& event, const NodeHeartbeat& heartbeat) {
  if (event.Type == "node.up") return logger::Info("Node {} is back", event.Source);
  logger::Warning("Node {} is away: {}", event.Source, heartbeat.LastError);
}

// A core that was stopped on purpose, or restarts, is no news.
void logCore(const Node& before, const NodeHeartbeat& heartbeat) {
  const bool hadFailed = before.XrayState == "error";
  if (!hadFailed && heartbeat.XrayState == "error")
    logger::Warning("The core of node {} is down: {}", before.Name, heartbeat.XrayError);
  if (hadFailed && heartbeat.XrayState == "running")
    logger::Info("The core of node {} runs again", before.Name);
}

}  // namespace

// Storing ---------------------------------------------------------------------------------------------------

Result<void> Heartbeats::checkTwins(const NodeHeartbeat& heartbeat,
                                    const std::function<bool(std::int64_t nodeId)>& counts) const {
  if (heartbeat.Process.empty()) return {};
  const std::vector<Node> nodes = TRY(store::GetNodes(database_));
  const LockGuard lock(mutex_);
  for (const Node& node : nodes) {
    const auto process = processes_.find(node.Id);
    if (counts(node.Id) && process != processes_.end() && process->second == heartbeat.Process)
      return FailAt({"address", "taken", node.Name}, "this panel is node {} already", Quoted(node.Name));
  }
  return {};
}

Result<void> Heartbeats::CheckTwins(std::int64_t nodeId, const NodeHeartbeat& heartbeat) const {
  return checkTwins(heartbeat, [&](std::int64_t id) { return id != nodeId; });
}

void Heartbeats::NoteProcess(const NodeHeartbeat& heartbeat) {
  if (heartbeat.Process.empty()) return;
  const LockGuard lock(mutex_);
  processes_[heartbeat.Id] = heartbeat.Process;
}

void Heartbeats::SilenceTwin(std::int64_t nodeId, NodeHeartbeat& heartbeat) {
  NoteProcess(heartbeat);
  const auto checked = checkTwins(heartbeat, [&](std::int64_t id) { return id < nodeId; });
  if (!checked)
    heartbeat = {{.LastHeartbeat = heartbeat.LastHeartbeat, .LastError = checked.error().Text}, nodeId};
}

void Heartbeats::noteService(const NodeHeartbeat& heartbeat) {
  const LockGuard lock(mutex_);
  NodeService& service = services_[heartbeat.Id];
  const bool isOnline = heartbeat.Status == "online";
  // One that only refuses this panel's token serves its clients all the same.
  const bool isAlive = isOnline || (heartbeat.Fault && heartbeat.Fault->Field == "apiToken");
  service.Unanswered = isAlive ? 0 : service.Unanswered + 1;
  if (!isOnline) return;
  service.AnsweredAt = std::chrono::steady_clock::now();
  service.Stopped = heartbeat.XrayState == "running" ? 0 : service.Stopped + 1;
  service.LeftOut = heartbeat.LeftOut;
  service.BeyondIPs = heartbeat.BeyondIPs;
}

std::map<std::int64_t, NodeService> Heartbeats::Services() const {
  const LockGuard lock(mutex_);
  return services_;
}

// Whether the node has answered another probe since this one began, which has failed.
bool Heartbeats::isRefuted(const NodeHeartbeat& heartbeat) const {
  const LockGuard lock(mutex_);
  return heartbeat.Status != "online" && heartbeat.Began < services_.at(heartbeat.Id).AnsweredAt;
}

Result<void> Heartbeats::UpdateHeartbeat(const Node& probed, const NodeHeartbeat& heartbeat) {
  noteService(heartbeat);
  const auto before = writer_.Run([&](store::Write& write) -> Result<Node> {
    Node node = TRY(store::GetNode(write, probed.Id));
    write.MustLast = !heartbeat.Guid.empty() && heartbeat.Guid != node.Guid;
    if (HaveSameAddress(node, probed) && !isRefuted(heartbeat)) TRY(store::UpdateHeartbeat(write, heartbeat));
    return node;
  });
  if (!before && before.error().Is(db::NotFound)) return {};
  TRY(before);
  if (!HaveSameAddress(*before, probed)) return {};
  if (!heartbeat.Guid.empty()) {
    warnOnDuplicateGuid(heartbeat);
    // The Remote remembers what was pushed to the panel that was there before.
    if (!before->Guid.empty() && before->Guid != heartbeat.Guid) router_.InvalidateNode(probed.Id);
  }
  if (isUpdated(*before, heartbeat)) TRY(pushAgain(probed.Id));
  if (heartbeat.Status != "online") return {};
  const auto add = [&](const char* metric, double value) {
    history_.Append(NodeMetricKey(heartbeat.Id, metric), heartbeat.LastHeartbeat * 1000, value);
  };
  if (std::ranges::find(heartbeat.UnavailableMetrics, "cpu") == heartbeat.UnavailableMetrics.end())
    add("cpu", heartbeat.CpuPct);
  add("mem", heartbeat.MemPct);
  add("netUp", static_cast<double>(heartbeat.NetUp));
  add("netDown", static_cast<double>(heartbeat.NetDown));
  return {};
}

// Whether the node has another program than when it was last online.
bool Heartbeats::isUpdated(const Node& before, const NodeHeartbeat& heartbeat) {
  if (heartbeat.PanelVersion.empty()) return false;
  const LockGuard lock(mutex_);
  std::string& known = versions_[heartbeat.Id];
  const std::string last = std::exchange(known, heartbeat.PanelVersion);
  const std::string& earlier = last.empty() ? before.PanelVersion : last;
  return !earlier.empty() && earlier != heartbeat.PanelVersion;
}

// The node gets what its earlier program couldn't keep.
Result<void> Heartbeats::pushAgain(std::int64_t nodeId) {
  TRY(writer_.Run([&](store::Write& write) { return store::MarkNodeDirty(write, nodeId); }));
  router_.InvalidateNode(nodeId);
  return {};
}

void Heartbeats::warnOnDuplicateGuid(const NodeHeartbeat& heartbeat) {
  const bool isShared =
      store::HasOtherNodeWithGuid(database_, heartbeat.Id, heartbeat.Guid).value_or(false) ||
      settings_.GetPanelGuid().value_or("") == heartbeat.Guid;
  {
    const LockGuard lock(mutex_);
    if (!isShared) warnedGuids_.erase(heartbeat.Id);
    if (!isShared || std::exchange(warnedGuids_[heartbeat.Id], heartbeat.Guid) == heartbeat.Guid) return;
  }
  logger::Warning(
      "node {} reports panelGuid {} already used by another node or the master (cloned server?) — regenerate "
      "it on that node so online and IP attribution stay per-node",
      heartbeat.Id, heartbeat.Guid);
}

// The job ---------------------------------------------------------------------------------------------------

void NodeHeartbeatJob::Run(const Context& context) {
  auto nodes = store::GetNodes(sources_.Database);
  if (logger::WarnIfFailed(nodes, "node heartbeat: load nodes failed")) return;
  sources_.Tree.RetainEnabledNodeDescendants(*nodes);
  std::erase_if(*nodes, [](const Node& node) { return !node.Enable; });
  std::vector<NodeHeartbeat> heartbeats(nodes->size());
  Parallel(
      nodes->size(), nodesAtOnce, [&](std::size_t i) { heartbeats[i] = probe(context, nodes->at(i)); },
      [&](std::size_t i) { return "node-heartbeat:" + nodes->at(i).Name; });
  if (!context.Ended()) PublishTogether(publish_, transitions(*nodes, heartbeats));
}

NodeHeartbeat NodeHeartbeatJob::probe(const Context& context, const Node& node) {
  NodeHeartbeat heartbeat = sources_.Prober.Probe(context.WithTimeout(HeartbeatPatience), node);
  if (context.Ended()) return heartbeat;  // the panel is stopping, which says nothing about the node
  sources_.Heartbeats.SilenceTwin(node.Id, heartbeat);
  logger::WarnIfFailed(sources_.Heartbeats.UpdateHeartbeat(node, heartbeat),
                       "node heartbeat: update node {} failed", node.Id);
  const auto remote = sources_.Router.RemoteFor(node.Id);
  if (heartbeat.Status != "online" || !remote) sources_.Tree.ClearDescendants(node.Id);
  else sources_.Tree.RefreshDescendants(context.WithTimeout(HeartbeatPatience), **remote);
  return heartbeat;
}

// A node that was notified as down before the panel's restart is neither notified again nor forgotten.
std::vector<Event> NodeHeartbeatJob::transitions(const std::vector<Node>& nodes,
                                                 const std::vector<NodeHeartbeat>& heartbeats) {
  const std::int64_t threshold =
      std::max<std::int64_t>(sources_.Settings.Get<&AllSetting::NodeDownThreshold>().value_or(1), 1);
  std::vector<Event> events;
  std::map<std::int64_t, Health> health;
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const Node& node = nodes[i];
    const auto known = health_.find(node.Id);
    Health& now = health[node.Id];
    now = known == health_.end() ? Health{.DownNotified = node.DownNotified} : known->second;
    const bool isUp = heartbeats[i].Status == "online";
    now.Failures = isUp ? 0 : now.Failures + 1;
    logCore(node, heartbeats[i]);
    const bool changes = isUp ? now.DownNotified : !now.DownNotified && now.Failures >= threshold;
    if (!changes) continue;
    now.DownNotified = !isUp;
    events.push_back(eventOf(isUp ? "node.up" : "node.down", node, heartbeats[i]));
    logTransition(events.back(), heartbeats[i]);
    saveDownNotified(node.Id, now.DownNotified);
  }
  health_ = std::move(health);
  return events;
}

void NodeHeartbeatJob::saveDownNotified(std::int64_t nodeId, bool notified) {
  const auto saved = sources_.Writer.Run(
      [&](store::Write& write) { return store::SetDownNotified(write, nodeId, notified); });
  logger::WarnIfFailed(saved, "node heartbeat: save down-notified flag for node {} failed", nodeId);
}

}  // namespace nodes
