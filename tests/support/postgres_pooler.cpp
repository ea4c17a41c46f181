/*
 * Runs pgbouncer on loopback in front of the database of a DSN. The constructor writes its
 * configuration, starts it and waits until a query gets through. Tests then connect with Dsn, and
 * Stop ends the pooler while the caller carries on.
 */
#include "support/postgres_pooler.h"

#include <csignal>

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files/files.h"
#include "db/database.h"

namespace test {
namespace {

using namespace std::chrono_literals;

// Its clients name no schema, as it refuses that. Any name of a database leads to the one of the DSN.
constexpr const char* configuration = R"([databases]
* = {0}
[pgbouncer]
listen_addr = 127.0.0.1
listen_port = {1}
unix_socket_dir =
auth_type = any
pool_mode = transaction
default_pool_size = {2}
)";

// In pgbouncer's words, the schema of "options=-csearch_path=test" is "connect_query='SET search_path TO
// test'".
std::string forPooler(std::string dsn) {
  // "host=x options=-csearch_path=test" becomes "host=x connect_query='SET search_path TO test'".
  // A DSN without the option stays as it is.
  constexpr std::string_view option = " options=-csearch_path=";
  const std::size_t at = dsn.find(option);
  if (at == dsn.npos) return dsn;
  return dsn.substr(0, at) + " connect_query='SET search_path TO " + dsn.substr(at + option.size()) + "'";
}

}  // namespace

// The exit status doesn't matter here, only that the program could be run.
bool PostgresPooler::IsInstalled() {
  return RunCommand({}, {.Program = "pgbouncer", .Arguments = {"--version"}}).has_value();
}

PostgresPooler::PostgresPooler(const std::string& dsn, int sessions) {
  const std::string file = folder_ / "pgbouncer.ini";
  EXPECT_TRUE(WriteFile(file, fmt::format(fmt::runtime(configuration), forPooler(dsn), Port, sessions)));
  Command serve{.Program = "pgbouncer", .Arguments = {"--quiet", file}};
  // pgbouncer refuses to run as root.
  if (::getuid() == 0) serve.Arguments.insert(serve.Arguments.end(), {"--user", "postgres"});
  process_ = ChildProcess::Start(serve, {.Line = [](auto) {}, .Ended = [](const auto&) {}}).value();
  const Context patience = Context().WithTimeout(30s);
  // The query has to pass through to PostgreSQL, so success shows that both the pooler and the
  // server behind it answer.
  while (!db::Database(db::Postgres(Dsn())).Execute("SELECT 1"))
    if (!patience.Sleep(10ms)) throw std::runtime_error("pgbouncer did not start");
}

bool PostgresPooler::Stop(const std::function<void()>& meanwhile) {
  // On SIGINT pgbouncer lets running work finish before it exits, so `meanwhile` is called
  // repeatedly to let the caller complete its own.
  process_->Signal(SIGINT);
  const Context patience = Context().WithTimeout(20s);
  while (process_->Running() && !patience.Ended()) {
    meanwhile();
    process_->WaitFor(100ms);
  }
  // False if it still runs after about 20 seconds.
  return !process_->Running();
}

// Needs no password, as "auth_type = any" accepts any user.
std::string PostgresPooler::Dsn() const {
  return fmt::format("host=127.0.0.1 port={} dbname=panel user=panel", Port);
}

}  // namespace test
