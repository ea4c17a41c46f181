// What the nodes cost their master: merging the report of a node with 10,000 clients, pushing them, serving
// 32 nodes, and how long other changes wait while thousands of clients come to a node, move and change there.
#include "app/panel_fixture.h"
#include "base/encoding/uuid.h"
#include "base/random.h"
#include "db/expressions.h"
#include "db/record.h"
#include "postgres.h"
#include "runtime/node/inbound_form.h"
#include "store/schema/tables.h"
#include "support/ports.h"
#include "support/small_node.h"
#include "support/temporary_folder.h"
#include "table.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using bench::Check;

constexpr int rounds = 15;

// Measures how long write transactions last.
class TimedHandle final : public db::Handle {
 public:
  TimedHandle(std::unique_ptr<db::Handle> handle, std::atomic<double>& held)
      : handle_(std::move(handle)), held_(held) {}

  bool IsPostgres() const override { return false; }
  Result<std::int64_t> Run(const std::string& sql, std::span<const db::Value> values,
                           const EachRow& each) override {
    if (sql == "BEGIN IMMEDIATE") begun_ = std::chrono::steady_clock::now();
    auto done = handle_->Run(sql, values, each);
    if (begun_ && (sql == "COMMIT" || sql == "ROLLBACK")) {
      const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - *begun_;
      held_ = held_ + time.count();
      begun_.reset();
    }
    return done;
  }

 private:
  const std::unique_ptr<db::Handle> handle_;
  std::atomic<double>& held_;
  std::optional<std::chrono::steady_clock::time_point> begun_;
};

// What a node with one inbound reports. Every fifth client has moved `moved` bytes.
std::vector<Inbound> reportOf(const std::string& tag, int clients, std::int64_t moved) {
  std::vector<Client> entries;
  Inbound inbound{
      .Id = 1, .Up = moved * clients / 5, .Enable = true, .Port = 443, .Protocol = "vless", .Tag = tag};
  for (int i = 0; i < clients; ++i) {
    const std::string email = fmt::format("client{}@{}.example.org", i, tag);
    entries.push_back({.ID = "6f1a2c3e-0000-4000-8000-000000000000",
                       .Email = email,
                       .TotalGB = 107'374'182'400,
                       .Enable = true,
                       .SubID = fmt::format("{:016}", i)});
    inbound.ClientStats.push_back(
        {.Enable = true, .Email = email, .Up = i % 5 ? 0 : moved, .Total = 107'374'182'400});
  }
  inbound.Settings.Text =
      WrittenJson(json::object{{"clients", ParseJson(ToJson(entries).Text).value()}, {"decryption", "none"}});
  return {inbound};
}

class Master {
 public:
  Master() : Storage(environment_, Codec(), source(), SystemClock) {
    Check(store::PrepareSchema(Storage.Database));
    Wings.emplace(Storage, wiring::Wings::Hooks());
  }

  // Returns the milliseconds for which the writer was held since the last call.
  double TakeHeld() { return held_.exchange(0); }

  std::int64_t Add(Node node) { return Check(db::Insert(Storage.Database, node)); }

 private:
  db::Source source() {
    db::Source source = db::Sqlite(folder_ / "panel.db");
    source.Open = [this, open = source.Open]() -> Result<std::unique_ptr<db::Handle>> {
      return std::make_unique<TimedHandle>(TRY(open()), held_);
    };
    return source;
  }

  const test::TemporaryFolder folder_;
  const Environment environment_ = test::EnvironmentIn(folder_.Path());
  std::atomic<double> held_ = 0;

 public:
  wiring::Storage Storage;
  std::optional<wiring::Wings> Wings;
};

// The least that charging takes: the counters of the inbound and of the clients, and the new baselines.
void bareSql(Master& master, std::int64_t nodeId, const std::vector<Inbound>& report) {
  json::array rows;
  for (const ClientTraffic& client : report[0].ClientStats)
    if (client.Up) rows.push_back(json::array{client.Email, 1000, client.Up});
  const std::string text = CompactJson(rows);
  Check(master.Storage.Writer.Run([&](store::Write& write) -> Result<void> {
    const std::string given = db::Given(write, "name", {"more", "reported"});
    TRY(write.Execute("UPDATE inbounds SET up = ? WHERE tag = ?", report[0].Up, report[0].Tag));
    TRY(write.Execute(
        "UPDATE client_traffics SET up = up + given.more FROM " + given + " WHERE email = given.name", text));
    // For an UPDATE, SQLite would read the whole list for each of the node's rows.
    TRY(
        write.Execute("INSERT INTO node_client_traffics(node_id, email, up, down) "
                      "SELECT ?, name, reported, 0 FROM " +
                          given + " WHERE TRUE ON CONFLICT(node_id, email) DO UPDATE SET up = excluded.up",
                      nodeId, text));
    return {};
  }));
}

bool merging() {
  Master master;
  const std::int64_t id = master.Add({.Name = "far", .Enable = true, .Guid = "far", .Status = "online"});
  const auto remote = Check(master.Wings->Runtime.Router.RemoteFor(id));
  const auto merge = [&](std::vector<Inbound> report) {
    master.TakeHeld();
    Check(master.Wings->Nodes.Merger.SetRemoteTraffic(*remote, {.Inbounds = std::move(report)}, {}));
    return master.TakeHeld();
  };
  std::int64_t moved = 1000;
  merge(reportOf("web", 10'000, moved));
  const std::string text = ToJson(reportOf("web", 10'000, moved)).Text;
  double parsing = 1e9, idle = 1e9, moving = 1e9, bare = 1e9;
  for (int round = 0; round < rounds; ++round) {
    std::vector<Inbound> report;
    parsing = std::min(parsing, bench::Milliseconds([&] {
                         report = Check(ListFromJson<Inbound>(text));
                         return report.size();
                       }));
    idle = std::min(idle, merge(reportOf("web", 10'000, moved)));
    moving = std::min(moving, merge(reportOf("web", 10'000, moved += 1000)));
    master.TakeHeld();
    bareSql(master, id, reportOf("web", 10'000, moved += 1000));
    bare = std::min(bare, master.TakeHeld());
  }
  const auto remark = [](double a, double b) { return fmt::format("{:.1f} ms against {:.1f}", a, b); };
  const bool rests =
      bench::Row("the writer's time for an idle node of 10,000 clients, beside parsing its report",
                 idle / parsing, bench::Bound::Most, 0.2, remark(idle, parsing));
  return bench::Row("the writer's time for 2,000 of them moving, beside bare SQL", moving / bare,
                    bench::Bound::Most, 3, remark(moving, bare)) &&
         rests;
}

struct Waits {
  double Attaching = 1e9, Moving = 1e9, Changing = 1e9;  // ms
};

// A master and its node, both whole panels. Those without a DSN are on SQLite.
class Pair {
 public:
  Pair(const std::string& dsn, const std::string& nodeDsn)
      : master_(variables(folder_ / "master", dsn)), node_(variables(folder_ / "node", nodeDsn)) {
    wiring::Wings& there = node_.Panel->Wings;
    id_ = Check(db::Insert(wings_.Storage.Database,
                           Node{.Name = "far",
                                .Scheme = "http",
                                .Address = "127.0.0.1",
                                .Port = node_.Port,
                                .BasePath = "/",
                                .ApiToken = Check(there.Access.ApiTokens.Create("master", "admin", 0)).Token,
                                .Enable = true,
                                .AllowPrivateAddress = true,
                                .Guid = Check(there.Storage.Settings.GetPanelGuid()),
                                .Status = "online"}));
    here_ = add(nullptr);
    first_ = add(id_);
    second_ = add(id_);
  }

  // Brings that many clients to the node, moves them to another inbound there, and switches them off.
  void Measure(int clients, Waits& least) {
    std::vector<std::string> emails;
    std::vector<ClientCreatePayload> added;
    for (int i = 0; i < clients; ++i) {
      emails.push_back(fmt::format("client{}@example.org", i));
      added.push_back(
          {.Client = {.ID = NewUuid(), .Email = emails.back(), .Enable = true}, .InboundIds = {here_}});
    }
    Check(bulk_.BulkCreate(std::move(added)));
    measure(least.Attaching, [&] { Check(bulk_.BulkAttach(emails, {first_})); });
    measure(least.Moving, [&] {
      Check(bulk_.BulkAttach(emails, {second_}));
      Check(bulk_.BulkDetach(emails, {first_}));
    });
    measure(least.Changing, [&] { Check(bulk_.BulkSetEnable(emails, false)); });
  }

 private:
  static std::map<std::string, std::string> variables(const std::string& folder, const std::string& dsn) {
    return {{"TOLVI_DB_FOLDER", folder},  {"TOLVI_BIN_FOLDER", folder},
            {"TOLVI_LOG_FOLDER", folder}, {"TOLVI_DB_TYPE", dsn.empty() ? "sqlite" : "postgres"},
            {"TOLVI_DB_DSN", dsn},        {"TOLVI_IPV4_ECHO", ""},
            {"TOLVI_IPV6_ECHO", ""}};
  }

  std::int64_t add(const json::value& nodeId) const {
    const json::object inbound{{"enable", true},
                               {"port", test::FreePort()},
                               {"protocol", "vless"},
                               {"nodeId", nodeId},
                               {"settings", {{"decryption", "none"}}}};
    return master_.Post("/inbounds/add", inbound).at("obj").at("id").to_number<std::int64_t>();
  }

  // The first run tells the node, and the next one takes over what it has made of that.
  void sync() const {
    for (int run = 0; run < 2; ++run) wings_.Nodes.Sync.Run(Context(), id_, {});
  }

  // Notes how long any other write waits on one of the panels until the node has the change.
  void measure(double& least, const std::function<void()>& change) {
    std::atomic<bool> isOver = false;
    const auto longestWait = [&](const test::RunningPanel& panel) {
      double longest = 0;
      for (; !isOver; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
        longest = std::max(longest, bench::Milliseconds([&] {
                             return Check(panel.Panel->Wings.Storage.Writer.Run([](store::Write& write) {
                                      write.MustLast = false;
                                      return write.Query<int>("SELECT 1");
                                    }))
                                 .size();
                           }));
      return longest;
    };
    auto here = std::async(std::launch::async, longestWait, std::cref(master_));
    auto there = std::async(std::launch::async, longestWait, std::cref(node_));
    change();
    sync();
    isOver = true;
    least = std::min(least, std::max(here.get(), there.get()));
  }

  const test::TemporaryFolder folder_;
  const test::RunningPanel master_, node_;
  wiring::Wings& wings_ = master_.Panel->Wings;
  changes::BulkClients& bulk_ = wings_.Changes.BulkClients;
  std::int64_t id_ = 0;
  std::int64_t here_ = 0, first_ = 0, second_ = 0;  // inbounds, of which the node has two
};

// Each round has panels of its own: clients who have been on the node before take it twice as long.
Waits waitsFor(int clients, std::string_view engine) {
  Waits least;
  const auto measure = [&](const std::string& dsn, const std::string& nodeDsn) {
    Pair(dsn, nodeDsn).Measure(clients, least);
    return true;
  };
  const auto onPostgres = [&](const std::string& dsn) {
    return bench::OnPostgres([&](auto& nodeDsn) { return measure(dsn, nodeDsn); });
  };
  for (int round = 0; round < 5; ++round)
    engine == "SQLite" ? measure("", "") : bench::OnPostgres(onPostgres);
  return least;
}

bool waiting(std::string_view engine) {
  const Waits few = waitsFor(2'500, engine), many = waitsFor(10'000, engine);
  const auto compare = [&](const char* what, double Waits::*wait) {
    return bench::Row(fmt::format("the wait for 10,000 clients who {}, beside 2,500, on {}", what, engine),
                      many.*wait / few.*wait, bench::Bound::Most, 6,
                      fmt::format("{:.0f} ms against {:.0f}", many.*wait, few.*wait));
  };
  const bool hold[] = {
      compare("come to a node", &Waits::Attaching), compare("move there", &Waits::Moving),
      compare("change there", &Waits::Changing),
      bench::Row(fmt::format("seconds that another change waits for those who come, on {}", engine),
                 many.Attaching / 1000, bench::Bound::Most, 1)};
  return std::ranges::count(hold, false) == 0;
}

// An operator adds one client to a large inbound, or changes the inbound itself.
bool pushing() {
  test::SmallNode node;
  const net::HttpClient http;
  const Codec codec;
  const runtime::NodeTransport transport({.Http = http, .Codec = codec});
  runtime::Remote remote(node.Record(), transport, [](auto) { return 1; });
  Inbound inbound = reportOf("web", 10'000, 0).front();
  const std::string body = runtime::FormBody(runtime::InboundForm(inbound, "web")).Text;
  const auto send = [&] {
    return Check(transport.Send(Context(), node.Record(), "panel/api/bare", {.Method = "POST", .Body = body}))
        .Status;
  };
  int round = 0;
  const auto push = [&] {
    inbound.Remark = std::to_string(++round);
    return Check(remote.Push(Context(), 1, inbound, "web", ""));
  };
  const auto add = [&] {
    Inbound next = inbound;
    const std::string email = fmt::format("late{}", ++round);
    next.Settings.Text.insert(next.Settings.Text.find('[') + 1, fmt::format(R"({{"email":"{}"}},)", email));
    Check(remote.AddClient(Context(), next, {.Email = email}));
    remote.AdvancePushedInbound(inbound, next);
    inbound = std::move(next);
    return Check(remote.Push(Context(), 1, inbound, "web", ""));  // there is nothing left to push
  };
  push();
  const bool holds[] = {
      bench::AtMost("pushing an inbound with 10,000 clients, beside sending the same bytes", 30, push, send),
      bench::AtMost("adding one client to it, beside sending the inbound's bytes", 20, add, send)};
  return std::ranges::count(holds, false) == 0;
}

// Each report differs from the one before.
void answer(test::SmallNode& node, const std::string& tag) {
  std::vector<std::string> answers;
  for (const std::int64_t moved : {1000, 2000})
    answers.push_back(test::HttpAnswer(R"({"success":true,"msg":"","obj":)" +
                                       ToJson(reportOf(tag, 1000, moved)).Text + "}"));
  node.Do("GET /panel/api/inbounds/list", [answers, count = std::make_shared<std::atomic<int>>()](
                                              const auto&) { return answers[++*count % 2]; });
}

bool manyNodes() {
  constexpr int count = 32;
  Master master;
  std::list<test::SmallNode> nodes;
  for (int i = 0; i < count; ++i) {
    answer(nodes.emplace_back(), fmt::format("node{}", i));
    Node record = nodes.back().Record();
    record.Name = record.Guid = fmt::format("node{}", i);
    master.Add(record);
  }
  const auto tick = [&] {
    master.Wings->Nodes.TrafficSyncJob.Run(Context());
    master.Wings->Nodes.TrafficSyncJob.WaitUntilIdle();
    return 0;
  };
  const auto fastest = [&](int enabled) {
    Check(master.Storage.Database.Execute("UPDATE nodes SET enable = (id <= ?)", enabled));
    double time = 1e9;
    for (int round = 0; round < rounds; ++round) time = std::min(time, bench::Milliseconds(tick));
    return time;
  };
  fastest(count);  // takes over their inbounds
  const double one = fastest(1);
  const double all = fastest(count);
  return bench::Row("serving 32 nodes of 1,000 clients, beside one", all / one, bench::Bound::Most, 40,
                    fmt::format("{:.1f} ms against {:.1f}", all, one));
}

int measure() {
  logger::SetLevel(logger::Level::Error);
  const bool hold[] = {merging(), pushing(), manyNodes(), waiting("SQLite"),
                       bench::OnPostgres([](auto&) { return waiting("PostgreSQL"); })};
  return std::ranges::count(hold, false) ? 1 : 0;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
