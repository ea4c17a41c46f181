// Adds bridges to the configuration. A bridge is a SOCKS inbound on loopback, with a routing rule ahead of
// the others that leads to the outbound or balancer that the operator chose.
//
// A bridge whose tag is taken or whose target doesn't exist is skipped with a warning.
#pragma once

#include "core/assembly/draft.h"
#include "store/views/core_data.h"

namespace core {

// Adds the bridge for the panel's own requests. Does nothing if `target` is "".
void InjectPanelEgress(Draft& draft, const std::string& target);

// Adds one bridge for the requests to each of these nodes.
void InjectNodeEgresses(Draft& draft, std::span<const store::NodeEgress> nodes);

// Adds in advance the rules and balancers for bridges that are opened while the core runs.
void InjectSpareBridges(Draft& draft);

// Adds a relay for each MTProto inbound that routes its connections through the core. `inbounds` are this
// panel's enabled inbounds.
void InjectMtprotoEgress(Draft& draft, std::span<const Inbound> inbounds);

}  // namespace core
