// What the import of another database means for the nodes.
#pragma once

#include "store/writer.h"

namespace store {

// Has the synchronization take over what the nodes have before it pushes anything. The database may be older
// than they are.
Result<void> AdoptNodesAnew(Write& write);

}  // namespace store
