// Brings a node's inbounds in step with those that this panel stores for it.
#pragma once

#include <unordered_set>

#include "db/handle.h"
#include "runtime/node/remote.h"

namespace nodes {

struct Reconciled {
  std::vector<Error> Refusals;  // one for each inbound that is still out of step
  std::unordered_set<std::string> Pending;  // the tags of these inbounds, with and without the node's prefix
  std::unordered_set<std::string> Theirs;  // tags of inbounds of the node's own that were also given here
  bool HasPushed = false;  // something has changed on the node
};

// An earlier reconcile of the node.
struct Attempt {
  UnixMs DirtyAt = -1;  // the node's ConfigDirtyAt from before it; -1: there was none
  std::unordered_set<std::string> Pending;
  std::unordered_set<std::string> Theirs;
};

// Pushes what the node lacks or has in another form, and deletes what this panel has deleted. An inbound that
// the node refuses holds up no other. Fails if nothing could be compared.
//
// To know whether a change was made meanwhile, read the node before, and pass its ConfigDirtyAt to
// store::ClearNodeDirty if nothing was refused. Inbounds that this panel doesn't know are left alone until
// the node's own have been taken over once (Node::InboundsAdoptedAt), and those outside the node's selection
// always. So is an inbound of the node's own whose tag was given to a new one here.
//
// `last` is the node's latest reconcile. If nothing was changed here since, only what it has left pending is
// added and deleted: whatever else differs was changed on the node, and is for the merge to take over.
//
// May take many calls of the node, so the context needs a deadline. No lock is held meanwhile.
Result<Reconciled> ReconcileNode(const Context& context, db::Handle& handle, runtime::Remote& remote,
                                 const Node& node, const Attempt& last = {});

}  // namespace nodes
