// Asks node panels for their status and their inbounds, also before they are stored.
#pragma once

#include "core/bridges.h"
#include "runtime/node/leadership.h"
#include "runtime/node/remote.h"

namespace nodes {

// Within which a node has to answer, or it is offline. Checks by hand leave time for a first connection.
constexpr std::chrono::seconds HeartbeatPatience(4);
constexpr std::chrono::seconds CheckPatience = HeartbeatPatience * 3 / 2;

class Prober {
 public:
  Prober(const runtime::NodeTransport& transport, const core::OutboundBridges& bridges,
         runtime::Leadership& leadership, Clock clock)
      : transport_(transport), bridges_(bridges), leadership_(leadership), clock_(std::move(clock)) {}

  // Never fails: a node that doesn't answer within the context is offline, for the reason in LastError.
  NodeHeartbeat Probe(const Context& context, const Node& node) const {
    return probe(context, node, transport_);
  }

  // Like Probe, but tries the node's outbound as it is in the record, for which the running core may have no
  // bridge yet. Without a core, the probe goes out directly.
  NodeHeartbeat ProbeWithOutbound(const Context& context, const Node& node) const;

  // Returns the inbounds that the node has, for the operator to select from. Uses the outbound as
  // ProbeWithOutbound does.
  Result<std::vector<runtime::RemoteInboundOption>> GetRemoteInboundOptions(const Context& context,
                                                                            const Node& node) const;

 private:
  NodeHeartbeat probe(const Context& context, const Node& node,
                      const runtime::NodeTransport& transport) const;
  void withOutbound(const Node& node, const std::function<void(const runtime::NodeTransport&)>& work) const;

  const runtime::NodeTransport& transport_;
  const core::OutboundBridges& bridges_;
  runtime::Leadership& leadership_;
  const Clock clock_;
};

// Returns the SHA-256 of the certificate that the node presents, as base64, for the operator to pin. The
// certificate is not verified. Connects directly, whatever the node's outbound.
Result<std::string> FetchCertFingerprint(const Context& context, const Node& node);

}  // namespace nodes
