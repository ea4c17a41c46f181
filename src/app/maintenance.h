// What the commands have in common.
#pragma once

#include "wiring/storage.h"

namespace app {

// Loads .env from the working folder, or else from beside the executable, so that every command opens the
// same database. Call it before any thread is started.
Result<void> LoadEnvironmentFile(Environment& environment);

// Calls LoadEnvironmentFile and opens the database.
Result<std::unique_ptr<wiring::Storage>> OpenStorage(Environment& environment);

// Migrates inbounds and clients that older versions stored; see changes::MigrateDB.
Result<void> MigrateDB(wiring::Storage& storage);

}  // namespace app
