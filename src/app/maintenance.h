// What the maintenance commands have in common.
#pragma once

#include "app/storage.h"

namespace app {

// Reads .env from the working folder, or else from beside the executable, so that a command opens the same
// database as the panel.
void LoadEnvironmentFile(Environment& environment);

// Loads the file and opens the database.
Result<std::unique_ptr<Storage>> OpenStorage(Environment& environment);

// Brings stored inbounds and clients of older versions into today's form.
Result<void> MigrateDB(Storage& storage);

}  // namespace app
