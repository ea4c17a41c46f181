// What the commands have in common.
#pragma once

#include <cstdint>

#include "base/process/environment.h"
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

// Whether the panel that uses this environment's database listens on the TCP port. Sees only processes of the
// same user, or all as root. With PostgreSQL, any panel on this machine counts.
bool RunningPanelHolds(const Environment& environment, std::int64_t port);

}  // namespace app
