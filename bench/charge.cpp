// The charge and the reset at midnight among 50,000 clients of one inbound, or as many as the first argument
// says. With TEST_POSTGRES_DSN, the charge is measured on PostgreSQL too.
#include "base/logging/logger.h"
#include "base/random.h"
#include "db/expressions.h"
#include "db/record.h"
#include "postgres.h"
#include "store/schema/tables.h"
#include "store/traffic/rows.h"
#include "support/recording_runtime.h"
#include "support/temporary_folder.h"
#include "table.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using bench::Check;

// 100 GiB, as 100 × 2^30 bytes. A client that downloads this much has used up its total in a
// single charge.
constexpr std::int64_t quota = 107'374'182'400;
// Not a constant, because `main` may replace it. That has to happen before a Panel is built or
// `some` is called, as both read it.
int clientCount = 50'000;

std::string emailOf(int i) { return fmt::format("client{}@example.org", i); }

// Spread over the whole table, as the active clients of a real panel are.
std::vector<std::string> some(int count) {
  // The step is a whole number: 100 of 50,000 clients gives 500, so clients 0, 500, 1,000 and so
  // on to 49,500. The count must lie between 1 and clientCount; above that the step would be 0 and
  // each email the same.
  std::vector<std::string> emails;
  for (int i = 0; i < count; ++i) emails.push_back(emailOf(i * (clientCount / count)));
  return emails;
}

std::vector<ClientTraffic> downloads(const std::vector<std::string>& emails, std::int64_t bytes) {
  std::vector<ClientTraffic> clients;
  for (const std::string& email : emails) clients.push_back({.Email = email, .Down = bytes});
  return clients;
}

class Panel {
 public:
  // Without a DSN, on SQLite.
  explicit Panel(const std::string& dsn = "")
      : Storage(environment_, Codec(), dsn.empty() ? db::Sqlite(folder_ / "panel.db") : db::Postgres(dsn),
                SystemClock) {
    // The tables must exist before the write below fills them.
    Check(store::PrepareSchema(Storage.Database));
    // Each client starts enabled, with an expiry ahead of the clock and nothing used of its quota,
    // so none is due until a measurement makes it so.
    std::vector<Client> all;
    for (int i = 0; i < clientCount; ++i)
      all.push_back({.ID = NewUuid(),
                     .Email = emailOf(i),
                     .TotalGB = quota,
                     .ExpiryTime = SystemClock() + 86'400'000,
                     .Enable = true,
                     .SubID = RandomLowerText(16),
                     .Reset = 30});
    const json::object settings{{"clients", ParseJson(ToJson(all).Text).value()}};
    const Inbound inbound{
        .Enable = true, .Protocol = "vless", .Settings = {WrittenJson(settings)}, .Tag = "web"};
    // The inbound goes first, since the traffic rows and the client tables both need its id. All
    // three steps share one write.
    Check(Storage.Writer.Run([&](store::Write& write) -> Result<void> {
      const std::int64_t id = TRY(db::Insert(write, inbound));
      TRY(store::AddClientStats(write, id, all));
      return Wings.Changes.Tables.SyncInbound(write, id, TRY(SettingsDocument::Parse(inbound.Settings.Text)));
    }));
    // PostgreSQL plans its queries by statistics, which may be missing right after a bulk load.
    // Gathering them here keeps the measured plans from depending on when autovacuum comes by.
    if (!dsn.empty()) Check(Storage.Database.Execute("ANALYZE clients, client_inbounds, client_traffics"));
  }

  // Tells whether the charge disabled clients. A failed charge goes through Check, so it isn't
  // mistaken for a quick one.
  bool Charge(const std::vector<ClientTraffic>& clients) {
    const bool disabled = Check(Wings.Traffic.Charge.AddTraffic({}, clients)).ClientsDisabled;
    router_.Calls();
    return disabled;
  }

 private:
  // Members are built in the order of declaration, so these three must stay above Storage and
  // Wings, which are made from them. Destruction runs the other way, and the folder outlives the
  // database in it.
  test::TemporaryFolder folder_;
  const Environment environment_ = test::EnvironmentIn(folder_.Path());
  test::RecordingRouter router_;

 public:
  wiring::Storage Storage;
  wiring::Wings Wings{Storage, {}, &router_};
};

// The least that a charge needs: one update, and one search for clients that are due or used up.
std::size_t bareSql(db::Database& database, const std::string& rows) {
  std::size_t found = 0;
  Check(database.Transaction([&](db::Handle& handle) -> Result<void> {
    // `rows` is a JSON array of [email, up, down], which the names "name", "a" and "b" follow in
    // that order. The clock comes first among the values because its placeholder stands first in
    // the statement.
    TRY(handle.Execute(
        "UPDATE client_traffics SET up = up + given.a, down = down + given.b, last_online = ? FROM " +
            db::Given(handle, "name", {"a", "b"}) + " WHERE email = given.name",
        SystemClock(), rows));
    // Runs after the update in the same transaction, so it sees the new sums. An expiry or a total
    // of 0 means no limit; with a total of 100, a client is found from 100 used bytes on.
    found = TRY(handle.Query<std::int64_t>(
                    "SELECT id FROM client_traffics WHERE enable AND ((expiry_time > 0 AND "
                    "expiry_time <= ?) OR (total > 0 AND up + down >= total))",
                    SystemClock()))
                .size();
    return {};
  }));
  return found;
}

// With 50,000 clients, 5,000 of them move 1,000 bytes each. That is so little beside the quota
// that repeated rounds don't use anyone up, and the time is that of plain counting.
bool moving(Panel& panel, const char* engine) {
  const auto clients = downloads(some(clientCount / 10), 1000);
  // The baseline's rows are written before the measurement, so it isn't charged for making its own
  // input.
  json::array rows;
  for (const ClientTraffic& client : clients)
    rows.push_back(json::array{client.Email, client.Up, client.Down});
  const std::string text = CompactJson(rows);
  return bench::AtMost(
      fmt::format("a charge with a tenth moving, beside bare SQL, on {}", engine), 2,
      [&] { return panel.Charge(clients); }, [&] { return bareSql(panel.Storage.Database, text); });
}

// Has a panel of its own, filled like the one on SQLite, so both engines do the same work.
bool movingOnPostgres(const std::string& dsn) {
  Panel panel(dsn);
  return moving(panel, "PostgreSQL");
}

// Settings that don't parse make the charge log a warning whenever it tries.
bool idle(Panel& panel) {
  db::Database& database = panel.Storage.Database;
  const std::string settings = Check(database.Query<std::string>("SELECT settings FROM inbounds")).at(0);
  // One brace too many makes the document invalid while it stays as long as before.
  Check(database.Execute("UPDATE inbounds SET settings = ?", settings + "}"));
  // Every client is named, but with 0 bytes, so nothing moves.
  const auto clients = downloads(some(clientCount), 0);
  const std::size_t warnings = logger::GetLogs(1000, "warning").size();
  const double time = bench::Milliseconds([&] { return panel.Charge(clients); });
  // Only the warnings that came during the charge count, not those of earlier measurements. This
  // relies on the log level that `measure` sets.
  const std::size_t parsed = logger::GetLogs(1000, "warning").size() - warnings;
  // The valid text must be back before `together` runs on the same panel.
  Check(database.Execute("UPDATE inbounds SET settings = ?", settings));
  return bench::Row("settings parsed by a charge with none moving and none due", static_cast<double>(parsed),
                    bench::Bound::Most, 0, fmt::format("{:.1f} ms", time));
}

// The fastest times in which clients run out together, and are then reset and enabled at midnight.
struct Cycle {
  // Larger than any time to be expected, in milliseconds, so the first round replaces it.
  double RunningOut = 1e9;
  double Reset = 1e9;
};

// Each round charges the whole quota, which makes up + down reach the total, and then resets the
// same clients. Without the reset, the next round would find them used up already and measure
// something else.
Cycle measureCycle(Panel& panel, int count) {
  const auto emails = some(count);
  const auto clients = downloads(emails, quota);
  Cycle fastest;
  for (int round = 0; round < 3; ++round) {
    fastest.RunningOut =
        std::min(fastest.RunningOut, bench::Milliseconds([&] { return panel.Charge(clients); }));
    const auto reset = [&] { return panel.Wings.Changes.ClientResets.BulkResetTraffic(emails); };
    fastest.Reset = std::min(fastest.Reset, bench::Milliseconds(reset));
  }
  return fastest;
}

// Compares times of whole groups, not per client: 30 ms for many against 20 ms for one gives 1.5.
// The limit of 20 for the reset is for a tenth of all clients, 5,000 by default.
bool together(Panel& panel) {
  const Cycle one = measureCycle(panel, 1);
  const auto row = [](const char* what, double many, double single, double limit) {
    return bench::Row(what, many / single, bench::Bound::Most, limit,
                      fmt::format("{:.1f} ms against {:.1f}", many, single));
  };
  const bool runOut = row("100 clients of one inbound running out together, beside one",
                          measureCycle(panel, 100).RunningOut, one.RunningOut, 2);
  const bool reset = row("the reset at midnight of a tenth that ran out, beside one",
                         measureCycle(panel, clientCount / 10).Reset, one.Reset, 20);
  // Both rows are measured by now, so a failure of the first doesn't hide the second.
  return runOut && reset;
}

int measure() {
  logger::SetLevel(logger::Level::Warning);
  Panel panel;
  // The elements of a braced list are evaluated from left to right, and all of them, even after
  // one has failed. `idle` and `together` rely on that order, since one restores the settings that
  // the other needs.
  const bool hold[] = {moving(panel, "SQLite"), bench::OnPostgres(movingOnPostgres), idle(panel),
                       together(panel)};
  return std::ranges::count(hold, false) ? 1 : 0;
}

}  // namespace

int main(int count, char** arguments) {
  // At least 100, because `together` picks 100 distinct clients. Text that isn't a number makes
  // atoi return 0 and so ends up at 100 as well.
  if (count > 1) clientCount = std::max(100, std::atoi(arguments[1]));
  return bench::OnAWorker(measure);
}
