// What a large set of rules lets through while it is replaced.
#include "base/json_members.h"
#include "real_core/real_core_fixture.h"
#include "support/json.h"

namespace {

class RoutingTest : public test::RealCoreTest {
 protected:
  // Stores 60 rules with 200 domains each, and behind them one that blocks the client. The first one is
  // another each time, so that the core needs all of them anew.
  void SaveRules(const std::string& blocked) {
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    json::array rules{config.at_pointer("/routing/rules/0")};
    rules.push_back(json::object{{"port", std::to_string(++saves_)}, {"outboundTag", "blocked"}});
    for (int i = 0; i < 60; ++i) {
      json::array domains;
      for (int j = 0; j < 200; ++j)
        domains.push_back(json::value(fmt::format("domain:{}.rule-{}.test", j, i)));
      rules.push_back(json::object{{"domain", domains}, {"outboundTag", "blocked"}});
    }
    rules.push_back(json::object{{"user", json::array{blocked}}, {"balancerTag", "nowhere"}});
    const std::string selector = saves_ % 2 ? "blocked" : "block";
    const json::object nowhere{{"tag", "nowhere"}, {"selector", json::array{selector}}};
    config.at("routing") = {
        {"rules", rules}, {"balancers", json::array{nowhere}}, {"domainStrategy", "AsIs"}};
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
    Reconcile();
  }

 private:
  int saves_ = 0;
};

TEST_P(RoutingTest, WhoeverIsBlockedNeverGetsThroughWhileRulesChange) {
  SaveRules("ann");
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  const test::ClientApp bob(AddClient(inbound, "bob"));
  ASSERT_TRUE(ann.IsLockedOut());
  ASSERT_TRUE(bob.Download());
  const auto core = CoreProcess();

  std::atomic<int> tries = 0;
  std::atomic<int> successes = 0;
  const std::jthread restless([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); ++tries) successes += !ann.IsLockedOut();
  });
  const auto expectNoWayThrough = [&](const char* during) {
    for (const int before = tries; tries < before + 2;) std::this_thread::yield();
    EXPECT_EQ(successes.exchange(0), 0) << "during " << during << ", of " << tries.exchange(0) << " tries";
  };
  expectNoWayThrough("nothing");
  SaveRules("ann");
  expectNoWayThrough("a change of rules and a balancer");
  Do("/clients/update/ann", {{"email", "anna"}, {"enable", true}});
  Reconcile();
  expectNoWayThrough("a change of the name");
  Panel().Panel->Wings.Core.Bridges.With("direct", [](const std::string& proxy) {
    EXPECT_TRUE(test::SlowDownload(std::stoll(proxy.substr(proxy.rfind(':') + 1))).IsAlive());
  });
  expectNoWayThrough("a test of an outbound");
  EXPECT_TRUE(bob.Download());
  EXPECT_EQ(CoreProcess(), core);
}

TEST_WITH_REAL_CORE(RoutingTest);

}  // namespace
