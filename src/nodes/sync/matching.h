// Finds out which of a node's reported inbounds is which of the stored ones.
#pragma once

#include "nodes/sync/plan.h"

namespace nodes {

struct InboundMatches {
  std::vector<const Inbound*> Stored;  // for each reported inbound, the stored one or null
  std::map<std::string_view, const Inbound*> Missing;  // stored ones that the node doesn't report, by tag
};

// The inbounds may have other tags on the node, and even be renamed there. `isHeld` tells whether the node
// may lack changes of this panel. Fails if a renamed inbound could be one of several. The result refers to
// `central`.
Result<InboundMatches> MatchInbounds(const MergeContext& context, const NodeReport& report, bool isHeld,
                                     const Central& central);

}  // namespace nodes
