/*
 * Joins this panel's own nodes with those that they report. RefreshDescendants stores one node's
 * report in reports_, two other methods remove reports, and GetNodeTree turns them into nodes,
 * appends them to its own and counts the clients and inbounds of all anew. The mutex guards
 * reports_ alone and isn't held during requests or database reads.
 */
#include "nodes/tree.h"

#include <unordered_set>

#include "base/threads/errand.h"
#include "nodes/counts.h"
#include "store/nodes/rows.h"

namespace nodes {
namespace {

NodeSummary nodeSummary(const Node& node, const std::string& ownGuid) {
  NodeSummary summary{.Guid = node.Guid,
                      .ParentGuid = ownGuid,
                      .Name = node.Name,
                      .Address = node.Address,
                      .Scheme = node.Scheme,
                      .Port = node.Port,
                      .Status = node.Status};
  // Copies the whole base at once, so a field that is added to NodeHealth passes here and in
  // nodeOf without further code.
  static_cast<NodeHealth&>(summary) = node;
  return summary;
}

Node nodeOf(const NodeSummary& summary) {
  // A summary doesn't carry the enabling or the two modes, so they are set outright instead of
  // being left to Node's defaults. The id isn't set, as it would mean nothing on this panel.
  Node node{.Name = summary.Name,
            .Scheme = summary.Scheme,
            .Address = summary.Address,
            .Port = summary.Port,
            .Enable = false,
            .TlsVerifyMode = "",
            .InboundSyncMode = "",
            .Guid = summary.Guid,
            .Status = summary.Status,
            .ParentGuid = summary.ParentGuid,
            .Transitive = true};
  static_cast<NodeHealth&>(node) = summary;
  return node;
}

}  // namespace

Result<std::vector<NodeSummary>> Tree::LocalDescendants() const {
  const std::string ownGuid = settings_.GetPanelGuid().value_or("");
  std::vector<NodeSummary> summaries;
  for (const Node& node : TRY(store::GetNodes(database_)))
    if (!node.Guid.empty()) summaries.push_back(nodeSummary(node, ownGuid));
  return summaries;
}

void Tree::RefreshDescendants(const Context& context, runtime::Remote& node) {
  constexpr std::size_t longestReport = 1 << 20;  // every page gets it every few seconds
  auto summaries = node.GetDescendants(context);
  // The limit is 1,048,576 bytes of JSON. A longer report is treated like no answer, so the
  // previous one stays.
  if (!summaries || ToJson(*summaries).Text.size() > longestReport) return;
  const LockGuard lock(mutex_);
  // Asked after the request, which can take long: an errand that has become void meanwhile must
  // not store its answer.
  if (!Errand::IsVoid()) reports_[node.Node().Id] = *std::move(summaries);
}

void Tree::ClearDescendants(std::int64_t nodeId) {
  const LockGuard lock(mutex_);
  reports_.erase(nodeId);
}

void Tree::RetainEnabledNodeDescendants(const std::vector<Node>& nodes) {
  std::unordered_set<std::int64_t> enabled;
  for (const Node& node : nodes)
    if (node.Enable) enabled.insert(node.Id);
  const LockGuard lock(mutex_);
  std::erase_if(reports_, [&](const auto& report) { return !enabled.contains(report.first); });
}

// Two nodes may report the same panel, and one may report another node of this panel.
std::vector<Node> Tree::reportedNodes(const std::vector<Node>& direct) const {
  std::unordered_set<std::string> known{""};
  for (const Node& node : direct) known.insert(node.Guid);
  std::vector<Node> nodes;
  const LockGuard lock(mutex_);
  // An insert succeeds once per GUID. So a panel that nodes 2 and 5 both report is taken from node
  // 2, as reports_ is ordered by id, and one that is among the direct nodes is skipped.
  for (const auto& [id, summaries] : reports_)
    for (const NodeSummary& summary : summaries)
      if (known.insert(summary.Guid).second) nodes.push_back(nodeOf(summary));
  return nodes;
}

Result<std::vector<Node>> Tree::GetNodeTree() const {
  std::vector<Node> tree = TRY(registry_.GetAll());
  const std::string ownGuid = settings_.GetPanelGuid().value_or("");
  for (Node& node : tree) node.ParentGuid = ownGuid;
  std::vector<Node> reported = reportedNodes(tree);
  // With nothing reported, the registry's nodes stand as they are, apart from ParentGuid.
  if (reported.empty()) return tree;

  // An inbound that a node has from one of its own nodes counts for that one.
  const std::vector<std::string> ambiguous = AmbiguousNodeGuids(tree, ownGuid);
  // Appended only after the ambiguous GUIDs have been found, which are those among this panel's
  // own nodes.
  std::ranges::move(reported, std::back_inserter(tree));
  auto stored = store::CountByPanel(database_, ownGuid, ambiguous, clock_());
  // A failed count doesn't fail the call: the tree is returned without the new counts.
  if (!stored) return tree;
  const Counts counts{*std::move(stored), online_.GetOnlineClientsByGuid(ownGuid)};
  for (Node& node : tree) {
    const std::string key = EffectiveNodeGuid(node, ambiguous);
    counts.Fill(node, key, key);
  }
  return tree;
}

}  // namespace nodes
