// What a whole panel answers while something outside it keeps some of its requests waiting.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "app/panel_fixture.h"
#include "base/text/text.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/postgres_relay.h"
#include "support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;

class WaitsTest : public test::PanelTest {
 protected:
  void TearDown() override {
    PanelTest::TearDown();
    Relay.reset();
  }

  std::optional<test::PostgresRelay> Relay;
};

// Returns the status of the answer, or 0 if none of several requests is answered within a second. On a busy
// machine, one may take longer.
int statusWithinASecond(std::uint16_t port, const std::string& target, const std::string& headers = "") {
  for (int attempt = 0; attempt < 5; ++attempt) {
    const auto begun = std::chrono::steady_clock::now();
    const int status = test::Ask(port, target, headers).Status;
    if (std::chrono::steady_clock::now() - begun < 1s) return status;
  }
  return 0;
}

// Asks for the same on many connections at once, and returns how often each status came.
class Crowd {
 public:
  Crowd(int size, const std::function<int(int)>& ask) {
    for (int i = 0; i < size; ++i)
      threads_.emplace_back([this, ask, i] {
        const int status = ask(i);
        const std::lock_guard lock(mutex_);
        ++statuses_[status];
      });
  }

  std::map<int, int> Statuses() {
    threads_.clear();
    return statuses_;
  }

 private:
  std::mutex mutex_;
  std::map<int, int> statuses_;
  std::vector<std::jthread> threads_;
};

TEST_P(WaitsTest, ASilentPostgresHoldsUpNobodyAndNoStop) {
  if (GetParam() != test::Engine::Postgres) GTEST_SKIP() << "needs a server";
  auto variables = FreshVariables();
  Relay.emplace();
  variables["TOLVI_DB_DSN"] = Relay->Through(variables["TOLVI_DB_DSN"]);
  const test::RunningPanel& panel = StartPanel(variables);
  panel.AddAnn(50);

  const std::string list = "GET /panel/api/inbounds/list";
  Relay->FallSilent();
  Crowd crowd(100, [&](int) { return test::Ask(panel.Port, list, panel.Authorization).Status; });
  EXPECT_EQ(statusWithinASecond(panel.Port, "GET /"), 200) << "the login page needs no database";
  EXPECT_THAT(crowd.Statuses(), testing::ElementsAre(testing::Pair(503, 100)));

  EXPECT_EQ(statusWithinASecond(panel.Port, list, panel.Authorization), 503);
  EXPECT_EQ(statusWithinASecond(panel.SubPort, "GET /sub/key"), 503);
  Relay->Speak();
  const Context patience = Context().WithTimeout(20s);
  while (test::Ask(panel.Port, list, panel.Authorization).Status != 200) ASSERT_TRUE(patience.Sleep(5ms));

  Relay->FallSilent();
  const auto begun = std::chrono::steady_clock::now();
  panel.Panel->Stop();
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 30s);
  Relay->Speak();
}

// Another program may hold the database's lock for seconds.
TEST_P(WaitsTest, ALockedDatabaseKeepsNoDeviceFromItsSubscription) {
  const auto variables = FreshVariables();
  const test::RunningPanel& panel = StartPanel(variables);
  panel.AddAnn(50);
  const auto fetch = [&](int device) {
    return test::Ask(panel.SubPort, "GET /sub/key", fmt::format("X-HWID: device {}\r\n", device)).Status;
  };
  EXPECT_EQ(fetch(0), 200);
  db::Database other(db::SourceOf(Environment(variables)));
  EXPECT_TRUE(other.Transaction([&](db::Handle& transaction) -> Result<void> {
    if (transaction.IsPostgres()) TRY(transaction.Execute("LOCK TABLE client_hwids IN EXCLUSIVE MODE"));
    Crowd crowd(40, [&](int device) { return fetch(device + 1); });
    EXPECT_EQ(statusWithinASecond(panel.SubPort, "GET /sub/key", "X-HWID: device 0\r\n"), 200);
    EXPECT_THAT(crowd.Statuses(), testing::ElementsAre(testing::Pair(200, 40)));
    return {};
  }));
}

// Returns the cookies that the answer sets, as a browser sends them back.
std::string cookiesOf(const test::Answer& answer) {
  std::string cookies;
  for (const std::string& line : Split(answer.Head, '\n'))
    if (line.starts_with("Set-Cookie: ")) cookies += line.substr(12, line.find(';') - 12) + "; ";
  return "Cookie: " + cookies + "\r\n";
}

TEST_P(WaitsTest, AFloodOfLoginsKeepsNobodyOutWhoWasThereBefore) {
  const test::RunningPanel& panel = StartPanel(FreshVariables());
  ASSERT_TRUE(panel.Panel->Wings.Access.Users.UpdateUser(1, "ann", "right"));
  const auto login = [&](std::string headers, int address, const std::string& name) {
    const test::Answer visit = test::Ask(panel.Port, "GET /csrf-token", headers);
    if (!visit.Header("Set-Cookie").empty()) headers += cookiesOf(visit);
    headers +=
        fmt::format("X-CSRF-Token: {}\r\nX-Forwarded-For: 10.0.0.{}\r\nContent-Type: application/json\r\n",
                    FindText(test::Json(visit.Body), "obj"), address);
    return test::Ask(panel.Port, "POST /login", headers,
                     CompactJson(json::object{{"username", name}, {"password", "right"}}));
  };
  const auto isIn = [](const test::Answer& answer) { return answer.Body.contains("true"); };
  const test::Answer earlier = login("", 1, "ann");
  ASSERT_TRUE(isIn(earlier));
  const std::string all = cookiesOf(earlier);
  const std::string known = "Cookie: " + all.substr(all.find("; ") + 2);  // without the session

  std::atomic<bool> ends = false;
  Crowd crowd(60, [&](int i) {
    for (int name = 0; !ends; ++name) login("", i + 10, fmt::format("guess {}", name));  // none is blocked
    return 0;
  });
  while (isIn(login("", 2, "ann"))) {
  }
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(isIn(login(known, 3, "ann")));
  ends = true;
}

TEST_P(WaitsTest, AFifoAsPageTemplateHoldsUpNoRequest) {
  const test::RunningPanel& panel = StartPanel(FreshVariables());
  panel.AddAnn(50);
  const test::TemporaryFolder folder;
  ASSERT_EQ(::mkfifo((folder / "index.html").c_str(), 0600), 0);
  ASSERT_TRUE(panel.Panel->Wings.Storage.Settings.SetString("subThemeDir", folder.Path()));
  EXPECT_EQ(statusWithinASecond(panel.SubPort, "GET /sub/key?html=1"), 200);
}

TEST_ON_BOTH_ENGINES(WaitsTest);

}  // namespace
