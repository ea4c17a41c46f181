// A share of a database's connections, for a busy user that must not take them all. Thread-safe.
#pragma once

#include <condition_variable>

#include "base/mutex.h"
#include "db/database.h"

namespace db {

class Share final : public Handle {
 public:
  // At most `connections` statements run at a time. Further ones wait, and fail after 10 s.
  Share(Database& database, int connections) : database_(database), free_(connections) {}

  bool IsPostgres() const override { return database_.IsPostgres(); }
  Result<std::int64_t> Run(const std::string& sql, std::span<const Value> values,
                           const EachRow& each) override;

  // See Database::Snapshot. It counts as one statement, and is cheaper than several.
  Result<void> Snapshot(const std::function<Result<void>(Handle&)>& work);

  // See Database::UntilReplaced.
  Context UntilReplaced() { return database_.UntilReplaced(); }

 private:
  class Turn;

  Database& database_;
  Mutex mutex_;
  std::condition_variable freed_;
  int free_ GUARDED_BY(mutex_);
};

}  // namespace db
