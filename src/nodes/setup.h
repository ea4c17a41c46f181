// What an operator does to a node: adding, changing, switching and trying it. It has to answer before it is
// added, or gets another address.
//
// A node with an outbound of its own is reached over a bridge in the core, which the core only has once the
// node is stored. Such a node is stored first and tried afterwards, and stays stored if it doesn't answer.
//
// What a trial has found out is stored at once: behind a new address there may be another panel.
// Thread-safe.
#pragma once

#include "core/service.h"
#include "nodes/heartbeat.h"

namespace nodes {

class Setup {
 public:
  Setup(Registry& registry, const Prober& prober, Heartbeats& heartbeats, core::XrayService& xray)
      : registry_(registry), prober_(prober), heartbeats_(heartbeats), xray_(xray) {}

  // Returns the new node.
  Result<Node> Add(const Context& context, const NodeMutationRequest& request);

  // Fails with db::NotFound if there is no such node. One that is away can get another name, but another
  // address only if it has an outbound.
  Result<void> Update(const Context& context, std::int64_t id, const NodeMutationRequest& request);

  // Like Update, but neither needs the node to answer nor pushes its inbounds again.
  Result<void> SetEnable(std::int64_t id, bool enable);

  // Tells how the node is that the request describes. Nothing is stored.
  Result<NodeHeartbeat> Test(const Context& context, const NodeMutationRequest& request) const;

 private:
  struct Sight {
    ::Node Node;  // as it was tried
    NodeHeartbeat Heartbeat;
  };

  Result<Sight> ensureReachable(const Context& context, std::int64_t id,
                                const NodeMutationRequest& request) const;
  Result<void> checkOutbound(const NodeMutationRequest& request) const;
  Result<void> checkTwins(const Context& context, std::int64_t id, const NodeMutationRequest& request) const;
  Result<void> checkIsNew(const Context& context, std::int64_t id, const NodeHeartbeat& beat) const;
  void applyBridges(const char* change);
  void record(std::int64_t id, Sight sight);

  Registry& registry_;
  const Prober& prober_;
  Heartbeats& heartbeats_;
  core::XrayService& xray_;
};

}  // namespace nodes
