// Balancer overrides and temporary bridges, on a running core.
#include "core/assembly/steps.h"
#include "core/bridges.h"
#include "core/core_fixture.h"
#include "core/queries.h"
#include "net/http_client.h"

namespace {

using core::Force;
using testing::ElementsAre;
using testing::StartsWith;

class RoutingTest : public test::CoreTest {
 protected:
  void SetUp() override {
    Edit([](core::Config& config) {
      config.OutboundConfigs = {
          R"([{"protocol":"freedom","tag":"direct"},{"protocol":"freedom","tag":"other"},
        {"protocol":"loopback","settings":{"inboundTag":"_bl_b2"},"tag":"_bl_b2"}])"};
      config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api"},
        {"inboundTag":["_bl_b2"],"balancerTag":"b2"},{"port":"1","balancerTag":"b1"}],
        "balancers":[{"tag":"b1","selector":["direct"]},{"tag":"b2","selector":["other"]}]})"};
    });
  }

  void ReserveBridges() {
    Edit([](core::Config& config) {
      core::Draft draft{.Routing = ParseJson(config.RouterConfig.Text).value()};
      core::InjectSpareBridges(draft);
      config.RouterConfig = {CompactJson(draft.Routing)};
    });
  }

  void ReplaceInRouting(const std::string& old, const std::string& now) {
    Edit([&](core::Config& config) {
      std::string& text = config.RouterConfig.Text;
      text.replace(text.find(old), old.size(), now);
    });
  }

  const core::OutboundBridges bridges{xray.Latest(), *loader};
};

TEST_F(RoutingTest, ForcesABalancer) {
  EXPECT_TRUE(xray.OverrideBalancer("b1", "other").error().Is(core::XrayNotRunning));
  EXPECT_EQ(ToJson(core::GetBalancersStatus(xray.Latest(), {"b1"}).value()).Text,
            R"([{"tag":"b1","running":false,"override":"","selected":[]}])");
  Start();
  EXPECT_TRUE(xray.OverrideBalancer("b1", "b2"));
  EXPECT_THAT(standin.Calls(), ElementsAre("OverrideBalancerTarget b1 _bl_b2"));
  EXPECT_EQ(ToJson(core::GetBalancersStatus(xray.Latest(), {"b1", "?"}).value()).Text,
            R"([{"tag":"b1","running":true,"override":"_bl_b2","selected":["direct"]},)"
            R"({"tag":"?","running":false,"override":"","selected":[]}])");
  EXPECT_EQ(xray.OverrideBalancer("b1", "?").error().Text,
            "override target is not an outbound in the running config: \"?\"");
  EXPECT_FALSE(xray.OverrideBalancer("?", "other"));
}

TEST_F(RoutingTest, KeepsOverridesWhileTheCoreRuns) {
  Start();
  ASSERT_TRUE(xray.OverrideBalancer("b1", "other"));
  ASSERT_TRUE(xray.OverrideBalancer("b2", "direct"));
  standin.Calls();
  ReplaceInRouting(R"("port":"1")", R"("port":"2")");
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddRule #4", "OverrideBalancerTarget b1 other",
                                           "OverrideBalancerTarget b2 direct", "RemoveRule #3"));

  ReplaceInRouting(R"(,{"tag":"b2","selector":["other"]})", "");
  ReplaceInRouting(R"({"inboundTag":["_bl_b2"],"balancerTag":"b2"},)", "");
  Edit([](core::Config& config) { config.OutboundConfigs = {R"([{"protocol":"freedom","tag":"direct"}])"}; });
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddRule", "OverrideBalancerTarget b1 ", "RemoveRule #2",
                                           "RemoveOutbound other", "RemoveOutbound _bl_b2"));

  ASSERT_TRUE(xray.OverrideBalancer("b1", "direct"));
  ASSERT_TRUE(xray.RestartXray(Force::Yes));
  ReplaceInRouting(R"("port":"2")", R"("port":"3")");
  standin.Calls();
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddRule #3", "RemoveRule #2"));
}

// The core can't replace a balancer, so the new one gets another tag there.
TEST_F(RoutingTest, AChangedBalancerKeepsItsNameAndOverride) {
  Start();
  ASSERT_TRUE(xray.OverrideBalancer("b1", "direct"));
  standin.Calls();
  ReplaceInRouting(R"("b1","selector":["direct"])", R"("b1","selector":["other"])");
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(),
              ElementsAre("AddRule #4", "OverrideBalancerTarget b1#1 direct", "RemoveRule #3"));
  EXPECT_EQ(ToJson(core::GetBalancersStatus(xray.Latest(), {"b1"}).value()).Text,
            R"([{"tag":"b1","running":true,"override":"direct","selected":["other"]}])");
  EXPECT_TRUE(xray.OverrideBalancer("b1", ""));
  EXPECT_THAT(standin.Calls(), ElementsAre("OverrideBalancerTarget b1#1 "));
}

TEST_F(RoutingTest, LendsAWayOutThroughOneOutbound) {
  bridges.With("other", [](const std::string& proxy) { EXPECT_EQ(proxy, ""); });
  ReserveBridges();
  Start();
  const auto outboundOf = [&](const std::string& line) {
    const std::string tag = line.substr(line.find(' ') + 1);
    const auto result = core::TestRoute(xray.Latest(), {.InboundTag = tag, .Domain = "example.com"});
    return result ? result->OutboundTag : result.error().Text;
  };
  const auto opened = [&] { return standin.Calls().back(); };
  bridges.With("other", [&](const std::string& proxy) {
    EXPECT_THAT(proxy, StartsWith("socks5://127.0.0.1:"));
    const std::string first = opened();
    EXPECT_THAT(first, StartsWith("AddInbound panel-bridge-"));
    bridges.With("b1", [&](const std::string&) {
      EXPECT_EQ(outboundOf(first), "other");
      EXPECT_EQ(outboundOf(opened()), "direct");
    });
    ReplaceInRouting(R"("port":"1")", R"("port":"2")");
    EXPECT_TRUE(xray.RestartXray(Force::No));
    EXPECT_EQ(outboundOf(first), "other") << "new rules took its rule with them";

    // The core's own metrics page, reached through it.
    const std::string listen(FindText(*ParseJson(Stored().Metrics.Text), "listen"));
    const net::HttpClient client;
    const auto page =
        client.Send({}, {.Url = "http://" + listen + "/debug/vars", .Proxy = proxy, .AllowPrivate = true});
    ASSERT_TRUE(page) << page.error().Text;
    EXPECT_EQ(page->Status, 200);
    standin.Calls();
  });
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("RemoveInbound panel-bridge-")));
}

TEST_F(RoutingTest, ABridgeLeavesTheRulesAlone) {
  ReserveBridges();
  Start();
  bridges.With("other", [](const std::string&) {});
  EXPECT_THAT(standin.Calls(), ElementsAre("OverrideBalancerTarget panel-bridge-0 other",
                                           "AddInbound panel-bridge-0", "RemoveInbound panel-bridge-0"));
}

}  // namespace
