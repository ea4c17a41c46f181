// A real pgbouncer between a panel and the PostgreSQL server of the tests. It gives each transaction another
// session, as the poolers of hosted databases do.
//
//   if (!test::PostgresPooler::IsInstalled()) GTEST_SKIP();
//   const test::PostgresPooler pooler(dsn);
//   db::Database database(db::Postgres(pooler.Dsn()));
#pragma once

#include "base/process/child_process.h"
#include "support/ports.h"
#include "support/temporary_folder.h"

namespace test {

class PostgresPooler {
 public:
  static bool IsInstalled();

  // Needs a DSN of keywords, as ./test and the fixtures make them. At most `sessions` transactions run at
  // once.
  explicit PostgresPooler(const std::string& dsn, int sessions = 20);

  std::string Dsn() const;

  // Ends it as a service manager does: it waits for all transactions. Returns whether they ended in time,
  // while `meanwhile` runs again and again.
  bool Stop(const std::function<void()>& meanwhile);

  const std::int64_t Port = FreePort();

 private:
  const TemporaryFolder folder_;
  std::unique_ptr<ChildProcess> process_;
};

}  // namespace test
