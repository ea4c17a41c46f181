// The counts that the pages show of each node.
#pragma once

#include "core/readings/online.h"
#include "model/node.h"
#include "store/nodes/counts.h"

namespace nodes {

struct Counts {
  store::NodeCountsByKey Stored;
  core::OnlineClients::Tree Online;

  // Sets the node's counts of inbounds and clients, but not ClientCount. What has no entry counts as 0.
  void Fill(Node& node, const std::string& storedKey, const std::string& onlineKey) const;
};

}  // namespace nodes
