#include "nodes/counts.h"

#include <unordered_set>

namespace nodes {

void Counts::Fill(Node& node, const std::string& storedKey, const std::string& onlineKey) const {
  const auto found = Stored.find(storedKey);
  const store::NodeCounts stored = found == Stored.end() ? store::NodeCounts() : found->second;
  node.InboundCount = stored.Inbounds;
  node.DepletedCount = stored.Depleted;
  node.DisabledCount = stored.Disabled;
  node.ActiveCount = stored.Active;
  const auto online = Online.find(onlineKey);
  node.OnlineCount = online == Online.end()
                         ? 0
                         : std::ssize(std::unordered_set(online->second.begin(), online->second.end()));
}

}  // namespace nodes
