// What the commands have in common.
#pragma once

#include "wiring/storage.h"

namespace app {

// Reads .env from the working folder, or else from beside the executable, so that every command opens the
// same database. Call it before the first thread.
Result<void> LoadEnvironmentFile(Environment& environment);

// Loads the file and opens the database.
Result<std::unique_ptr<wiring::Storage>> OpenStorage(Environment& environment);

// Brings stored inbounds and clients of older versions into today's form.
Result<void> MigrateDB(wiring::Storage& storage);

}  // namespace app
