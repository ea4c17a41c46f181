// Brings a node's inbounds in step with those that this panel stores for it.
#pragma once

#include <unordered_set>

#include "runtime/node/remote.h"
#include "store/writer.h"

namespace nodes {

struct Reconciled {
  std::vector<Error> Refusals;  // one for each inbound that is still out of step
  std::vector<NodeRefusal> Reasons;  // the refusals as the pages show them
  std::unordered_set<std::int64_t> Pending;  // ids of the inbounds that are out of step, also of deleted ones
  bool HasPushed = false;  // something has changed on the node

  // An inbound had changed on the node before it was pushed, so it wasn't. That was done by the node's
  // operator, by another master, or by the push of another inbound that has the same clients. Merge the
  // node's report as one that may lack changes of this panel, and reconcile again.
  bool IsOvertaken = false;
};

// Pushes what the node lacks or has in another form, and deletes what this panel has deleted. An inbound that
// the node refuses holds up no other. Fails if nothing could be compared.
//
// To know whether a change was made meanwhile, read the node before, and pass its ConfigDirtyAt to
// store::ClearNodeDirty if nothing was refused.
//
// Inbounds that this panel has never had are left alone, even if a new one here has the same tag. One that
// the node had and has no more was deleted there, and is for the merge to delete here.
//
// May take many calls of the node, and as long as a slow line needs. No lock is held meanwhile. The caller's
// hold keeps anything older from here from reaching the node after a change.
Result<Reconciled> ReconcileNode(const runtime::Remote::Hold&, const Context& context, db::Database& database,
                                 store::Writer& writer, runtime::Remote& remote, const Node& node);

}  // namespace nodes
