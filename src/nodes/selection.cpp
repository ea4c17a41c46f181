/*
 * Turns a node's selected tags into a set for lookup, and compares two records by the values that
 * decide how the node is reached.
 */
#include "nodes/selection.h"

#include "model/inbounds/tags.h"

namespace nodes {

Selection::Selection(const Node& node) {
  if (node.InboundSyncMode != "selected") return;
  // The set exists even if InboundTags is empty, and then nothing is managed rather than
  // everything.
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

bool AreReachedAlike(const Node& a, const Node& b) {
  const auto way = [](const Node& node) {
    return std::tie(node.Enable, node.ApiToken, node.AllowPrivateAddress, node.TlsVerifyMode,
                    node.PinnedCertSha256, node.OutboundTag);
  };
  return HaveSameAddress(a, b) && way(a) == way(b);
}

}  // namespace nodes
