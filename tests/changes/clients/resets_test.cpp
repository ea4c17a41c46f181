/*
 * Checks what a traffic reset clears, whom it switches on again and what it leaves alone, for one
 * client, a list, an inbound and everybody. Most tests write usage above the quota, let the limits
 * switch the client off, reset, and then compare the usage and both enabled flags as one short
 * text. The fixture replaces some hooks with recorders, so a test can see which proxies and nodes
 * were told. Others leave usage waiting in the traffic accounting, reset, and settle only
 * afterwards, to show that earlier usage isn't charged to the new period.
 */
#include "changes/clients/resets.h"

#include <future>

#include <gmock/gmock.h>

#include "changes/traffic/traffic_fixture.h"
#include "db/record.h"
#include "model/traffic/rows.h"
#include "store/clients/groups.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ResetsTest : public test::TrafficTest {
 protected:
  changes::Hooks Hooks() override {
    changes::Hooks hooks = ChangesTest::Hooks();
    // Appends, so `quotas_` shows every call of a test in order, with "*" standing for a call that
    // concerns everybody.
    hooks.ResetMtprotoQuotas = [this](const auto& emails) {
      quotas_.insert(quotas_.end(), emails.begin(), emails.end());
    };
    hooks.ResetAllMtprotoQuotas = [this] { quotas_.push_back("*"); };
    // Wired to the real accounting, so that a reset can have the usage that still waits there
    // booked.
    hooks.BookTraffic = [this] { Traffic().Charge.BookTraffic(); };
    // Replaces the list, so `nodes_` holds the last delivery alone.
    hooks.DeliverNodeResets = [this](const auto& ids) { nodes_ = ids; };
    return hooks;
  }

  Client limited(const std::string& email) {
    Client client = Named(email);
    // Counted in the same unit as the traffic, whatever the name says: a usage of 100 reaches this
    // quota and 99 doesn't.
    client.TotalGB = 100;
    client.Group = "friends";
    return client;
  }
  void use(const std::string& email, std::int64_t bytes) {
    // Sets the upload instead of adding to it, and leaves the download as it is. The row for node
    // 1 repeats the same usage and points to the client's traffic row by its id.
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = ? WHERE email = ?", bytes, email));
    const auto id = db::First<ClientTraffic>(Database(), "WHERE email = ?", email)->Id;
    ASSERT_TRUE(
        db::Insert(Database(), NodeClientTraffic{.NodeId = 1, .Email = email, .ClientId = id, .Up = bytes}));
  }
  // Gives the upload, then whether the traffic row and the client's record are enabled: "150 off
  // off" is a client over the quota. The download isn't shown. The client must have both rows.
  std::string state(const std::string& email) {
    const auto traffic = db::First<ClientTraffic>(Database(), "WHERE email = ?", email).value();
    const auto record = store::GetRecordByEmail(Database(), email).value();
    return fmt::format("{} {} {}", traffic.Up, traffic.Enable ? "on" : "off", record.Enable ? "on" : "off");
  }
  // Looks at the first group alone, which is enough as `limited` puts everybody into one. With no
  // group, `at` throws.
  std::int64_t groupTraffic() { return store::ListGroups(Database()).value().at(0).TrafficUsed; }
  std::int64_t baselines() {
    return Database().Query<int>("SELECT COUNT(*) FROM node_client_traffics WHERE is_baseline")->at(0);
  }

  std::vector<std::string> quotas_;
  std::vector<std::int64_t> nodes_;
};

TEST_P(ResetsTest, OneClientBeginsAnewEverywhere) {
  const auto node = AddNode();
  const auto web = AddInbound({.Protocol = "vless"}, {limited("ann")});
  const auto far = AddInbound({.Protocol = "vless", .NodeID = node}, {limited("ann")});
  use("ann", 150);
  EnforceLimits();
  ASSERT_EQ(state("ann"), "150 off off");
  // Takes out what the set-up caused, so that the checks at the end see the reset's own calls and
  // restarts.
  Calls();
  Restarts();

  ASSERT_TRUE(Changes().ClientResets.ResetTrafficByEmail("ann"));
  EXPECT_EQ(state("ann"), "0 on on");
  EXPECT_TRUE(StoredClient(web, "ann").Enable);
  // The group keeps the 150 that its member used. Only the reset of everybody brings it to 0.
  EXPECT_EQ(groupTraffic(), 150);
  EXPECT_EQ(baselines(), 0);
  EXPECT_EQ(StoredInbound(far).LastTrafficResetTime, Now);
  EXPECT_TRUE(IsDirty(node));
  EXPECT_THAT(nodes_, ElementsAre(node));
  EXPECT_THAT(quotas_, ElementsAre("ann"));
  // The client returns to the running core by a call of its own, so no restart is needed.
  EXPECT_THAT(Calls(), testing::Contains("local: AddAccount vless-1 ann"));
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(ResetsTest, WhatWasUsedBeforeAResetDoesntCountAfterIt) {
  AddInbound({.Protocol = "vless"}, {limited("ann")});
  const std::function<Result<void>()> resets[] = {
      [&] { return Changes().ClientResets.ResetTrafficByEmail("ann"); },
      [&] { return Changes().ClientResets.BulkResetTraffic({"ann"}); },
      [&] { return Changes().ClientResets.ResetAllTraffics(); }};
  // Each round ends with "0 on on", so the next reset starts from the same state. If the 150 were
  // booked after the reset, it would exceed the quota of 100 and switch ann off.
  for (const auto& reset : resets) {
    Traffic().Charge.Take({.Clients = {{.Email = "ann", .Up = 150}}});
    ASSERT_TRUE(reset());
    Traffic().Charge.SettleTraffic();
    EXPECT_EQ(state("ann"), "0 on on");
  }
}

TEST_P(ResetsTest, WhatWasUsedBeforeDoesntBeginATermThatBeginsWithTheFirstUse) {
  constexpr UnixMs day = 86'400'000;
  const auto web = AddInbound({.Protocol = "vless"}, {limited("ann")});
  const auto use = [&] {
    Traffic().Charge.Take({.Clients = {{.Email = "ann", .Up = 5}}});
    Traffic().Charge.SettleTraffic();
    return StoredClient(web, "ann").ExpiryTime;
  };
  // This usage is taken in before the term is set and settled after it. A negative expiry is a
  // length that starts to run with the first use, so it has to stay `-day` here. The next use
  // turns it into `Now + day`.
  Traffic().Charge.Take({.Clients = {{.Email = "ann", .Up = 5}}});
  Client delayed = StoredClient(web, "ann");
  delayed.ExpiryTime = -day;
  ASSERT_TRUE(Changes().Directory.UpdateByEmail("ann", {.Client = delayed}));
  Traffic().Charge.SettleTraffic();
  EXPECT_EQ(StoredClient(web, "ann").ExpiryTime, -day);
  EXPECT_EQ(use(), Now + day);
}

TEST_P(ResetsTest, TheMtprotoProxiesForgetWhatTheyCountedBeforeTheOperatorSetTheUsage) {
  AddInbound({.Protocol = "mtproto"}, {limited("ann")});
  ASSERT_TRUE(Changes().ClientResets.UpdateClientTrafficByEmail("ann", 0, 0));
  EXPECT_THAT(quotas_, ElementsAre("ann"));
}

TEST_P(ResetsTest, ACorrectedUsageLetsAClientGoOn) {
  AddInbound({.Protocol = "vless"}, {limited("ann")});
  use("ann", 150);
  EnforceLimits();
  // 60 and 40 make 100, which already reaches the quota, so ann stays off. With 39 the sum is 99
  // and she is switched on by the correction itself.
  ASSERT_TRUE(Changes().ClientResets.UpdateClientTrafficByEmail("ann", 60, 40));
  EXPECT_EQ(state("ann"), "60 off off");
  ASSERT_TRUE(Changes().ClientResets.UpdateClientTrafficByEmail("ann", 60, 39));
  EXPECT_EQ(state("ann"), "60 on on");
}

TEST_P(ResetsTest, OnlyWhoHasTrafficCanBeReset) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  ASSERT_TRUE(Database().Execute("DELETE FROM client_traffics"));
  EXPECT_EQ(Changes().ClientResets.ResetTrafficByEmail("ann").error().Text, "client \"ann\" has no traffic");
  EXPECT_EQ(Changes().ClientResets.ResetTrafficByEmail("").error().Text, "client email is required\n");
}

TEST_P(ResetsTest, AListCountsThoseWithTraffic) {
  const auto web = AddInbound({.Protocol = "vless"}, {limited("ann"), limited("bob")});
  use("ann", 150);
  EnforceLimits();
  // Only ann counts, and once: " ann" is the same client after trimming, the empty entry is passed
  // over, and eve has no traffic.
  EXPECT_EQ(Changes().ClientResets.BulkResetTraffic({"ann", " ann", "", "eve"}).value(), 1);
  EXPECT_EQ(state("ann"), "0 on on");
  EXPECT_TRUE(StoredClient(web, "ann").Enable);
  EXPECT_EQ(Changes().ClientResets.BulkResetTraffic({" "}).value(), 0);

  // Bob was switched off by hand and not by his quota, so neither kind of reset may switch him on.
  ASSERT_TRUE(Changes().BulkClients.BulkSetEnable({"bob"}, false));
  ASSERT_TRUE(Changes().ClientResets.BulkResetTraffic({"bob"}));
  ASSERT_TRUE(Changes().ClientResets.ResetTrafficByEmail("bob"));
  EXPECT_EQ(state("bob"), "0 off off");
}

TEST_P(ResetsTest, ForAnInboundOnlyTheQuotaIsForgiven) {
  const auto web = AddInbound({.Protocol = "vless"}, {limited("ann"), limited("bob")});
  const auto mail = AddInbound({.Protocol = "vmess"}, {limited("eve")});
  const auto empty = AddInbound({.Protocol = "vmess"});
  for (const char* email : {"ann", "eve"}) use(email, 150);
  EnforceLimits();
  ASSERT_TRUE(Changes().BulkClients.BulkSetEnable({"bob"}, false));
  ASSERT_TRUE(Changes().ClientResets.ResetAllClientTraffics(web));
  EXPECT_EQ(state("ann"), "0 on on");
  EXPECT_EQ(state("bob"), "0 off off");
  EXPECT_EQ(state("eve"), "150 off off");
  // 150 each from ann and eve. Ann's share still counts after her own usage went back to 0.
  EXPECT_EQ(groupTraffic(), 300);
  // This reset stores the time in whole seconds: 1'234'567 becomes 1'234'000.
  EXPECT_EQ(StoredInbound(web).LastTrafficResetTime, Now / 1000 * 1000);
  // With no client to reset, the call succeeds but leaves the inbound's reset time at 0.
  ASSERT_TRUE(Changes().ClientResets.ResetAllClientTraffics(empty));
  EXPECT_EQ(StoredInbound(empty).LastTrafficResetTime, 0);
  // Without a particular inbound, the reset also reaches eve on `mail`.
  ASSERT_TRUE(Changes().ClientResets.ResetAllClientTraffics({}));
  EXPECT_EQ(state("eve"), "0 on on");
  EXPECT_EQ(StoredInbound(mail).LastTrafficResetTime, Now / 1000 * 1000);
}

TEST_P(ResetsTest, ForAnInboundWaitForItsClientsAndNobodyElse) {
  const auto web = AddInbound({.Protocol = "vless"}, {limited("ann")});
  AddInbound({.Protocol = "vmess"}, {limited("bob"), limited("eve")});
  for (const char* email : {"ann", "bob"}) use(email, 50);
  const auto resetMeanwhile = [&] {
    return std::async(std::launch::async, [&] { return Changes().ClientResets.ResetAllClientTraffics(web); });
  };
  // Declared outside the blocks because a future from `std::async` waits in its destructor.
  // Inside, it could wait for a reset that needs the lock while `turn` still holds it.
  std::future<Result<void>> reset;
  {
    // Eve isn't on `web`, so the reset has to finish while she is locked. The 30 seconds only
    // bound the wait when it doesn't.
    const auto turn = Changes().ClientLocks.LockClients({"eve"});
    reset = resetMeanwhile();
    EXPECT_EQ(reset.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  }
  EXPECT_TRUE(reset.get());
  EXPECT_EQ(state("ann"), "0 on on");
  {
    // Ann is on `web`, so the reset can't finish before this block ends. Bob joins the inbound
    // meanwhile, and has to be reset as well, so the list of clients must not be one read before
    // the wait.
    const auto turn = Changes().ClientLocks.LockClients({"ann"});
    reset = resetMeanwhile();
    const auto joined =
        std::async(std::launch::async, [&] { return Changes().BulkClients.BulkAttach({"bob"}, {web}); });
    joined.wait();
  }
  EXPECT_TRUE(reset.get());
  EXPECT_EQ(state("bob"), "0 on on");
}

TEST_P(ResetsTest, EverybodyBeginsAnewWithTheGroups) {
  // With no clients yet this must still succeed, and it tells the proxies too, hence the two "*"
  // at the end.
  ASSERT_TRUE(Changes().ClientResets.ResetAllTraffics());
  AddInbound({.Protocol = "vless"}, {limited("ann")});
  use("ann", 150);
  ASSERT_TRUE(Changes().ClientResets.ResetAllTraffics());
  EXPECT_EQ(state("ann"), "0 on on");
  EXPECT_EQ(groupTraffic(), 0);
  EXPECT_EQ(baselines(), 0);
  EXPECT_THAT(quotas_, ElementsAre("*", "*"));
}

TEST_ON_BOTH_ENGINES(ResetsTest);

}  // namespace
