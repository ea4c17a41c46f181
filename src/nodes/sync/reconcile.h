// Brings a node's inbounds in step with those that this panel stores for it.
#pragma once

#include "db/handle.h"
#include "runtime/node/remote.h"

namespace nodes {

// Pushes what the node lacks or has in another form, and deletes what this panel has deleted. An inbound that
// the node refuses holds up no other; the error then has a line for each.
//
// To know whether a change was made meanwhile, read the node's sync state before (store/nodes/marks.h), and
// pass its time to store::ClearNodeDirty after a success. `node` is read at that moment too. Inbounds that
// this panel doesn't know are left alone until the node's own have been taken over once
// (Node::InboundsAdoptedAt), and those outside the node's selection always.
//
// May take many calls of the node, so the context needs a deadline. No lock is held meanwhile.
Result<void> ReconcileNode(const Context& context, db::Handle& handle, runtime::Remote& remote,
                           const Node& node);

}  // namespace nodes
