#include <filesystem>
#include <numeric>

#include "base/logging/logger.h"
#include "changes/traffic/core_traffic.h"
#include "changes/traffic/traffic_fixture.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/node.h"
#include "store/directory/rows.h"
#include "store/traffic/masters.h"
#include "store/traffic/outbounds.h"

namespace {

using test::Day;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr std::int64_t cap = db::LargestCounter;

// A connection that is lost after the server has committed, when `commitsLeft` has counted down to 0.
class LossyConnection final : public db::Handle {
 public:
  LossyConnection(std::unique_ptr<db::Handle> real, int& commitsLeft)
      : real_(std::move(real)), commitsLeft_(commitsLeft) {}

  bool IsPostgres() const override { return true; }
  Result<std::int64_t> Run(const std::string& sql, std::span<const db::Value> values,
                           const EachRow& each) override {
    const std::int64_t changed = TRY(real_->Run(sql, values, each));
    if (sql == "COMMIT" && commitsLeft_-- == 0) return Fail("server closed the connection unexpectedly");
    return changed;
  }

 private:
  const std::unique_ptr<db::Handle> real_;
  int& commitsLeft_;
};

class ChargeTest : public test::TrafficTest {
 protected:
  changes::Hooks Hooks() override {
    changes::Hooks hooks = TrafficTest::Hooks();
    hooks.ResetMtprotoQuotas = [this](const auto& emails) { quotasReset_ = emails; };
    hooks.InvalidateSubClients = [this](std::int64_t id) { staleSubscriptions_.push_back(id); };
    return hooks;
  }

  // As if the core's counters had been read.
  void read(const std::map<std::string, std::int64_t>& downloads) {
    std::vector<core::Counter> counters;
    for (const auto& [name, bytes] : downloads) counters.push_back({name + ">>>traffic>>>downlink", bytes});
    Xray().Counters().Take(counters);
  }

  // As if a server of the panel's own had counted this for ann.
  static core::CoreTraffic served(std::int64_t tunnel, std::int64_t bytes, std::int64_t row = 0) {
    return changes::TrafficOf({{.TrafficID = row,
                                .Email = row ? "ann" : "",
                                .InboundID = tunnel,
                                .InboundTag = "tunnel",
                                .Down = bytes}});
  }

  OutboundTraffics outbound() { return store::GetOutboundsTraffic(Database()).value().at(0); }

  void report(const std::string& master, const std::string& email, std::int64_t bytes, UnixMs age) {
    ASSERT_TRUE(db::Insert(
        Database(),
        ClientGlobalTraffic{.MasterGuid = master, .Email = email, .Up = bytes, .UpdatedAt = Now - age}));
  }

  std::vector<std::string> quotasReset_;
  std::vector<std::int64_t> staleSubscriptions_;
};

TEST_P(ChargeTest, BytesReachTheRowsThatTheyName) {
  const auto web =
      AddInbound({.Protocol = "vless", .Tag = "web"}, {Named("ann"), Named("bob"), Named("eve")});
  const auto far = AddInbound({.Protocol = "vless", .Tag = "far", .NodeID = AddNode()});
  ASSERT_TRUE(
      Database().Execute("UPDATE client_traffics SET last_online = ? WHERE email = 'eve'", Now + Day));

  ASSERT_TRUE(Traffic().Charge.AddTraffic({{.IsInbound = true, .Tag = "web", .Up = 1, .Down = 2},
                                           {.IsInbound = true, .Tag = "web", .Up = 10},
                                           {.IsOutbound = true, .Tag = "web", .Up = 100},
                                           {.IsInbound = true, .Tag = "far", .Up = 5}},
                                          {{.Email = "ann", .Up = 3, .Down = 4},
                                           {.Email = "bob", .Up = 30, .TrafficID = Row("ann").Id},
                                           {.Email = "bob", .Up = 300, .TrafficID = 999},
                                           {.Email = "bob"},
                                           {.Email = "eve", .Up = -5, .Down = 1},
                                           {.Email = "ANN", .Up = 7},
                                           {.Email = std::string("a\0\"", 3), .Up = 7}}));
  EXPECT_EQ(std::pair(StoredInbound(web).Up, StoredInbound(web).Down), std::pair(11L, 2L));
  EXPECT_EQ(StoredInbound(far).Up, 0);
  const auto figures = [&](const char* email) {
    return std::vector{Row(email).Up, Row(email).Down, Row(email).LastOnline};
  };
  EXPECT_THAT(figures("ann"), ElementsAre(33, 4, Now));
  EXPECT_THAT(figures("bob"), ElementsAre(0, 0, 0));
  EXPECT_THAT(figures("eve"), ElementsAre(0, 1, Now + Day));
}

TEST_P(ChargeTest, CountersStopAtTheCapAndLimitsHoldThere) {
  const auto web = AddInbound({.Total = cap, .Protocol = "vless", .Tag = "web"},
                              {Limited("ann", {.TotalGB = cap, .Enable = true})});
  for (int round = 0; round < 2; ++round) {
    Xray().Counters().Restart();
    std::vector<core::Counter> counters;
    for (const char* name : {"user>>>ann", "inbound>>>web", "outbound>>>direct"})
      for (const char* way : {"uplink", "downlink"})
        counters.push_back({fmt::format("{}>>>traffic>>>{}", name, way), cap - 10});
    Xray().Counters().Take(counters);
    Xray().Counters().News();  // or both rounds would be added up for the pages, beyond 64 bits
    Traffic().Charge.SettleTraffic();
  }
  EXPECT_THAT(
      (std::vector{Row("ann").Up, Row("ann").Down, StoredInbound(web).Down, outbound().Up, outbound().Total}),
      testing::Each(cap));
  EXPECT_FALSE(Row("ann").Enable);
  EXPECT_FALSE(StoredInbound(web).Enable);
}

TEST_P(ChargeTest, LimitsDecideWhatBecomesOfAClient) {
  ASSERT_TRUE(Settings().SetString("timeLocation", "Asia/Tehran"));
  Now += 21 * 3'600'000 + 500;  // January 2nd has just begun there
  const struct {
    const char* Email;
    Client Limits;
    std::optional<std::int64_t> Uses;
    const char* State;
    std::int64_t Renewals = 0;
  } cases[] = {
      {"below its quota", {.TotalGB = 1000, .Enable = true}, 999, "on, 999 bytes"},
      {"at its quota", {.TotalGB = 1000, .Enable = true}, 1000, "off, 1000 bytes"},
      {"expires now", {.ExpiryTime = Now, .Enable = true}, {}, "off, expired, 0 bytes"},
      {"expires soon", {.ExpiryTime = Now + 1, .Enable = true}, {}, "on, 0 days left, 0 bytes"},
      {"never used", {.ExpiryTime = -Day, .Enable = true}, {}, "on, not started, 0 bytes"},
      {"only connected", {.ExpiryTime = -3 * Day, .Enable = true}, 0, "on, 3 days left, 0 bytes"},
      {"starts for ever", {.ExpiryTime = INT64_MIN, .Enable = true}, 1, "on, 2932896 days left, 1 bytes"},
      {"due", {.ExpiryTime = Now - Day, .Enable = true, .Reset = 30}, 5, "on, 29 days left, 0 bytes", 1},
      {"due and off",
       {.TotalGB = 5, .ExpiryTime = Now - Day, .Reset = 30},
       5,
       "on, 29 days left, 0 bytes",
       1},
      {"long due",
       {.ExpiryTime = Now - 65 * Day, .Enable = true, .Reset = 30},
       5,
       "on, 25 days left, 0 bytes",
       3},
      {"out of renewals",
       {.ExpiryTime = Now - 65 * Day, .Enable = true, .Reset = 30, .ResetMax = 1},
       5,
       "off, expired, 0 bytes",
       1},
      {"monthly in the panel's zone",
       {.ExpiryTime = Now - Day, .Enable = true, .ResetDay = 2},
       5,
       "on, 31 days left, 0 bytes",
       1},
      {"just due", {.ExpiryTime = Now - 400, .Enable = true, .Reset = 30}, 5, "on, expired, 5 bytes"},
      {"just due and used up",
       {.TotalGB = 5, .ExpiryTime = Now - 400, .Enable = true, .Reset = 30},
       5,
       "off, expired, 5 bytes"},
      {"endless period",
       {.ExpiryTime = Now - Day, .Enable = true, .Reset = INT64_MAX},
       5,
       "off, expired, 5 bytes"},
  };
  std::vector<Client> clients;
  std::map<std::string, std::int64_t> used;
  for (const auto& one : cases) {
    clients.push_back(Limited(one.Email, one.Limits));
    if (one.Uses) used[one.Email] = *one.Uses;
  }
  AddInbound({.Protocol = "vless"}, clients);
  AddInbound({.Protocol = "trojan"}, clients);

  EXPECT_TRUE(Use(used));
  for (const auto& one : cases) {
    EXPECT_EQ(State(one.Email), one.State) << one.Email;
    EXPECT_EQ(Row(one.Email).ResetCount, one.Renewals) << one.Email;
  }
  EXPECT_THAT(quotasReset_, UnorderedElementsAre("due", "due and off", "long due", "out of renewals",
                                                 "monthly in the panel's zone"));

  const auto settled = test::Dump(Database());
  Calls();
  EXPECT_FALSE(Use());
  EXPECT_EQ(test::Dump(Database()), settled);
  EXPECT_THAT(Calls(), IsEmpty());

  Now += 5000;
  Use();
  EXPECT_EQ(State("just due"), "on, 30 days left, 0 bytes");
  EXPECT_EQ(State("just due and used up"), "on, 30 days left, 0 bytes");
}

// Other panels take over whatever is newer than what they have.
TEST_P(ChargeTest, WhatTheLimitsCauseIsNoNewerThanWhatTheOperatorHasDecided) {
  const UnixMs decided = Now - 50 * Day;
  const struct {
    const char* Email;
    Client Limits;
    UnixMs Date;
  } cases[] = {
      {"begins", {.ExpiryTime = -Day, .Enable = true}, decided},
      {"ends", {.ExpiryTime = Now, .Enable = true}, decided},
      {"renewed", {.ExpiryTime = Now - Day, .Enable = true, .Reset = 30}, Now - Day},
      {"renewed twice and late", {.ExpiryTime = Now - 40 * Day, .Reset = 30}, Now - 40 * Day},
      {"extended too little", {.ExpiryTime = Now - 60 * Day, .Enable = true, .Reset = 90}, decided},
  };
  std::vector<Client> clients;
  std::map<std::string, std::int64_t> used;
  for (const auto& one : cases) {
    clients.push_back(Limited(one.Email, one.Limits));
    clients.back().UpdatedAt = decided;
    used[one.Email] = 1;
  }
  const auto web = AddInbound({.Protocol = "vless"}, clients);
  const auto expectDates = [&] {
    for (const auto& [email, limits, date] : cases) {
      const Client entry = StoredClient(web, email);
      const ClientRecord record = store::GetRecordByEmail(Database(), email).value();
      EXPECT_EQ(entry.UpdatedAt, date) << email;
      EXPECT_EQ(record.UpdatedAt, date) << email;
      for (const char* key : {"expiryTime", "enable", "totalGB"})
        EXPECT_EQ(DatesOf(record).Of(key), DatesOf(entry).Of(key)) << key << " of " << email;
    }
  };
  EXPECT_TRUE(Use(used));
  EXPECT_EQ(State("begins"), "on, 1 days left, 1 bytes");
  EXPECT_EQ(State("ends"), "off, expired, 1 bytes");
  EXPECT_EQ(State("extended too little"), "on, 30 days left, 0 bytes");
  expectDates();

  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = 0 WHERE email = 'ends'"));
  Traffic().Charge.EnforceLimits();
  EXPECT_TRUE(Row("ends").Enable);
  expectDates();
}

TEST_P(ChargeTest, WhomTheLimitsHaveEndedGoesOnOnceTheyAllowIt) {
  struct Case {
    const char* Email;
    Client Limits;
    const char* Change;  // of the traffic row
    bool GoesOn;
  };
  const Case cases[] = {
      {"extended", {.ExpiryTime = Now, .Enable = true}, "expiry_time = 0", true},
      {"more quota", {.TotalGB = 5, .Enable = true}, "total = 6", true},
      {"reset", {.TotalGB = 5, .Enable = true}, "up = 0, down = 0", true},
      {"too little", {.TotalGB = 5, .Enable = true}, "total = 4", false},
      {"paid half", {.TotalGB = 5, .ExpiryTime = Now, .Enable = true}, "total = 0", false},
      {"off by hand", {.ExpiryTime = Now}, "expiry_time = 0", false},
  };
  std::vector<Client> clients;
  std::map<std::string, std::int64_t> used;
  for (const Case& one : cases) {
    clients.push_back(Limited(one.Email, one.Limits));
    used[one.Email] = 5;
  }
  AddInbound({.Protocol = "vless"}, clients);
  const auto web = AddInbound({.Up = 10, .Total = 10, .Protocol = "vless", .Tag = "web"});
  Use(used);
  for (const Case& one : cases) ASSERT_FALSE(Row(one.Email).Enable) << one.Email;
  ASSERT_FALSE(StoredInbound(web).Enable);

  for (const Case& one : cases)
    ASSERT_TRUE(Database().Execute(fmt::format("UPDATE client_traffics SET {} WHERE email = ?", one.Change),
                                   one.Email));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET up = 9 WHERE id = ?", web));
  Calls();
  Traffic().Charge.EnforceLimits();
  for (const Case& one : cases) EXPECT_EQ(Row(one.Email).Enable, one.GoesOn) << one.Email;
  EXPECT_THAT(Calls(), UnorderedElementsAre("local: AddAccount vless-1 extended",
                                            "local: AddAccount vless-1 more quota",
                                            "local: AddAccount vless-1 reset"));
  EXPECT_TRUE(StoredInbound(web).Enable);
  EXPECT_EQ(RestartsAtOnce(), 1) << "the core must get the inbound back";
}

TEST_P(ChargeTest, WhoeverHasEndedIsNotLetInBySwitchingHimOn) {
  AddInbound({.Protocol = "vless"}, {Limited("ann", {.ExpiryTime = Now}), Limited("bob", {.TotalGB = 5}),
                                     Limited("eve", {.TotalGB = 6})});
  Use({{"bob", 5}, {"eve", 5}});
  ASSERT_EQ(Changes().BulkClients.BulkSetEnable({"ann", "bob", "eve"}, true)->Changed, 3);
  EXPECT_EQ(State("ann"), "off, expired, 0 bytes");
  EXPECT_EQ(State("bob"), "off, 5 bytes");
  EXPECT_EQ(State("eve"), "on, 5 bytes");
}

TEST_P(ChargeTest, ClientsEndWhileTheCoreIsDown) {
  AddInbound({.Protocol = "mtproto"}, {Limited("ann", {.ExpiryTime = Now, .Enable = true})});
  ASSERT_FALSE(Xray().IsXrayRunning());
  Traffic().CoreTraffic.Run();
  EXPECT_EQ(State("ann"), "off, expired, 0 bytes");
}

TEST_P(ChargeTest, WhoeverIsSwitchedByAnEditKeepsNoReason) {
  const auto web = AddInbound({.Up = 10, .Total = 10, .Port = 20'001, .Protocol = "vless"},
                              {Limited("ann", {.TotalGB = 5, .Enable = true})});
  Use({{"ann", 5}});
  Inbound form = StoredInbound(web);
  form.Remark = "other";
  ASSERT_TRUE(Changes().Inbounds.UpdateInbound(form, changes::Sender::Panel));
  form.Total = 20;
  ASSERT_TRUE(Changes().Inbounds.UpdateInbound(form, changes::Sender::Panel));
  Use();
  EXPECT_TRUE(StoredInbound(web).Enable) << "a form that gives more";

  const auto edit = [&](std::int64_t quota, bool enable) {
    Client ann = Limited("ann", {.TotalGB = quota, .Enable = enable});
    ASSERT_TRUE(Changes().Directory.UpdateByEmail("ann", {.Client = ann}));
  };
  edit(6, true);
  edit(6, false);  // before the charge has seen that she goes on
  Use();
  EXPECT_FALSE(Row("ann").Enable);
}

// The clock shows noon, but it may as well be morning.
TEST_P(ChargeTest, NobodyStartsEndsOrGoesOnForATimeThatIsInDoubt) {
  const UnixMs noon = Now, morning = noon - 6 * 3'600'000, between = noon - 3'600'000;
  AddInbound({.Protocol = "vless"},
             {Limited("over before", {.ExpiryTime = morning - 1, .Enable = true}),
              Limited("over if it is noon", {.ExpiryTime = between, .Enable = true}),
              Limited("due if it is noon", {.ExpiryTime = between, .Enable = true, .Reset = 30}),
              Limited("used up", {.TotalGB = 5, .Enable = true}),
              Limited("comes for the first time", {.ExpiryTime = -3 * Day, .Enable = true}),
              Limited("was over", {.ExpiryTime = morning, .Enable = true})});
  const auto web = AddInbound({.ExpiryTime = between, .Protocol = "vless", .Tag = "web"});
  Now = morning;
  Use();
  ASSERT_TRUE(
      Database().Execute("UPDATE client_traffics SET expiry_time = ? WHERE email = 'was over'", between));

  const auto expectDoubt = [&] {
    Use({{"used up", 5}, {"comes for the first time", 5}, {"due if it is noon", 5}});
    const std::map<std::string, bool> expected{
        {"over before", false}, {"over if it is noon", true}, {"due if it is noon", true},
        {"used up", false},     {"was over", false},          {"comes for the first time", true}};
    for (const auto& [email, isOn] : expected) EXPECT_EQ(Row(email).Enable, isOn) << email;
    EXPECT_EQ(Row("comes for the first time").ExpiryTime, -3 * Day);
    EXPECT_EQ(Row("due if it is noon").ResetCount, 0);
    EXPECT_TRUE(StoredInbound(web).Enable);
  };
  Doubt = Present(noon, morning, noon);
  expectDoubt();
  Doubt = Present(morning, morning, noon);
  expectDoubt();

  Doubt.reset();
  Now = noon;
  Use({{"comes for the first time", 0}});
  EXPECT_EQ(State("over if it is noon"), "off, expired, 0 bytes");
  EXPECT_EQ(State("due if it is noon"), "on, 30 days left, 0 bytes");
  EXPECT_EQ(State("comes for the first time"), "on, 3 days left, 10 bytes");
  EXPECT_FALSE(StoredInbound(web).Enable);

  Now = morning;  // it was, after all
  Use();
  EXPECT_TRUE(Row("over if it is noon").Enable);
  EXPECT_TRUE(Row("was over").Enable);
  EXPECT_TRUE(StoredInbound(web).Enable);
}

TEST_P(ChargeTest, AClientOfASilentNodeIsRenewedHereAndNotEnded) {
  AddInbound({.Protocol = "vless", .NodeID = AddNode()},
             {Limited("ann", {.ExpiryTime = Now - 14'000, .Enable = true, .Reset = 30})});
  EXPECT_FALSE(Use());
  EXPECT_EQ(State("ann"), "on, expired, 0 bytes") << "the node's report may be on its way";
  Now += 1000;
  EXPECT_FALSE(Use());
  EXPECT_EQ(State("ann"), "on, 30 days left, 0 bytes");
}

TEST_P(ChargeTest, EachMastersFreshReportCountsAloneUntilARenewal) {
  const Client limits{.TotalGB = 1000, .ExpiryTime = Now + Day / 2, .Enable = true, .Reset = 30};
  AddInbound({.Protocol = "vless"},
             {Limited("fresh", limits), Limited("stale", limits), Limited("two", limits),
              Limited("over", {.TotalGB = 1000, .Enable = true})});
  report("a", "over", 1000, 0);
  report("a", "fresh", 1000, 0);
  report("a", "stale", 1000, Day + 1);
  report("a", "two", 600, 0);
  report("b", "two", 600, 0);
  Use();
  EXPECT_THAT(Calls(), UnorderedElementsAre("local: RemoveAccount vless-1 fresh",
                                            "local: RemoveAccount vless-1 over"));
  Now += Day / 2 + 1000;
  Use();
  EXPECT_THAT(Calls(), ElementsAre("local: AddAccount vless-1 fresh"));
  Now += Day;
  Use();
  EXPECT_THAT(Calls(), IsEmpty()) << "masters that have fallen silent give nobody more traffic";
}

// He came to this node when his master had renewed him for the last time.
TEST_P(ChargeTest, ANodeRenewsNobodyWhoHasNoRenewalsLeftAtHisMaster) {
  const Client limits{.ExpiryTime = Now - 3000, .Enable = true, .Reset = 30, .ResetMax = 2};
  AddInbound({.Protocol = "vless"}, {Limited("ann", limits), Limited("bob", limits)});
  ASSERT_TRUE(Writer().Run([&](store::Write& write) {
    return store::AcceptGlobalTraffic(write, "master", 0,
                                      {{.Email = "ann", .IsLastPeriod = true}, {.Email = "bob"}});
  }));
  Use();
  EXPECT_EQ(State("ann"), "off, expired, 0 bytes");
  EXPECT_EQ(State("bob"), "on, 30 days left, 0 bytes");
}

TEST_P(ChargeTest, WhoeverServesAClientHearsThatItRanOutAndWasRenewed) {
  const Client limits{.TotalGB = 10, .ExpiryTime = Now + Day, .Enable = true, .Reset = 30};
  const std::vector clients{Limited("ann", limits), Limited("bob", limits), Named("eve")};
  const auto tunnelNode = db::Insert(Database(), Node{.Name = "tunnels", .Status = "online"}).value();
  const auto node = AddNode();
  const auto web = AddInbound({.Protocol = "vless", .Tag = "web"}, clients);
  const auto off = AddInbound({.Protocol = "vless", .Tag = "off"}, clients);
  const auto own = AddInbound({.Protocol = "mtproto"}, clients);
  const auto far = AddInbound({.Protocol = "vless", .Tag = "far", .NodeID = node}, clients);
  const auto tunnel = AddInbound({.Protocol = "amneziawg", .Tag = "tunnel", .NodeID = tunnelNode}, clients);
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ? WHERE id = ?", false, off));
  Router.Answer = [&](const std::string& call) -> Result<void> {
    if (call == "local: RemoveAccount web bob") return Fail("User bob not found.");
    return {};
  };

  EXPECT_TRUE(Use({{"ann", 10}, {"bob", 10}}));
  EXPECT_THAT(Calls(),
              UnorderedElementsAre("local: RemoveAccount web ann", "local: RemoveAccount web bob",
                                   "local: ApplyLocalServer 3", "node 1: UpdateClient tunnel ann",
                                   "node 1: UpdateClient tunnel bob", "node 1: AdvancePushedInbound tunnel",
                                   "node 2: UpdateClient far ann", "node 2: UpdateClient far bob",
                                   "node 2: AdvancePushedInbound far"));
  EXPECT_THAT(staleSubscriptions_, ElementsAre(web, off, own, far, tunnel));
  EXPECT_TRUE(IsDirty(node));
  EXPECT_EQ(Restarts(), 0);

  ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
  Router.Answer = [](const std::string& call) { return call.ends_with("ann") ? Fail("no") : Result<void>(); };
  Now += 2 * Day;
  EXPECT_FALSE(Use());
  EXPECT_THAT(Calls(), UnorderedElementsAre("local: AddAccount web ann", "local: AddAccount web bob",
                                            "local: ApplyLocalServer 3", "node 1: UpdateClient tunnel ann",
                                            "node 2: UpdateClient far ann"));
  EXPECT_EQ(State("ann"), "on, 29 days left, 0 bytes");
  EXPECT_TRUE(IsDirty(node));
  EXPECT_EQ(Restarts(), 1) << "the core has nothing to do with what a node refuses";
}

TEST_P(ChargeTest, NobodyIsEndedOnANodeInPlaceOfAnother) {
  const auto node = AddNode();
  AddInbound({.Protocol = "vless", .NodeID = node},
             {Limited("ann", {.TotalGB = 10, .Enable = true}), Limited("bob", {.Enable = true})});
  // They have swapped their names, and the node has yet to hear of it.
  for (const auto& [email, there] : {std::pair("ann", "bob"), {"bob", "ann"}})
    ASSERT_TRUE(
        Database().Execute("INSERT INTO node_client_traffics(node_id, email, client_id) "
                           "SELECT ?, ?, id FROM client_traffics WHERE email = ?",
                           node, there, email));
  EXPECT_TRUE(Use({{"ann", 10}}));
  EXPECT_THAT(Calls(), IsEmpty());
  EXPECT_TRUE(IsDirty(node));
}

TEST_P(ChargeTest, ACrowdThatTheCoreWouldTakeSlowlyIsLeftToARebuild) {
  std::vector<Client> clients;
  for (int i = 0; i < 101; ++i)
    clients.push_back(Limited(std::to_string(i), {.ExpiryTime = Now, .Enable = true}));
  AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method": "2022-blake3-aes-128-gcm"})"}}, clients);
  EXPECT_TRUE(Use());
  EXPECT_THAT(Calls(), IsEmpty());
  EXPECT_EQ(RestartsAtOnce(), 1);
}

TEST_P(ChargeTest, OnlyThisPanelsInboundsRunOut) {
  AddInbound({.Up = 6, .Down = 4, .Total = 10, .Protocol = "vless", .Tag = "used up"});
  AddInbound({.ExpiryTime = Now, .Protocol = "tuic"});
  AddInbound({.Up = 9, .Total = 10, .ExpiryTime = Now + 1000, .Protocol = "vless"});
  AddInbound({.Up = 10, .Total = 10, .Protocol = "vless", .NodeID = AddNode()});
  EXPECT_FALSE(Use());
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound used up", "local: ApplyLocalServer 2"));
  EXPECT_THAT(Database().Query<bool>("SELECT enable FROM inbounds ORDER BY id").value(),
              ElementsAre(false, false, true, true));
}

TEST_P(ChargeTest, ADamagedInboundStopsNothing) {
  const std::vector clients{Limited("ann", {.TotalGB = 10, .ExpiryTime = -Day, .Enable = true, .Reset = 1})};
  const auto damaged = AddInbound({.Protocol = "vless"}, clients);
  const auto sound = AddInbound({.Protocol = "vless"}, clients);
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE id = ?", damaged));
  EXPECT_TRUE(Use({{"ann", 10}}));
  EXPECT_FALSE(StoredClient(sound, "ann").Enable);
  EXPECT_THAT(logger::GetLogs(1, "warning").at(0), HasSubstr("skipping inbound 1"));
  Now += Day + 1000;
  Use();
  EXPECT_TRUE(StoredClient(sound, "ann").Enable);
  EXPECT_EQ(StoredInbound(damaged).Settings.Text, "{");
}

TEST_P(ChargeTest, WhicheverStatementFailsAllRowsAgreeAndEachByteIsChargedOnce) {
  ASSERT_TRUE(Settings().SetBool("restartXrayOnClientDisable", false));
  const auto node = AddNode();
  for (int statement = 0, round = 1; !HasFailure(); ++statement, ++round) {
    SCOPED_TRACE(fmt::format("statement {} fails", statement));
    const auto name = [&](const char* what) { return fmt::format("{}{}", what, round); };
    const std::vector clients{Limited(name("starts"), {.ExpiryTime = -Day, .Enable = true}),
                              Limited(name("ends"), {.TotalGB = 7, .Enable = true}),
                              Limited(name("renews"), {.ExpiryTime = Now - Day, .Reset = 30})};
    const auto id = AddInbound({.Protocol = "vless", .Tag = name("web")}, clients);
    AddInbound({.Protocol = "vless", .NodeID = node}, clients);
    const auto tunnel = AddInbound({.Protocol = "tuic", .Tag = name("tunnel")});
    const auto tick = [&](std::int64_t bytesOfStarter) {
      Traffic().Charge.Take(served(tunnel, bytesOfStarter));
      read({{name("user>>>starts"), bytesOfStarter},
            {name("user>>>ends"), 7},
            {name("inbound>>>web"), 10},
            {"outbound>>>direct", 10 * round}});
      Traffic().Charge.SettleTraffic();
    };

    Calls();
    FailAt(statement);
    tick(2);
    const bool hasFailed = FailNoMore();
    for (const Client& client : clients) State(client.Email);
    EXPECT_EQ(Calls().empty(), Row(name("ends")).Enable) << "the servers hear only what was committed";

    tick(3);
    EXPECT_EQ(State(name("starts")), "on, 1 days left, 3 bytes");
    EXPECT_EQ(State(name("ends")), "off, 7 bytes");
    EXPECT_EQ(State(name("renews")), "on, 29 days left, 0 bytes");
    EXPECT_EQ(StoredInbound(id).Down, 10);
    EXPECT_EQ(StoredInbound(tunnel).Down, 5);
    EXPECT_EQ(outbound().Total, 10 * round);
    if (!hasFailed) break;
  }
}

TEST_P(ChargeTest, ACommitWhoseAnswerIsLostIsNotChargedAgain) {
  if (!Database().IsPostgres()) GTEST_SKIP() << "SQLite has no connection to lose";
  const auto id = AddInbound({.Protocol = "vless", .Tag = "web"}, {Named("ann")});
  const auto tunnel = AddInbound({.Protocol = "tuic"});
  int commitsLeft = 0;
  db::Source source =
      db::Postgres(fmt::format("{} options=-csearch_path={}", std::getenv("TEST_POSTGRES_DSN"),
                               Database().Query<std::string>("SELECT current_schema()").value().at(0)));
  source.Open = [&, open = source.Open]() -> Result<std::unique_ptr<db::Handle>> {
    return std::make_unique<LossyConnection>(TRY(open()), commitsLeft);
  };
  db::Database database(source);
  store::Writer writer(database, Storage().Now);
  changes::Charge charge(
      {Storage().Environment, Database(), writer, Settings(), Xray(), Changes().Router, Changes().Locks},
      Hooks());

  for (const int commit : {0, 1}) {
    SCOPED_TRACE(fmt::format("commit {} is lost", commit));
    const std::int64_t bytes = 10 * (commit + 1);
    read({{"user>>>ann", bytes}, {"inbound>>>web", bytes}, {"outbound>>>direct", bytes}});
    charge.Take(served(tunnel, 10));
    commitsLeft = commit;
    charge.SettleTraffic();
    ASSERT_LT(commitsLeft, 0);
    charge.SettleTraffic();
    EXPECT_EQ(Row("ann").Down, bytes);
    EXPECT_EQ(StoredInbound(id).Down, bytes);
    EXPECT_EQ(StoredInbound(tunnel).Down, bytes);
    EXPECT_EQ(outbound().Down, bytes);
  }
}

// The names change hands meanwhile, and the panel may be killed between the charge and the end of the file.
TEST_P(ChargeTest, WhatWasCountedUntilAPanelEndsWithoutItsDatabaseIsChargedByTheNextOnce) {
  const auto id = AddInbound({.Protocol = "vless", .Tag = "web"}, {Named("ann"), Named("eve")});
  const auto tunnel = AddInbound({.Protocol = "tuic", .Tag = "tunnel"});
  const std::int64_t row = Row("ann").Id;
  core::Names names;
  names.Join("ann", row, "");
  names.InCore({.InboundConfigs = {{.Tag = "web", .InboundID = id}}});
  const auto panel = [&] {
    return std::make_unique<changes::Charge>(
        changes::Charge::Sources{Storage().Environment, Database(), Writer(), Settings(), Xray(),
                                 Changes().Router, Changes().Locks},
        Hooks());
  };
  auto charge = panel();
  const auto end = [&](std::int64_t bytes) {
    Xray().Counters().Restart();
    Xray().Counters().Take({{"user>>>ann>>>traffic>>>downlink", bytes},
                            {"inbound>>>web>>>traffic>>>downlink", bytes},
                            {"outbound>>>direct>>>traffic>>>downlink", bytes}},
                           names);
    charge->Take(served(tunnel, bytes, row));
    ASSERT_TRUE(Database().Execute("ALTER TABLE client_traffics RENAME TO missing"));
    charge->SettleTraffic();
    EXPECT_TRUE(charge->BookLastTraffic());
    ASSERT_TRUE(Database().Execute("ALTER TABLE missing RENAME TO client_traffics"));
    charge = panel();
  };
  end(10);
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET email = 'anna' WHERE id = ?", row));
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET email = 'ann' WHERE email = 'eve'"));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'moved' WHERE id = ?", id));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'moved too' WHERE id = ?", tunnel));
  const std::string journal = Storage().Environment.GetDBFolderPath() + "/core-traffic-journal";
  std::filesystem::copy(journal, journal + "-copy");
  for (int start = 0; start < 2; ++start) {
    charge->SettleTraffic();
    EXPECT_EQ(Row("anna").Down, 10 + 10);
    EXPECT_EQ(Row("ann").Down, 0);
    EXPECT_EQ(StoredInbound(id).Down, 10);
    EXPECT_EQ(StoredInbound(tunnel).Down, 10);
    EXPECT_EQ(outbound().Down, 10);
    EXPECT_TRUE(std::filesystem::is_empty(journal));
    std::filesystem::remove_all(journal);
    std::filesystem::copy(journal + "-copy", journal);
    charge = panel();
  }

  end(5);
  charge->ForgetUncharged();  // a backup is restored
  charge->SettleTraffic();
  EXPECT_EQ(Row("anna").Down, 10 + 10);
}

// A full disk fails each write at its end, maybe for days.
TEST_P(ChargeTest, TrafficThatIsNotBookedForLongStaysSmall) {
  changes::UnchargedTraffic traffic(Xray().Counters(), Storage().Environment, [] { return Result<void>(); });
  std::vector<std::int64_t> charged;
  const auto charge = [&](const Result<void>& end) {
    charged.clear();
    const auto note = [&](const core::CoreTraffic& batch) -> Result<void> {
      for (const ClientTraffic& client : batch.Clients) charged.push_back(client.Down);
      return {};
    };
    return Writer().Run([&](store::Write& write) -> Result<void> {
      TRY(traffic.ChargeAll(write, note));
      return end;
    });
  };
  for (int i = 0; i < 100; ++i) {
    traffic.Add({.Clients = {{.Email = "ann", .Down = 1}}});
    EXPECT_FALSE(charge(Fail("the disk is full")));
  }
  EXPECT_TRUE(charge({}));
  EXPECT_THAT(charged, testing::SizeIs(testing::Le(10)));
  const std::int64_t first = std::accumulate(charged.begin(), charged.end(), std::int64_t{0});
  EXPECT_TRUE(charge({}));
  EXPECT_THAT(charged, ElementsAre(100 - first));
}

// The power may fail at any moment.
TEST_P(ChargeTest, TrafficStaysInItsFileUntilTheDatabaseIsOnTheDisk) {
  if (Database().IsPostgres()) GTEST_SKIP() << "its commits wait for the disk";
  const std::string journal = Storage().Environment.GetDBFolderPath() + "/core-traffic-journal";
  bool isThere = false;
  Result<void> kept = Fail("the disk has a fault");
  const auto keep = [&] {
    isThere = !std::filesystem::is_empty(journal);
    return kept;
  };
  const auto panel = [&] {
    return changes::UnchargedTraffic(Xray().Counters(), Storage().Environment, keep);
  };
  std::int64_t charged = 0;
  const auto charge = [&](changes::UnchargedTraffic& traffic) {
    return Writer().Run([&](store::Write& write) {
      return traffic.ChargeAll(write, [&](const core::CoreTraffic& batch) {
        for (const ClientTraffic& client : batch.Clients) charged += client.Down;
        return Result<void>();
      });
    });
  };
  read({{"user>>>ann", 5}});
  auto first = panel();
  ASSERT_TRUE(first.Keep());
  ASSERT_TRUE(charge(first));
  EXPECT_FALSE(std::filesystem::is_empty(journal));

  kept = {};
  auto next = panel();
  ASSERT_TRUE(charge(next));
  EXPECT_TRUE(isThere);
  EXPECT_TRUE(std::filesystem::is_empty(journal));
  EXPECT_EQ(charged, 5);
}

TEST_P(ChargeTest, CountersThatAnEarlierUseLeftInTheCoreStartNobodysTime) {
  read({{"user>>>ann", 5}, {"user>>>bob", 5}});  // of clients that are deleted
  Traffic().Charge.SettleTraffic();
  const Client delayed{.ExpiryTime = -Day, .Enable = true};
  AddInbound({.Protocol = "vless"},
             {Limited("ann", delayed), Limited("bob", delayed), Limited("eve", delayed)});
  read({{"user>>>ann", 5}, {"user>>>bob", 6}, {"user>>>eve", 0}});
  Traffic().Charge.SettleTraffic();
  EXPECT_EQ(State("ann"), "on, not started, 0 bytes");
  EXPECT_EQ(State("bob"), "on, 1 days left, 1 bytes");
  EXPECT_EQ(State("eve"), "on, 1 days left, 0 bytes");
}

TEST_ON_BOTH_ENGINES(ChargeTest);

}  // namespace
