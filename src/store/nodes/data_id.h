// Tells this panel's data from other data that takes its place, by an import or a restore. So the panel's
// masters and nodes notice that it may be older than what they have.
#pragma once

#include "store/writer.h"

namespace store {

// Returns the id of the data. The first call stores it, so don't call it inside a write.
Result<std::string> DataId(db::Database& database, Writer& writer);

// Makes a copy of a database count as other data: it gets another id, and forgets the marks of
// store/nodes/sync_marks.h. Does nothing in a database that has no tables for them.
Result<void> RenewDataId(db::Handle& handle);

// Call it after an import: the nodes may have later data, so the synchronization takes that over before it
// pushes anything. Also renews the id.
Result<void> FollowNodesAfterImport(Write& write);

}  // namespace store
