// Tells apart the inbounds of a node while one of them has, on this panel, the tag that another one still has
// on the node. Automatic tags follow the port. So that is the case when an inbound gets the port of one that
// was deleted or moved, and the node has yet to hear of it.
#pragma once

#include <map>

#include "model/seen_inbound.h"

namespace nodes {

// Ids of this panel's inbounds, some of them deleted, by their tags on the node.
using TagOwners = std::map<std::string, std::int64_t>;

// Returns the inbounds that the node still has under the tags under which they were last seen there. `there`
// holds the ids that the node gives its inbounds, by tag, and `here` the tags of the stored inbounds, by id.
//
// Inbounds that have swapped their tags are left out, as the node can't move one before the other. So each
// becomes the other.
TagOwners FindTagOwners(std::int64_t nodeId, const std::vector<SeenInbound>& seen,
                        const std::map<std::string, std::int64_t>& there,
                        const std::map<std::int64_t, std::string>& here);

// Whether the tag belongs to an inbound other than this one.
bool IsOthersTag(const TagOwners& owners, const std::string& tag, std::int64_t inboundId);

}  // namespace nodes
