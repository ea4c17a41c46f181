// What the commands have in common.
#pragma once

#include "wiring/storage.h"

namespace app {

// Loads the file that holds the operator's variables, so that every command opens the same database. That is
// /etc/default/tolvi for an installed program, and otherwise .env in the working folder or beside the
// program. Call it before any thread is started.
Result<void> LoadEnvironmentFile(Environment& environment);

// Calls LoadEnvironmentFile and opens the database.
Result<std::unique_ptr<wiring::Storage>> OpenStorage(Environment& environment);

// Migrates inbounds and clients that older versions stored; see changes::MigrateDB.
Result<void> MigrateDB(wiring::Storage& storage);

}  // namespace app
