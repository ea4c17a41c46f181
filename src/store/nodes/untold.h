// Whose latest form a node may lack, because it wasn't told at once, or hasn't answered.
//
// A call with a client's next form replaces the one that the node has. Whether that was changed there, only
// the synchronization can tell while the node isn't known to have the form before.
#pragma once

#include "store/writer.h"

namespace store {

// Notes it for all nodes that have these clients, until each is in step again.
Result<void> NoteUntold(Write& write, const std::vector<std::string>& emails);

// Whether it was noted for one of these clients on this node.
Result<bool> AreUntold(db::Handle& handle, std::int64_t nodeId, const std::vector<std::string>& emails);

}  // namespace store
