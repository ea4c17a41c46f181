// What the import of another database means for the nodes, and for this panel's masters.
#pragma once

#include "store/writer.h"

namespace store {

// Has the synchronization take over what the nodes have before it pushes anything. The database may be older
// than they are. The masters of this panel notice that its data is another one, see NoteNodeData.
Result<void> AdoptNodesAnew(Write& write);

// Returns what tells this panel's data from the data that an import or a restore by hand replaces it with.
// The first call stores it, so don't call it inside a write.
Result<std::string> DataId(db::Database& database, Writer& writer);

// Gives a copy of a database another DataId, and makes it forget the marks of store/nodes/sync_marks.h. Does
// nothing if it has neither.
Result<void> ForgetDataId(db::Handle& handle);

}  // namespace store
