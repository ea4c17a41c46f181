#include "store/traffic/masters.h"

#include "store/clients_fixture.h"
#include "store/traffic/limits.h"
#include "store/traffic/rows.h"

namespace {

constexpr UnixMs hour = 3'600'000;

class GlobalTrafficsTest : public test::ClientsTest {
 protected:
  void SetUp() override {
    ClientsTest::SetUp();
    if (IsSkipped()) return;
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "a", .Up = 6, .Down = 6}));
  }
  void Push(const char* master, const std::vector<ClientGlobalTraffic>& traffics) {
    EXPECT_EQ(
        Write([&](store::Write& write) { return store::AcceptGlobalTraffic(write, master, Mark, traffics); }),
        "");
  }
  std::string ToldSince(const char* master, UnixMs mark) {
    std::string all;
    for (const auto& told : store::GlobalTrafficSince(Database(), master, mark).Take())
      all += fmt::format("{} {} {}", told.Email, told.Up, told.BesideUp);
    return all;
  }
  std::string Shown() {
    const auto rows = store::GetAllClientTraffics(Database(), Now).value();
    return fmt::format("{} {}", rows[0].Up, rows[0].Down);
  }

  UnixMs Mark = 1;  // of the master that pushes
};

TEST_P(GlobalTrafficsTest, TheLargestOfAllCounts) {
  EXPECT_EQ(Shown(), "6 6");
  Push("m", {{.Email = "a", .Up = 1, .Down = 1},
             {.Email = "a", .Up = 5, .Down = 7},
             {.Email = "A", .Up = 99},
             {.Email = "x", .Up = 99}});
  Push(" n ", {{.Email = "a", .Up = 7, .Down = -1}});
  Push(" ", {{.Email = "a", .Up = 99}});
  EXPECT_EQ(Shown(), "7 7");
  EXPECT_EQ(Column("SELECT up FROM client_traffics"), "6");
  EXPECT_EQ(Column("SELECT master_guid FROM client_global_traffics ORDER BY master_guid"), "m n");
  Now += 24 * hour;
  EXPECT_EQ(Shown(), "7 7");
  Now += 1;
  EXPECT_EQ(Shown(), "6 6");
}

TEST_P(GlobalTrafficsTest, TheLatestFetchOfASubscriptionIsKnownWhereverItWas) {
  for (const auto& [told, latest] : {std::pair(5, "5"), {0, "5"}, {4, "5"}, {6, "6"}}) {
    Push("m", {{.Email = "a", .LastSubFetch = told}});
    EXPECT_EQ(Column("SELECT last_sub_fetch FROM client_traffics"), latest) << told;
  }
}

TEST_P(GlobalTrafficsTest, NamesThatDifferInCaseAreTwoClients) {
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "A", .Up = 1}));
  Push("m", {{.Email = "A", .Up = 70}, {.Email = "a", .Up = 8}});
  std::map<std::string, std::int64_t> used;
  for (const ClientTraffic& row : store::GetAllClientTraffics(Database(), Now).Take())
    used[row.Email] = row.Up;
  EXPECT_EQ(used, (std::map<std::string, std::int64_t>{{"A", 70}, {"a", 8}}));
}

TEST_P(GlobalTrafficsTest, AQuotaThatWasUsedElsewhereIsUsedUpForADay) {
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET total = 100"));
  Push("m", {{.Email = "a", .Up = 100}});
  const auto depleted = [&] { return store::DepletedEmails(Database(), {"a"}, Now).value().size(); };
  EXPECT_EQ(depleted(), 1U);
  Now += 23 * hour;
  EXPECT_EQ(depleted(), 1U);
  Now += 2 * hour;
  EXPECT_EQ(depleted(), 0U);
}

TEST_P(GlobalTrafficsTest, UnchangedValuesAreWrittenOnceAnHour) {
  const auto stamp = [&] { return Column("SELECT updated_at FROM client_global_traffics"); };
  Push("m", {{.Email = "a", .Up = 5}});
  const std::string first = stamp();
  Now += hour - 1;
  Push("m", {{.Email = "a", .Up = 5}});
  EXPECT_EQ(stamp(), first);
  Push("m", {{.Email = "a", .Up = 5, .Down = 1}});
  EXPECT_EQ(stamp(), std::to_string(Now));
  Now += hour;
  Push("m", {{.Email = "a", .Up = 5, .Down = 1}});
  EXPECT_EQ(stamp(), std::to_string(Now));
}

TEST_P(GlobalTrafficsTest, AResetForgetsThem) {
  Push("m", {{.Email = "a", .Up = 50}});
  Push("n", {{.Email = "a", .Up = 60}});
  EXPECT_EQ(Write([](store::Write& write) { return store::ClearGlobalTraffic(write, {"a"}); }), "");
  EXPECT_EQ(Shown(), "6 6");
}

TEST_P(GlobalTrafficsTest, AMasterHearsOfResetsSinceAMark) {
  Push("m", {{.Email = "a", .Up = 50}});
  Mark = 2;
  Push("m", {{.Email = "a", .Up = 60}});
  EXPECT_EQ(ToldSince("m", 1), "") << "she has gone on";
  EXPECT_EQ(Write([](store::Write& write) { return store::ClearGlobalTraffic(write, {"a"}); }), "");
  EXPECT_EQ(ToldSince("m", 1), "");
  for (const std::int64_t up : {7, 9}) {
    Push("m", {{.Email = "a", .Up = up, .BesideUp = 3}});
    EXPECT_EQ(ToldSince("m", 1), fmt::format("a {} 3", up));
  }
  EXPECT_EQ(ToldSince("m", 2) + ToldSince("n", 1), "");
}

TEST_P(GlobalTrafficsTest, ANodeGetsWhatItsClientsUsed) {
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "b"}));
  ASSERT_TRUE(
      Database().Execute("INSERT INTO node_client_traffics(node_id, email, client_id, up) "
                         "SELECT 4, 'as the node calls her', id, 2 FROM client_traffics WHERE email = 'a'"));
  Push("m", {{.Email = "a", .Up = 50}});
  const auto rows = store::GetNodeClientTraffics(Database(), 4, Now).value();
  ASSERT_EQ(rows.size(), 1U);
  EXPECT_EQ(rows[0].Up, 50);
  EXPECT_EQ(rows[0].BesideUp, 4) << "of her own 6, the node counts 2";
}

TEST_ON_BOTH_ENGINES(GlobalTrafficsTest);

}  // namespace
