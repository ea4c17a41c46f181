// Changes of clients beside the least work that they need, and pages of clients beside their search alone.
#include "base/random.h"
#include "db/record.h"
#include "postgres.h"
#include "store/schema/tables.h"
#include "store/traffic/rows.h"
#include "store/views/client_lists.h"
#include "store/views/text_search.h"
#include "support/recording_runtime.h"
#include "support/temporary_folder.h"
#include "table.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using bench::Check;

// Each call makes a new ID, even for the same email. Whoever wants to update a client has to keep
// the returned value and change that, as `visit` does.
Client named(const std::string& email) {
  return {.ID = NewUuid(),
          .Flow = "xtls-rprx-vision",
          .Email = email,
          .TotalGB = 107'374'182'400,
          .ExpiryTime = 1'893'456'000'000,
          .Enable = true,
          .SubID = "sub-" + email,
          .Comment = "a client of the bench",
          .TrafficReset = "never",
          .TrafficResetDay = 1,
          .CreatedAt = 1'767'225'600'000,
          .UpdatedAt = 1'767'225'600'000};
}

// A panel with one inbound.
class Panel {
 public:
  // Without a DSN, on SQLite.
  explicit Panel(int clients, const std::string& dsn = "")
      : storage_(environment_, Codec(), dsn.empty() ? db::Sqlite(folder_ / "panel.db") : db::Postgres(dsn),
                 SystemClock) {
    // The body runs once all members are built, including `wings_`, which is declared last and
    // used here.
    Check(store::PrepareSchema(storage_.Database));
    std::vector<Client> all;
    for (int i = 0; i < clients; ++i) all.push_back(named(fmt::format("client{}@example.org", i)));
    json::object settings{{"decryption", "none"}, {"clients", ParseJson(ToJson(all).Text).value()}};
    // The member named Inbound hides the type within this class, hence the leading colons.
    const ::Inbound inbound{.Enable = true,
                            .Port = 443,
                            .Protocol = "vless",
                            .Settings = {WrittenJson(settings)},
                            .StreamSettings = {R"({"network":"tcp","security":"reality"})"},
                            .Tag = "web"};
    Check(storage_.Writer.Run([&](store::Write& write) -> Result<void> {
      // Keeps the id in the member, from which the benches take it to attach clients. The two
      // steps after it need it too.
      Inbound = TRY(db::Insert(write, inbound));
      TRY(store::AddClientStats(write, Inbound, all));
      return wings_.Changes.Tables.SyncInbound(write, Inbound,
                                               TRY(SettingsDocument::Parse(inbound.Settings.Text)));
    }));
  }

  // Stays 0 until the constructor's write has inserted the inbound.
  std::int64_t Inbound = 0;
  db::Database& Database() { return storage_.Database; }
  changes::Directory& Clients() { return wings_.Changes.Directory; }
  changes::BulkClients& Bulk() { return wings_.Changes.BulkClients; }

 private:
  // The order matters: the storage is built from the folder and the environment, and the wings
  // from the storage and the router.
  test::TemporaryFolder folder_;
  const Environment environment_ = test::EnvironmentIn(folder_.Path());
  wiring::Storage storage_;
  test::RecordingRouter router_;
  wiring::Wings wings_{storage_, {}, &router_};
};

// The second argument is a count and not an end: (0, 1) gives client0 alone. The names must match
// those that the constructor gives.
std::vector<std::string> emails(int from, int count) {
  std::vector<std::string> emails;
  for (int i = from; i < from + count; ++i) emails.push_back(fmt::format("client{}@example.org", i));
  return emails;
}

bool oneClient() {
  Panel panel(10'000);
  // Taken before any client is added, so the baseline parses and writes the settings of exactly
  // 10,000 clients in every round.
  const std::string text = Check(panel.Database().Query<std::string>("SELECT settings FROM inbounds"))[0];
  // Gives each call a new email (new0, new1 and so on), since the clients of earlier rounds aren't
  // deleted.
  int added = 0;
  return bench::AtMost(
      "one client added to 10,000, beside rewriting their settings", 2.5,
      [&] {
        Check(panel.Clients().Create(
            {.Client = named(fmt::format("new{}", added++)), .InboundIds = {panel.Inbound}}));
        return added;
      },
      [&] {
        json::value settings = ParseJson(text).value();
        return Check(panel.Database().Execute("UPDATE inbounds SET settings = ? WHERE id = ?",
                                              WrittenJson(settings), panel.Inbound));
      });
}

// A client comes, changes and goes.
int visit(Panel& panel, std::int64_t inbound) {
  Client guest = named("guest");
  Check(panel.Clients().Create({.Client = guest, .InboundIds = {inbound}}));
  guest.Comment = "changed";
  Check(panel.Clients().UpdateByEmail("guest", {.Client = guest}));
  Check(panel.Clients().DeleteByEmail("guest", false));
  return 1;
}

// Large documents outgrow the caches, which the limit allows for. Work that grew with the square would
// give 10.
bool growth() {
  // One visit among 20,000 clients is set against ten among 2,000. If the work grows in line with
  // the clients, both handle as much and the ratio is about 1; with the square it is 100 / 10 =
  // 10.
  Panel empty(0), small(2'000), large(20'000);
  const auto tenVisits = [&] {
    for (int i = 0; i < 10; ++i) visit(small, small.Inbound);
    return 10;
  };
  const bool withItsOwn = bench::AtMost(
      "changes among 20,000 clients, beside ten times as many among 2,000", 2,
      [&] { return visit(large, large.Inbound); }, tenVisits);
  // Added to the large panel with no clients of its own, so that whatever a visit there costs
  // beyond one in the empty panel comes from the clients next door.
  const std::int64_t neighbour =
      Check(db::Insert(large.Database(),
                       Inbound{.Enable = true, .Protocol = "vless", .Settings = {"{}"}, .Tag = "neighbour"}));
  const bool withOthers = bench::AtMost(
      "changes in an empty inbound next to 20,000 clients, beside a lone one", 2,
      [&] { return visit(large, neighbour); }, [&] { return visit(empty, empty.Inbound); });
  // Both were measured above, so the second is reported even if the first fails.
  return withItsOwn && withOthers;
}

bool manyClients() {
  Panel panel(10'000);
  bool hold = true;
  // Runs the same change with 1,000 emails and with one. A limit of 20 instead of 1,000 means that
  // the work for the whole group must be shared and not repeated for each client.
  const auto compare = [&](const char* name, const auto& change) {
    hold &= bench::AtMost(
        fmt::format("{} 1,000 clients of 10,000, beside one", name), 20,
        [&] { return change(emails(0, 1000)); }, [&] { return change(emails(0, 1)); });
  };
  // Off and then on again, so the clients end as they began and every round has something to
  // switch. Enabling alone would change nothing from the second round on.
  compare("switching", [&](const auto& emails) {
    Check(panel.Bulk().BulkSetEnable(emails, false));
    return Check(panel.Bulk().BulkSetEnable(emails, true)).Changed;
  });
  // Each round moves the expiry by another day, so this one needs no step back.
  compare("adjusting", [&](const auto& emails) {
    return Check(panel.Bulk().BulkAdjust(emails, {.AddDays = 1})).Adjusted;
  });
  compare("creating and deleting", [&](const auto& emails) {
    std::vector<ClientCreatePayload> payloads;
    std::vector<std::string> created;
    for (const std::string& email : emails) {
      created.push_back("new-" + email);
      payloads.push_back({.Client = named(created.back()), .InboundIds = {panel.Inbound}});
    }
    Check(panel.Bulk().BulkCreate(payloads));
    return Check(panel.Bulk().BulkDelete(created, false)).Deleted;
  });
  return hold;
}

bool searchedPage(const std::string& dsn) {
  Panel panel(50'000, dsn);
  db::Database& database = panel.Database();
  // Gives a third of the clients an expiry long past, so the list holds expired clients as well as
  // running ones.
  Check(database.Execute("UPDATE clients SET expiry_time = 1 WHERE id % 3 = 0"));
  // Comes after the update above, so that the planner's statistics include it.
  if (database.IsPostgres()) Check(database.Execute("ANALYZE clients, client_traffics"));
  // Matches 11 clients: number 4999 and the numbers 49990 to 49999. All fit within the 25 rows of
  // the bare search.
  const std::string text = "ent4999";
  // The same search over the same text, sorted by traffic too, but returning ids alone. The id as
  // second key settles the order of clients with equal traffic.
  const store::Sql search =
      store::Sql()
          .Add("SELECT c.id FROM clients AS c LEFT JOIN client_traffics AS ct ON ct.email = c.email WHERE ")
          .Add(store::ContainsText(
              database, {"c.email", "c.sub_id", "c.comment", "c.uuid", "c.password", "c.auth"}, text))
          .Add(" ORDER BY ct.up + ct.down, c.id LIMIT 25");
  // The bare page may take twice the time of its search, the one with sums three times.
  const auto compare = [&](const char* page, double limit, bool isBare) {
    return bench::AtMost(
        fmt::format("{} of 50,000 clients, beside its search, on {}", page,
                    dsn.empty() ? "SQLite" : "PostgreSQL"),
        limit,
        [&] {
          const store::ClientPageParams params{.Search = text, .Sort = "traffic", .Bare = isBare};
          return Check(store::ListPaged(database, params, {.Now = SystemClock()})).Filtered;
        },
        [&] {
          int found = 0;
          Check(database.Run(search.Text, search.Values, [&](const db::Row&) { ++found; }));
          return found;
        });
  };
  const bool holds = compare("a page", 2, true);
  // The page with sums is measured first in this expression, so it runs whatever the first result
  // was.
  return compare("a page and sums", 3, false) && holds;
}

int measure() {
  // Each bench builds its own panels, so none sees the changes of another, and all run even if an
  // early one fails.
  const bool hold[] = {oneClient(), growth(), manyClients(), searchedPage(""),
                       bench::OnPostgres(searchedPage)};
  return std::ranges::count(hold, false) ? 1 : 0;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
