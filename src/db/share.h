// A share of a database's connections, for a busy user that must not take them all. Thread-safe.
#pragma once

#include <condition_variable>
#include <mutex>

#include "db/handle.h"

namespace db {

class Share final : public Handle {
 public:
  // At most `connections` statements run at a time; further ones wait.
  Share(Handle& database, int connections) : database_(database), free_(connections) {}

  bool IsPostgres() const override { return database_.IsPostgres(); }
  Result<std::int64_t> Run(const std::string& sql, std::span<const Value> values,
                           const EachRow& each) override;

 private:
  class Turn;

  Handle& database_;
  std::mutex mutex_;
  std::condition_variable freed_;
  int free_;
};

}  // namespace db
