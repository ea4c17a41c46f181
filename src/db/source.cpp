#include <charconv>

#include "base/environment.h"
#include "base/logger.h"
#include "base/text.h"
#include "db/database.h"

namespace db {
namespace {

// An unusable value is no reason not to start.
void readNumber(const Environment& environment, const char* name, int least, int most,
                const std::function<void(int)>& use) {
  const std::string text = Trim(environment.Get(name));
  if (text.empty()) return;
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error == std::errc() && end == text.data() + text.size() && number >= least && number <= most)
    return use(number);
  logger::Warning("database: {} must be a number from {} to {}, using the default", name, least, most);
}

SqliteTuning tuningOf(const Environment& environment) {
  SqliteTuning tuning;
  const std::string mode = Trim(environment.Get("TOLVI_DB_JOURNAL_MODE"));
  if (EqualIgnoringCase(mode, "DELETE")) tuning.JournalMode = "DELETE";
  else if (!mode.empty() && !EqualIgnoringCase(mode, "WAL"))
    logger::Warning("database: TOLVI_DB_JOURNAL_MODE must be WAL or DELETE, using the default");
  readNumber(environment, "TOLVI_DB_BUSY_TIMEOUT", 0, 600'000,
             [&](int number) { tuning.BusyTimeout = std::chrono::milliseconds(number); });
  readNumber(environment, "TOLVI_DB_MAX_OPEN_CONNS", 2, 1000,
             [&](int number) { tuning.MostConnections = number; });
  return tuning;
}

}  // namespace

Source SourceOf(const Environment& environment) {
  if (environment.IsPostgres()) return Postgres(environment.GetDBDSN());
  return Sqlite(environment.GetDBPath(), tuningOf(environment));
}

}  // namespace db
