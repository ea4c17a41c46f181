// Clients that lost their last inbound because a node stopped reporting them. They are deleted after 15
// minutes, unless they are attached again.
#pragma once

#include "store/writer.h"

namespace store {

Result<void> MarkSyncOrphan(Write& write, const std::string& email);  // a first mark stays
Result<void> ClearSyncOrphanMarks(Write& write);  // of clients that have an inbound again

// Answers how many clients it deleted. The failure of a later part leaves earlier ones deleted.
Result<std::int64_t> ReapSyncOrphans(db::Database& database, Writer& writer, UnixMs now);

}  // namespace store
