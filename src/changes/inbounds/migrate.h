// Repairs inbounds and clients that were stored by earlier versions or imported with a database. Safe to run
// repeatedly.
#pragma once

#include "db/database.h"
#include "store/directory/sync.h"
#include "store/panel/settings.h"

namespace changes {

// Runs the main migration as one write and returns its result. Then, even if that failed, deletes orphaned
// traffic rows and restores Vision flows; failures of these cleanups are only logged.
Result<void> MigrateDB(db::Database& database, store::Writer& writer, store::ClientTables& tables,
                       const store::Settings& settings);

}  // namespace changes
