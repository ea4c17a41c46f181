// Tells which inbound of a node is which of this panel's.
//
// Each pair of ids (here, there) is stored with what was last seen of it (model/node_notes.h), so an
// inbound stays itself whatever tag or port it gets on either side. Tags and ports are compared only where no
// pair is known: for new inbounds, and after either side has restored a backup.
#pragma once

#include <map>

#include "model/inbounds/inbound.h"
#include "model/node_notes.h"

namespace nodes {

// What tells an inbound from the others of its panel.
struct InboundPlace {
  std::int64_t Id = 0;
  std::string Tag;
  std::string Listen;
  std::string Protocol;
  std::int64_t Port = 0;

  // The panel that the node has it from, or "" for the node itself. nullopt for a new inbound of this panel
  // that the node may not have got.
  std::optional<std::string> Origin = "";
};

struct Pairs {
  // For each inbound there, the id that it has here, or had before it was deleted; 0 if it was never here.
  std::vector<std::int64_t> Here;

  // The inbounds here that may be one of several there, or the other way round, by id: the index of one
  // there.
  std::map<std::int64_t, std::size_t> Unclear;
};

// `here` are the inbounds that this panel stores for the node, and `there` all that the node has.
//
// Inbounds that have swapped their tags here become each other, as the node can't move one before the other.
Pairs FindPairs(std::int64_t nodeId, const std::vector<SeenInbound>& seen,
                const std::vector<InboundPlace>& here, const std::vector<InboundPlace>& there);

// Returns the tag that the inbound is to have on the node. The side that has changed it last has its way.
std::string WantedTag(std::int64_t nodeId, const std::vector<SeenInbound>& seen, const InboundPlace& here,
                      const std::string& tagThere);

}  // namespace nodes
