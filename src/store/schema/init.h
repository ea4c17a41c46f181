// From a place to a database that is ready for use.
#pragma once

#include "base/context.h"
#include "db/database.h"

namespace store {

// Connects, creates what the schema lacks and runs the data migrations that this database has not had. Opens
// a closed database again. A PostgreSQL server that does not answer gets ten attempts with a pause between
// them; a damaged SQLite file is refused.
Result<void> InitDB(db::Database& database, const Context& context = {},
                    std::chrono::milliseconds pause = std::chrono::seconds(2));

}  // namespace store
