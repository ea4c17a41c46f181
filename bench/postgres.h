// Measurements on PostgreSQL beside those on SQLite.
#pragma once

#include "base/random.h"
#include "db/database.h"
#include "load.h"

namespace bench {

// Runs `measure` with the DSN of an empty schema on the server that TEST_POSTGRES_DSN names. Returns what it
// returns, or true if there is no server.
inline bool OnPostgres(const std::function<bool(const std::string& dsn)>& measure) {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  if (!dsn) return true;
  db::Database server(db::Postgres(dsn));
  const std::string schema = "bench_" + RandomLowerText(10);
  Check(server.Execute("CREATE SCHEMA " + schema));
  const bool holds = measure(fmt::format("{} options=-csearch_path={}", dsn, schema));
  Check(server.Execute("DROP SCHEMA " + schema + " CASCADE"));
  return holds;
}

}  // namespace bench
