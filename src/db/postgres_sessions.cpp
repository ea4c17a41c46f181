#include "db/postgres_sessions.h"

#include "base/text/text.h"

namespace db {

Result<void> FreeTables(Handle& connection) {
  // A backup, for example, has only read them, but keeps them from being replaced until it ends. The server's
  // own processes have no user. An ordinary role learns no more than name and program of others' sessions.
  const auto users = [](bool arePanel) {
    return fmt::format(
        " FROM pg_stat_activity WHERE usesysid IS NOT NULL AND pid <> pg_backend_pid() AND "
        "(usename = current_user AND application_name = current_setting('application_name')) = {} AND "
        "pid IN (SELECT pid FROM pg_locks JOIN pg_class ON oid = relation WHERE "
        "relnamespace = current_schema()::regnamespace AND "
        "database = (SELECT oid FROM pg_database WHERE datname = current_database()))",
        arePanel);
  };
  TRY(connection.Execute("SELECT pg_terminate_backend(pid)" + users(true)));
  const auto others =
      TRY(connection.Query<std::string>(fmt::format("SELECT {}", SessionName) + users(false)));
  if (others.empty()) return {};
  return Fail("the database is in use by {}, and nothing was changed; try again when that has ended",
              Join(others, ", "));
}

}  // namespace db
