#include "store/traffic/rows.h"

#include "store/clients_fixture.h"
#include "store/traffic/ips.h"

namespace {

class ClientTrafficsTest : public test::ClientsTest {
 protected:
  ClientTraffic Traffic(const std::string& email) {
    return db::First<ClientTraffic>(Database(), "WHERE email = ?", email).value_or(ClientTraffic());
  }
  std::string Emails() { return Column("SELECT email FROM client_traffics ORDER BY email"); }
};

TEST_P(ClientTrafficsTest, ClientsThatJoinGetRows) {
  ASSERT_TRUE(db::Insert(
      Database(), ClientTraffic{.InboundId = 1, .Enable = true, .Email = "a", .Up = 5, .ResetCount = 2}));
  WriteDespiteFaults([](store::Write& write) {
    return store::AddClientStats(write, 2,
                                 {{.Email = "a", .TotalGB = 7, .ResetDay = 3},
                                  {.Email = ""},
                                  {.Email = "b", .Enable = true},
                                  {.Email = "b", .TotalGB = 9}});
  });
  EXPECT_EQ(Emails(), "a b");
  const ClientTraffic a = Traffic("a");
  EXPECT_EQ(a.InboundId, 2);
  EXPECT_EQ(a.Up, 5);
  EXPECT_EQ(a.ResetCount, 2);
  EXPECT_EQ(a.Total, 7);
  EXPECT_EQ(a.ResetDay, 3);
  EXPECT_FALSE(a.Enable);
  EXPECT_EQ(Traffic("b").Total, 9);
  EXPECT_EQ(Write([](store::Write& write) {
              return store::AddClientStats(write, 1, {{.Email = "c"}, {.Email = "d", .ResetWeekday = 8}});
            }),
            "client resetWeekday must be between 0 and 7, got: 8\n");
  EXPECT_EQ(Emails(), "a b");
}

TEST_P(ClientTrafficsTest, AChangedClientKeepsItsCounters) {
  for (const char* email : {"a", "b"})
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Enable = true, .Email = email, .Up = 5, .Total = 9}));
  const auto update = [&](const char* email, const Client& client) {
    return Write([&](store::Write& write) { return store::UpdateClientStat(write, email, client); });
  };
  EXPECT_EQ(update("a", {.Email = "c"}), "");
  EXPECT_EQ(Emails(), "b c");
  EXPECT_EQ(Traffic("c").Up, 5);
  EXPECT_EQ(Traffic("c").Total, 0);
  EXPECT_FALSE(Traffic("c").Enable);
  EXPECT_EQ(update("nobody", {.Email = "x"}), "");
  EXPECT_NE(update("c", {.Email = "b"}), "");
  EXPECT_EQ(Emails(), "b c");
}

TEST_P(ClientTrafficsTest, RowsFollowSettingsThatWereReplaced) {
  AddInbound(1, "vless", "[]");
  AddInbound(2, "vless", R"([{"email": "elsewhere"}])");
  for (const char* email : {"gone", "elsewhere", "same", "changed"})
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = email, .Up = 5}));
  const auto old =
      SettingsDocument::Parse(
          R"({"clients": [{"email": "gone"}, {"email": "elsewhere"}, {"email": "same", "totalGB": 1}, {"email": "changed"}]})")
          .value();
  const auto settings =
      SettingsDocument::Parse(
          R"({"clients": [{"email": "same", "totalGB": 1}, {"email": "changed", "totalGB": 3}, {"email": "new", "totalGB": 4}]})")
          .value();
  WriteDespiteFaults(
      [&](store::Write& write) { return store::UpdateClientTraffics(write, 1, old, settings); });
  EXPECT_EQ(Emails(), "changed elsewhere gone new same") << "what he has used may not be charged yet";
  EXPECT_EQ(Traffic("changed").Total, 3);
  EXPECT_EQ(Traffic("changed").InboundId, 0);
  EXPECT_EQ(Traffic("changed").Up, 5);
  EXPECT_EQ(Traffic("same").Total, 0);  // nothing to write
  EXPECT_EQ(Traffic("new").InboundId, 1);
}

TEST_P(ClientTrafficsTest, CountersAndTimesAreSet) {
  for (const char* email : {"a", "b", "c"})
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Enable = *email != 'b', .Email = email}));
  EXPECT_EQ(Write([](store::Write& write) -> Result<void> {
              TRY(store::UpdateClientTrafficByEmail(write, "a", -5, INT64_MAX));
              return store::BumpClientsLastOnline(write, {"a", "b", "a", ""});
            }),
            "");
  EXPECT_EQ(Traffic("a").Up, 0);
  EXPECT_LT(Traffic("a").Down, INT64_MAX);
  EXPECT_EQ(Column("SELECT email FROM client_traffics WHERE last_online = ? ORDER BY email", Now), "a b");
  EXPECT_EQ(store::CountClientTraffics(Database()), 3);
  EXPECT_EQ(store::GetActiveClientTraffics(Database(), {"a", "x", "c"}, Now)->size(), 2U);
  EXPECT_EQ(store::TrafficDisabledEmails(Database(), {"a", "b", "x"}),
            (std::unordered_set<std::string>{"b"}));
}

TEST_P(ClientTrafficsTest, ARowTellsWhoItBelongsTo) {
  AddInbound(1, "vless", R"([{"email": "a", "id": "u", "subId": "s", "tgId": 7, "enable": false}])");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.InboundId = 99, .Enable = true, .Email = "a", .Up = 3}));
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.InboundId = 1, .Email = "hidden", .Up = 4}));
  const auto get = [&](const char* email) {
    return store::GetClientTrafficByEmail(Database(), email, Now).value();
  };
  EXPECT_EQ(get("a")->UUID + get("a")->SubId, "us");
  EXPECT_EQ(get("a")->InboundId, 1);
  EXPECT_FALSE(get("hidden")) << "somebody who was deleted may leave his traffic";
  EXPECT_FALSE(get("x"));

  ASSERT_TRUE(Database().Execute("UPDATE client_inbounds SET password_override = 'key'"));
  EXPECT_EQ(store::SearchClientTraffic(Database(), "u")->Email, "a");
  EXPECT_EQ(store::SearchClientTraffic(Database(), "key")->Email, "a");
  for (const char* other : {"", "s", "x"})
    EXPECT_TRUE(store::SearchClientTraffic(Database(), other).error().Is(db::NotFound)) << other;

  const auto own = store::GetClientTrafficTgBot(Database(), 7).value();
  ASSERT_EQ(own.size(), 1U);
  EXPECT_EQ(own[0].Up, 3);
  EXPECT_EQ(own[0].UUID, "u");
  EXPECT_FALSE(own[0].Enable);  // as the directory says
  EXPECT_TRUE(store::GetClientTrafficTgBot(Database(), 0)->empty());
  EXPECT_EQ(store::GetInboundsTrafficSummary(Database())->size(), 1U);
}

TEST_ON_BOTH_ENGINES(ClientTrafficsTest);

}  // namespace
