/*
 * Maps tags on a node to the inbounds of this panel that were last seen under them, then drops
 * those whose owners wait for each other's tags in a circle. For IsOthersTag, a tag that isn't in
 * the result belongs to nobody.
 */
#include "nodes/sync/tag_owners.h"

#include "model/inbounds/tags.h"

namespace nodes {

TagOwners FindTagOwners(std::int64_t nodeId, const std::vector<SeenInbound>& seen,
                        const std::map<std::string, std::int64_t>& there,
                        const std::map<std::int64_t, std::string>& here) {
  TagOwners owners;
  for (const SeenInbound& inbound : seen)
    if (const auto listed = there.find(inbound.Tag);
        listed != there.end() && inbound.IdThere && listed->second == inbound.IdThere)
      owners[inbound.Tag] = inbound.InboundId;

  // Returns the tag that the owner of this one is to get; "" if nobody waits for it.
  const auto next = [&](const std::string& tag) -> std::string {
    const auto owner = owners.find(tag);
    const auto stored = owner == owners.end() ? here.end() : here.find(owner->second);
    return stored == here.end() ? "" : TagOnNode(stored->second, nodeId);
  };
  std::vector<std::string> swapped;
  for (const auto& [tag, id] : owners) {
    std::string wanted = next(tag);
    if (wanted == tag) continue;
    // If the owner of a wants b and that of b wants a, the walk from a returns to a. The bound
    // ends a walk from c that runs into this circle without being part of it.
    for (std::size_t i = 0; i < owners.size() && !wanted.empty() && wanted != tag; ++i) wanted = next(wanted);
    if (wanted == tag) swapped.push_back(tag);
  }
  // Erased only now, because next reads owners: without a, the walk from b would break off and b
  // would stay.
  for (const std::string& tag : swapped) owners.erase(tag);
  return owners;
}

bool IsOthersTag(const TagOwners& owners, const std::string& tag, std::int64_t inboundId) {
  const auto owner = owners.find(tag);
  return owner != owners.end() && owner->second != inboundId;
}

}  // namespace nodes
