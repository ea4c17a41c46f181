// What an operator does every day with 50,000 clients in ten inbounds, or as many as the first argument says,
// while the PostgreSQL server that TEST_POSTGRES_DSN names seems 20 ms away: the round trips of each action,
// whose number doesn't depend on the machine, and the slowest of them.
#include <unistd.h>

#include "api/api_fixture.h"
#include "base/random.h"
#include "db/record.h"
#include "load.h"
#include "store/schema/tables.h"
#include "store/traffic/ip_limits.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"
#include "support/postgres_relay.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

using bench::Check;
using namespace std::chrono_literals;

// Counts the round trips that everyday actions cost when PostgreSQL is reached through a delaying
// relay, and times the same actions on SQLite. The measure() without parameters builds one panel
// behind the relay and one on a local file, then the other measure() runs each entry of actions()
// on both. Most actions go through Call, which hands a request to the router within this process.
// Rounds and actions follow each other on the same panel, so each finds what the earlier ones
// changed.
constexpr int inboundCount = 10;
constexpr int rounds = 4;  // the first prepares statements
// main may change it before the panels are built. After that it must stay, because the actions
// derive emails of existing clients from it.
int clientCount = 50'000;

std::string emailOf(int i) { return fmt::format("client{}@example.org", i); }

// The expiry lies a day of milliseconds ahead, so no client expires during the run. Each call
// draws a new ID and SubID, even for the same email.
Client clientNamed(const std::string& email) {
  return {.ID = NewUuid(),
          .Email = email,
          .TotalGB = 107'374'182'400,
          .ExpiryTime = SystemClock() + 86'400'000,
          .Enable = true,
          .SubID = RandomLowerText(16),
          .Comment = "a client of the bench",
          .Reset = 30};
}

// A panel whose first client is on all inbounds, and each other one on one.
class Panel {
 public:
  // The order matters: the schema comes before the rows, the user before the inbounds that carry
  // UserId 1, and the token before the first Call, which sends it.
  explicit Panel(db::Source source) : storage_(environment_, Codec(), std::move(source), SystemClock) {
    Check(store::PrepareSchema(storage_.Database));
    Check(db::Insert(storage_.Database, User{.Username = "ann"}));
    // Made once and put in each list, so that the inbounds share one client with the same ID and
    // SubID.
    const Client everywhere = clientNamed("everywhere");
    for (int inbound = 0; inbound < inboundCount; ++inbound) {
      std::vector<Client> clients{everywhere};
      // Deals the clients out in turn: with 50,000 of them, inbound 3 gets 3, 13, 23 and so on up
      // to 49'993. That is 5,000 clients beside the shared one.
      for (int i = inbound; i < clientCount; i += inboundCount) clients.push_back(clientNamed(emailOf(i)));
      add(clients, inbound);
    }
    // The tables have just been filled. ANALYZE gives PostgreSQL's planner their statistics before
    // anything is measured.
    if (storage_.Database.IsPostgres()) Check(storage_.Database.Execute("ANALYZE"));
    token_ = Check(api_.Services.Access.ApiTokens.Create("bench", "admin", 0)).Token;
  }

  json::object Call(const char* method, const std::string& path, const json::object& body = {}) {
    web::Request request{
        .Method = method,
        .Target = "/panel/api/" + path,
        .Headers = {{"Authorization", "Bearer " + token_}, {"Content-Type", "application/json"}},
        .Body = CompactJson(body)};
    const web::Response response = api_.Router.Handle(request);
    json::object answer = Check(ParseJsonObject(response.Body));
    // An action that fails may cost fewer round trips than one that works, so a failure ends the
    // program instead of entering the table.
    if (answer.at("success") == true) return answer;
    fmt::print(stderr, "{}: {}\n", path, response.Body);
    std::exit(2);
  }

  // Returns what is stored of a client, as a form sends it.
  json::object FormOf(const std::string& email) {
    // An empty entry means that the client hasn't been fetched yet. The fetch adds a request to
    // the first round that needs it, and taking the least of the rounds leaves that out.
    json::object& form = forms_[email];
    if (!form.empty()) return form;
    form = Call("GET", "clients/get/" + email).at("obj").at("client").as_object();
    form["id"] = form.at("uuid");
    form.erase("allowedIPs");
    return form;
  }

  std::int64_t FirstInbound() const { return inbounds_.front(); }
  db::Database& Database() { return storage_.Database; }
  wiring::Wings& Wings() { return api_.Wings; }

 private:
  void add(const std::vector<Client>& clients, int number) {
    const json::object settings{{"clients", Check(ParseJson(ToJson(clients).Text))}, {"decryption", "none"}};
    const Inbound inbound{.UserId = 1,
                          .Enable = true,
                          .Port = 10'000 + number,
                          .Protocol = "vless",
                          .Settings = {WrittenJson(settings)},
                          .StreamSettings = {R"({"network":"tcp","security":"none"})"},
                          .Tag = fmt::format("in-{}", number),
                          .Sniffing = {"{}"}};
    Check(storage_.Writer.Run([&](store::Write& write) -> Result<void> {
      // The insert comes first, because the statistics and the client tables need the id that it
      // returns.
      const std::int64_t id = TRY(db::Insert(write, inbound));
      inbounds_.push_back(id);
      TRY(store::AddClientStats(write, id, clients));
      return api_.Wings.Changes.Tables.SyncInbound(write, id,
                                                   TRY(SettingsDocument::Parse(inbound.Settings.Text)));
    }));
  }

  // The members are built in this order, as each needs the one before: the environment the
  // folder's path, the storage the environment, the API the storage. They go in reverse, the
  // folder last.
  const test::TemporaryFolder folder_;
  const Environment environment_ = test::EnvironmentIn(folder_.Path());
  wiring::Storage storage_;
  test::WiredApi api_{storage_};
  std::vector<std::int64_t> inbounds_;
  std::string token_;
  std::map<std::string, json::object> forms_;
};

// Run gets the number of the round, 0 to 3, from which an action can make a new name or value or
// choose another client. MostRoundTrips bounds the cheapest round.
struct Action {
  const char* Name;
  double MostRoundTrips;
  std::function<void(Panel&, int round)> Run;
};

void changeComment(Panel& panel, const std::string& email, int round) {
  json::object form = panel.FormOf(email);
  // The number makes the text differ from round to round. Otherwise the later rounds would send a
  // comment that is already stored.
  form["comment"] = fmt::format("changed {}", round);
  panel.Call("POST", "clients/update/" + email, form);
}

store::ClientIpsByEmail sightings(int round) {
  store::ClientIpsByEmail seen;
  for (int i = 0; i < clientCount; i += 10)
    seen[emailOf(i)] = {{fmt::format("192.0.2.{}", round), SystemClock() / 1000}};
  return seen;
}

std::vector<ClientTraffic> downloads() {
  std::vector<ClientTraffic> clients;
  for (int i = 0; i < clientCount; i += 10) clients.push_back({.Email = emailOf(i), .Down = 1000});
  return clients;
}

// Client 499 exists in the smallest panel too, since main allows no fewer than 1,000. It is
// neither among those disabled, 0 to 3, nor among the last four, which get deleted.
const std::string ann = emailOf(499);

const std::vector<Action>& actions() {
  static const std::vector<Action> actions = {
      {"add a client", 19,
       [](Panel& panel, int round) {
         // Each round needs an email of its own, as the client of the round before is still there.
         const json::object client{{"email", fmt::format("new-{}", round)}, {"enable", true}};
         panel.Call("POST", "clients/add", {{"client", client}, {"inboundIds", {panel.FirstInbound()}}});
       }},
      {"change a client", 15, [](Panel& panel, int round) { changeComment(panel, ann, round); }},
      {"change a client of ten inbounds", 15,
       [](Panel& panel, int round) { changeComment(panel, "everywhere", round); }},
      {"disable a client", 9,
       [](Panel& panel, int round) {
         // Another client each round, since one that is already disabled would leave nothing to
         // change.
         panel.Call("POST", "clients/bulkDisable", {{"emails", {emailOf(round)}}});
       }},
      {"extend a client", 12,
       [](Panel& panel, int) {
         panel.Call("POST", "clients/bulkAdjust",
                    {{"emails", {ann}}, {"addDays", 30}, {"addBytes", 1 << 30}});
       }},
      {"reset a client's traffic", 12,
       [](Panel& panel, int) { panel.Call("POST", "clients/resetTraffic/" + ann); }},
      {"delete a client", 13,
       [](Panel& panel, int round) {
         // Deletes from the end, so no round asks for a client that is gone: of 50,000, round 0
         // takes 49'999 and round 3 takes 49'996.
         panel.Call("POST", "clients/del/" + emailOf(clientCount - 1 - round));
       }},
      {"open a client", 9, [](Panel& panel, int) { panel.Call("GET", "clients/get/" + ann); }},
      {"view the clients", 12, [](Panel& panel, int) { panel.Call("GET", "clients/list/paged?bare=1"); }},
      {"count the clients", 12,
       [](Panel& panel, int) { panel.Call("GET", "clients/list/paged?pageSize=1"); }},
      {"view the inbounds", 5, [](Panel& panel, int) { panel.Call("GET", "inbounds/list/slim?bare=1"); }},
      {"change an inbound", 16,
       [](Panel& panel, int round) {
         const std::string id = std::to_string(panel.FirstInbound());
         // Port and protocol repeat what add() stored for the first inbound, while the remark
         // differs in each round.
         panel.Call("POST", "inbounds/update/" + id + "?bare=1",
                    {{"remark", fmt::format("changed {}", round)},
                     {"enable", true},
                     {"port", 10'000},
                     {"protocol", "vless"},
                     {"settings", R"({"decryption":"none"})"},
                     {"streamSettings", R"({"network":"tcp","security":"none"})"},
                     {"sniffing", "{}"}});
       }},
      {"view the settings", 17, [](Panel& panel, int) { panel.Call("POST", "setting/all"); }},
      {"save the settings", 5,
       [](Panel& panel, int round) {
         panel.Call("POST", "setting/update", {{"pageSize", 20 + round}});
       }},
      {"charge a tenth of the clients", 8,
       [](Panel& panel, int) { Check(panel.Wings().Traffic.Charge.AddTraffic({}, downloads())); }},
      {"store the addresses of a tenth", 4,
       [](Panel& panel, int round) {
         const store::ClientIpsByEmail seen = sightings(round);
         // Answers with this round's sightings and ignores its second argument. at() throws for an
         // email that isn't among them.
         const auto take = [&](const std::string& email, const auto&) { return seen.at(email); };
         Check(store::ReviseClientIps(panel.Database(), seen, {}, take));
         Check(store::RecordLocalClientIps(panel.Database(), "guid", seen, SystemClock()));
       }},
  };
  return actions;
}

// Both values start far above real ones, so that the first round replaces them.
struct Cost {
  double Time = 1e9;  // ms
  test::PostgresRelay::Load Load = {.RoundTrips = 1'000'000};
};

// The least of several rounds, which other jobs disturbed least.
Cost measure(Panel& panel, const Action& action, const test::PostgresRelay* relay) {
  Cost least;
  for (int round = 0; round < rounds; ++round) {
    const auto before = relay ? relay->Passed() : test::PostgresRelay::Load();
    const double time = bench::Milliseconds([&] {
      action.Run(panel, round);
      return 1;
    });
    least.Time = std::min(least.Time, time);
    // Without a relay, as for SQLite, there are no trips to count and only Time is meaningful.
    if (!relay) continue;
    const auto after = relay->Passed();
    // The bytes belong to the round with the fewest trips. Time is minimized by itself, so it may
    // come from another round.
    if (after.RoundTrips - before.RoundTrips < least.Load.RoundTrips)
      least.Load = {after.RoundTrips - before.RoundTrips, after.Sent - before.Sent,
                    after.Received - before.Received};
  }
  return least;
}

int measure() {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  if (!dsn) return 0;
  db::Database server(db::Postgres(dsn));
  // The process id keeps the schemas of runs at the same time apart.
  const std::string schema = fmt::format("bench_{}", getpid());
  Check(server.Execute("CREATE SCHEMA " + schema));
  bool holds = true;
  {
    const test::PostgresRelay relay(20ms);
    Panel far(db::Postgres(relay.Through(dsn) + " options=-csearch_path=" + schema));
    const test::TemporaryFolder folder;
    Panel local(db::Sqlite(folder / "panel.db"));
    double slowest = 0;
    for (const Action& action : actions()) {
      const double onSqlite = measure(local, action, nullptr).Time;
      const auto [time, load] = measure(far, action, &relay);
      slowest = std::max(slowest, time);
      holds &= bench::Row(fmt::format("round trips to {}", action.Name), static_cast<double>(load.RoundTrips),
                          bench::Bound::Most, action.MostRoundTrips,
                          fmt::format("{:.0f} ms, {:.2f} MB there, {:.2f} back; {:.0f} ms on SQLite", time,
                                      load.Sent / 1e6, load.Received / 1e6, onSqlite));
    }
    holds &= bench::Row("seconds of the slowest action, 20 ms away from the database", slowest / 1000,
                        bench::Bound::Most, 1);
  }
  // Goes over the direct connection, after the block above has ended both panels and the relay.
  Check(server.Execute("DROP SCHEMA " + schema + " CASCADE"));
  return holds ? 0 : 1;
}

}  // namespace

int main(int count, char** arguments) {
  // atoi gives 0 for text that isn't a number, which then becomes 1,000 clients.
  if (count > 1) clientCount = std::max(1000, std::atoi(arguments[1]));
  return bench::OnAWorker(measure);
}
