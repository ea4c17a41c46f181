// Repairs inbounds that earlier versions, or another panel's database, brought along. It may run again and
// again.
#pragma once

#include "db/database.h"
#include "store/directory/sync.h"

namespace changes {

// All of them are tried. The first part changes everything or nothing, and its failure is answered; that of
// the others is logged.
Result<void> MigrateDB(db::Database& database, store::Writer& writer, store::ClientTables& tables);

}  // namespace changes
