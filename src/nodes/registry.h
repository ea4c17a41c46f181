// The nodes that this panel manages: adding, changing and listing them.
//
// A record's ApiToken stays as it is stored, encrypted or not; Node::HasApiToken says whether there is a
// usable one. Thread-safe.
#pragma once

#include "base/time/metric_history.h"
#include "core/readings/online.h"
#include "nodes/request.h"
#include "nodes/sync_states.h"
#include "runtime/node/panel_router.h"
#include "store/panel/settings.h"

namespace nodes {

struct NodeUpdateResult {
  std::int64_t Id = 0;
  std::string Name;  // "" if there is no such node
  bool OK = false;  // the node has begun to update its panel
  std::string Error;

  static std::span<const Field> Fields();
};

class Registry {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    const ::Codec& Codec;
    runtime::PanelRouter& Router;
    core::OnlineClients& Online;
    MetricHistory& History;
    SyncStates& States;
  };
  Registry(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)) {}

  // Returns the nodes with their counts, ordered by id. Counts that can't be read are 0.
  Result<std::vector<Node>> GetAll() const;

  // Returns a node without its counts. Fails with db::NotFound if there is no such node.
  Result<Node> GetById(std::int64_t id) const;

  // Returns the new node.
  Result<Node> CreateFromRequest(NodeMutationRequest request);

  // The node is synchronized again. Its stored token stays unless the request replaces or clears it.
  Result<void> UpdateFromRequest(std::int64_t id, NodeMutationRequest request);

  // Returns the node that the request describes, with the token of the stored node `id` if the request has
  // none. For trying it out; nothing is stored. With id 0 there is no stored node.
  Result<Node> RuntimeNodeFromRequest(std::int64_t id, NodeMutationRequest request) const;

  // Fails while inbounds are attached to the node.
  Result<void> Delete(std::int64_t id);

  Result<void> SetEnable(std::int64_t id, bool enable);

  // Asks an enabled node where its listener's certificate is.
  Result<runtime::WebCertFiles> GetWebCertFiles(const Context& context, std::int64_t id);

  // Has these nodes update their panels, several at once. Returns one result for each id, in their order.
  std::vector<NodeUpdateResult> UpdatePanels(const Context& context, const std::vector<std::int64_t>& ids,
                                             runtime::Remote::Channel channel);

 private:
  void fillTokenState(Node& node) const;
  Result<void> update(const Context& context, NodeUpdateResult& result, runtime::Remote::Channel channel);

  const Sources sources_;
  const Clock clock_;
};

// The names of a node's series in the metric history.
inline constexpr std::string_view NodeMetrics[] = {"cpu", "mem", "netUp", "netDown"};
std::string NodeMetricKey(std::int64_t nodeId, std::string_view metric);

}  // namespace nodes
