// Deleting clients from all tables, at once or after a grace period.
#pragma once

#include "model/clients/record.h"
#include "store/writer.h"

namespace store {

// Deletes clients with all that hangs off them, in one write. Their inbounds' settings must not name them any
// more. The traffic of their groups stays what it was.
enum class TrafficData { Kept, Deleted };
Result<void> DeleteClientRecords(Write& write, const std::vector<ClientRecord>& clients, TrafficData traffic);

// An orphan is a client that lost its last inbound because a node stopped reporting it. It is deleted after
// 15 minutes, unless it is attached again.
Result<void> MarkSyncOrphan(Write& write, const std::string& email);  // a first mark stays
Result<void> ClearSyncOrphanMarks(Write& write);  // of clients that have an inbound again

// Answers how many clients it deleted. The failure of a later part leaves earlier ones deleted.
Result<std::int64_t> ReapSyncOrphans(db::Database& database, Writer& writer, UnixMs now);

}  // namespace store
