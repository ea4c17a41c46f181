/*
 * Reads and changes the stored nodes, and passes calls on to their panels. A request is first
 * checked for its credentials, then turned into a normalized node, and only then written in one
 * run of the writer. Once a change is stored, the router is told to drop what it holds of the
 * node, so the order matters: the other way round, it could pick up the old record again. Token
 * state, synchronization state and counts are added when nodes are read.
 */
#include "nodes/registry.h"

#include "base/json/copy_fields.h"
#include "base/threads/parallel.h"
#include "db/handle.h"
#include "nodes/counts.h"
#include "nodes/selection.h"
#include "store/nodes/pending.h"
#include "store/nodes/rows.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

constexpr int probesAtOnce = 32;

// Applied to the merged record, because ValidateCredentials can't know whether a token is stored.
// A change from mtls to verify without a token passes if the enabled node has one stored, and
// fails if not.
Result<void> checkToken(const Node& node) {
  if (!node.ApiToken.empty() || !node.Enable || node.TlsVerifyMode == "mtls") return {};
  return FailAt({"apiToken", "required"}, "apiToken is required unless mtls is enabled\n");
}

// The database tells only by its refusal that another node has the name.
template <class T>
Result<T> withFreeName(Result<T> stored) {
  // Other errors pass through unchanged; only this one is tied to the name field.
  if (stored || !stored.error().Is(db::UniqueViolation)) return stored;
  return FailAt({"name", "taken"}, std::move(stored).error());
}

// Copies all that requests say about a node but the token. What this panel has found out about it stays.
void takeOver(const Node& wanted, Node& stored) {
  // The pairs depend only on the two types, so they are worked out once, on the first call.
  static const std::vector<FieldPair> pairs = PairFields(NodeMutationRequest::Fields(), Node::Fields());
  for (const auto& [request, field] : pairs) CopyFields({&field, 1}, wanted, stored);
}

}  // namespace

std::string NodeMetricKey(std::int64_t nodeId, std::string_view metric) {
  return fmt::format("{}:{}", NodeKey(nodeId), metric);
}

std::span<const Field> NodeUpdateResult::Fields() {
  static constexpr Field fields[] = {
      Key<&NodeUpdateResult::Id>("id"),
      Key<&NodeUpdateResult::Name>("name"),
      Key<&NodeUpdateResult::OK>("ok"),
      Key<&NodeUpdateResult::Error>("error").OmitEmpty(),
  };
  return fields;
}

// Reading ---------------------------------------------------------------------------------------------------

void Registry::fillTokenState(Node& node) const {
  const auto token = sources_.Codec.Decrypt(node.Id, node.ApiToken);
  node.HasApiToken = token && !token->empty();
  // An error from the last probe isn't overwritten. The text goes only into the returned copy, not
  // into the row.
  if (!token && node.LastError.empty()) node.LastError = "token decrypt failed: " + token.error().Text;
}

Result<std::vector<Node>> Registry::GetAll() const {
  std::vector<Node> nodes = TRY(store::GetNodes(sources_.Database));
  if (nodes.empty()) return nodes;
  for (Node& node : nodes) {
    fillTokenState(node);
    sources_.States.Fill(node, clock_());
  }
  auto stored = store::CountByNode(sources_.Database, clock_());
  // Nodes are still worth listing without counts, so a failure here isn't passed on.
  if (!stored || stored->empty()) return nodes;
  const std::string ownGuid = sources_.Settings.GetPanelGuid().value_or("");
  const Counts counts{*std::move(stored), sources_.Online.GetOnlineClientsByGuid(ownGuid)};
  // Whether a GUID is ambiguous shows only by comparing all nodes, so this comes before the loop.
  const std::vector<std::string> ambiguous = AmbiguousNodeGuids(nodes, ownGuid);
  for (Node& node : nodes) {
    counts.Fill(node, NodeKey(node.Id), EffectiveNodeGuid(node, ambiguous));
    // Needs the counts from Fill: 5 active, 2 disabled and 1 depleted make 8 clients.
    node.ClientCount = node.ActiveCount + node.DisabledCount + node.DepletedCount;
  }
  return nodes;
}

Result<Node> Registry::GetById(std::int64_t id) const {
  Node node = TRY(store::GetNode(sources_.Database, id));
  fillTokenState(node);
  return node;
}

Result<Node> Registry::RuntimeNodeFromRequest(std::int64_t id, NodeMutationRequest request) const {
  TRY(ValidateCredentials(request, id ? Purpose::Change : Purpose::Create));
  const std::string storedToken = id > 0 ? TRY(store::GetNode(sources_.Database, id)).ApiToken : "";
  Node node = TRY(ToNode(request));
  // The stored token is decrypted with the node's id, so the id has to go with it.
  node.Id = id;
  // A stored token is taken over in its stored form, while one from the request is plain text.
  if (node.ApiToken.empty() && !request.ClearApiToken) node.ApiToken = storedToken;
  TRY(checkToken(node));
  return node;
}

// Changing --------------------------------------------------------------------------------------------------

Result<Node> Registry::CreateFromRequest(NodeMutationRequest request) {
  TRY(ValidateCredentials(request, Purpose::Create));
  const Node node = TRY(ToNode(request));
  // Encrypting takes the node's id, which a new node lacks until it is inserted; hence InsertNode
  // gets the codec. The node is then read back as stored.
  return GetById(TRY(withFreeName(sources_.Writer.Run(
      [&](store::Write& write) { return store::InsertNode(write, sources_.Codec, node); }))));
}

Result<void> Registry::UpdateFromRequest(std::int64_t id, NodeMutationRequest request) {
  TRY(ValidateCredentials(request, Purpose::Change));
  // An id in the request's body doesn't count; it is replaced before it can be copied into the
  // record.
  request.Id = id;
  const Node wanted = TRY(ToNode(request));
  TRY(withFreeName(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    // Read within the write, so that the results of a probe stored in the meantime aren't
    // overwritten with older ones.
    Node node = TRY(store::GetNode(write, id));
    // Behind another address there may be another panel.
    if (!HaveSameAddress(node, wanted)) node.Status = "unknown";
    takeOver(wanted, node);
    if (request.ClearApiToken) node.ApiToken.clear();
    if (!wanted.ApiToken.empty()) node.ApiToken = TRY(sources_.Codec.Encrypt(id, wanted.ApiToken));
    TRY(checkToken(node));
    node.UpdatedAt = write.Now;
    TRY(store::SaveNode(write, node));
    // Marked in the same write, so a change can't be stored without being synchronized.
    return store::MarkNodeDirty(write, id);
  })));
  sources_.Router.InvalidateNode(id);
  return {};
}

Result<void> Registry::Delete(std::int64_t id) {
  // Comes first: if the database refuses, the node keeps its synchronization state and its
  // history.
  TRY(sources_.Writer.Run([&](store::Write& write) { return store::DeleteNode(write, id); }));
  sources_.Router.InvalidateNode(id);
  sources_.States.Forget(id);
  // A series whose metric is missing from NodeMetrics would outlive its node.
  for (const std::string_view metric : NodeMetrics) sources_.History.Drop(NodeMetricKey(id, metric));
  return {};
}

Result<void> Registry::SetEnable(std::int64_t id, bool enable) {
  TRY(sources_.Writer.Run([&](store::Write& write) { return store::SetNodeEnable(write, id, enable); }));
  sources_.Router.InvalidateNode(id);
  return {};
}

// Calls of nodes --------------------------------------------------------------------------------------------

Result<runtime::WebCertFiles> Registry::GetWebCertFiles(const Context& context, std::int64_t id) {
  const auto node = sources_.Router.RemoteFor(id);
  if (!node) return Fail("node not found");
  // This is the router's record, not the row, which is one reason why SetEnable has to invalidate
  // it.
  if (!(*node)->Node().Enable) return Fail("node is disabled");
  return (*node)->GetWebCertFiles(context);
}

Result<void> Registry::update(const Context& context, NodeUpdateResult& result,
                              runtime::Remote::Channel channel) {
  const auto node = store::GetNode(sources_.Database, result.Id);
  if (!node) return Fail("node not found");
  // Set before the checks that follow, so that their failures can be shown with the node's name.
  result.Name = node->Name;
  if (!node->Enable) return Fail("node is disabled");
  if (node->Status != "online") return Fail("node is offline");
  const auto remote = TRY(sources_.Router.RemoteFor(result.Id));
  return remote->UpdatePanel(context, channel);
}

std::vector<NodeUpdateResult> Registry::UpdatePanels(const Context& context,
                                                     const std::vector<std::int64_t>& ids,
                                                     runtime::Remote::Channel channel) {
  std::vector<NodeUpdateResult> results(ids.size());
  // Each task writes only to its own element, and the vector doesn't grow, so no lock is needed.
  // The timeout starts with each node's turn: if 70 nodes are all silent, the run may take about
  // 60 s.
  const auto done = Parallel(ids.size(), probesAtOnce, [&](std::size_t i) {
    results[i].Id = ids[i];
    return update(context.WithTimeout(20s), results[i], channel);
  });
  for (std::size_t i = 0; i < ids.size(); ++i) {
    results[i].OK = done[i].has_value();
    if (!done[i]) results[i].Error = done[i].error().Text;
  }
  return results;
}

}  // namespace nodes
