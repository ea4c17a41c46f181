#include "nodes/selection.h"

#include <ranges>

#include "model/inbounds/tags.h"

namespace nodes {

Selection::Selection(const Node& node) {
  if (node.InboundSyncMode != "selected") return;
  tags_.emplace();
  for (const std::string& tag : node.InboundTags) {
    tags_->insert(tag);
    tags_->insert(OtherTagForm(tag, node.Id));
  }
}

bool HaveSameAddress(const Node& a, const Node& b) {
  return std::tie(a.Scheme, a.Address, a.Port, a.BasePath) ==
         std::tie(b.Scheme, b.Address, b.Port, b.BasePath);
}

void FilterNodeSnapshot(const Node& node, runtime::TrafficSnapshot& snapshot) {
  const Selection selection(node);
  const auto isAdopted = [&](const std::string& tag) {
    return std::ranges::find(std::views::values(snapshot.ManagedAliases), tag) !=
           std::views::values(snapshot.ManagedAliases).end();
  };
  std::erase_if(snapshot.Inbounds, [&](const Inbound& inbound) {
    return !selection.Manages(inbound.Tag) && !isAdopted(inbound.Tag);
  });
}

}  // namespace nodes
