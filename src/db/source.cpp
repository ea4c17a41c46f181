/*
 * Turns the environment into a database source, and wraps a running transaction as one. SourceOf
 * takes PostgreSQL if the environment asks for it and otherwise SQLite with the tuning read here.
 * Within yields a source whose handles pass each statement on to the transaction.
 */
#include "base/logging/logger.h"
#include "base/process/environment.h"
#include "base/text/text.h"
#include "db/database.h"

namespace db {
namespace {

// Lets a caller own and destroy a handle while the transaction behind it goes on. The wrapped
// handle must outlive this one.
class Borrowed final : public Handle {
 public:
  explicit Borrowed(Handle& handle) : handle_(handle) {}

  bool IsPostgres() const override { return handle_.IsPostgres(); }
  Result<std::int64_t> Run(const std::string& sql, std::span<const Value> values,
                           const EachRow& each) override {
    return handle_.Run(sql, values, each);
  }

 private:
  Handle& handle_;
};

// An empty result leaves the default of the source as it is.
std::optional<int> mostConnections(const Environment& environment) {
  const auto most = environment.FindNumber("TOLVI_DB_MAX_OPEN_CONNS", 2, 1000);
  return most ? std::optional(static_cast<int>(*most)) : std::nullopt;
}

// An invalid value is ignored, so that the panel still starts.
SqliteTuning tuningOf(const Environment& environment) {
  SqliteTuning tuning{.KeepsLogs = true};
  const std::string mode = Trim(environment.Get("TOLVI_DB_JOURNAL_MODE"));
  // A blank mode and WAL both leave JournalMode untouched, and " delete " sets it to "DELETE".
  if (EqualIgnoringCase(mode, "DELETE")) tuning.JournalMode = "DELETE";
  else if (!mode.empty() && !EqualIgnoringCase(mode, "WAL"))
    logger::Warning("TOLVI_DB_JOURNAL_MODE must be WAL or DELETE, using the default");
  if (const auto time = environment.FindNumber("TOLVI_DB_BUSY_TIMEOUT", 0, 600'000))
    tuning.BusyTimeout = std::chrono::milliseconds(*time);
  if (const auto most = mostConnections(environment)) tuning.MostConnections = *most;
  return tuning;
}

}  // namespace

// The source refers to `transaction`, so it must not be opened, nor its handles used, after that
// has ended.
Source Within(Handle& transaction) {
  return {
      .IsPostgres = transaction.IsPostgres(),
      .Open = [&]() -> Result<std::unique_ptr<Handle>> { return std::make_unique<Borrowed>(transaction); },
      .IsNested = true};
}

Source SourceOf(const Environment& environment) {
  if (environment.IsPostgres()) {
    Source source = Postgres(environment.GetDBDSN());
    if (const auto most = mostConnections(environment)) source.MostConnections = *most;
    return source;
  }
  const std::string type = Trim(environment.Get("TOLVI_DB_TYPE"));
  // Another type, such as "mysql", gets the warning and still opens SQLite.
  if (!type.empty() && !EqualIgnoringCase(type, "sqlite"))
    logger::Warning("TOLVI_DB_TYPE must be sqlite or postgres, using the default");
  return Sqlite(environment.GetDBPath(), tuningOf(environment));
}

}  // namespace db
