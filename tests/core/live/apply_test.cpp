#include "core/live/apply.h"

#include "core/core_fixture.h"

namespace {

using core::Config;
using core::Force;
using testing::ElementsAre;
using testing::StartsWith;

class HotApplyTest : public test::CoreTest {
 protected:
  void SetUp() override {
    Edit([](Config& config) { config.InboundConfigs.push_back(test::Vless("in-1", {"a"})); });
  }

  // As after an interrupted attempt, the core has more than its recorded configuration shows.
  void AddBehindItsBack(const core::InboundConfig& inbound) {
    const auto built = loader->Build({.Inbounds = {ToJson(inbound)}});
    ASSERT_TRUE(core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort())
                    .value()
                    ->AddInbound(built->Inbounds.front()));
    standin.Calls();
  }
};

TEST_F(HotApplyTest, ReplacesWhatIsInTheWayAndMissesNothingThatIsGone) {
  Start();
  const core::InboundConfig inbound = test::Vless("in-2", {"b"});
  AddBehindItsBack(inbound);
  Edit([&](Config& config) { config.InboundConfigs.push_back(inbound); });
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-2", "RemoveInbound in-2", "AddInbound in-2"));

  ASSERT_TRUE(core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort()).value()->DelInbound("in-2"));
  standin.Calls();
  Edit([&](Config& config) { config.InboundConfigs.pop_back(); });
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound in-2"));
}

TEST_F(HotApplyTest, ReplacesAUserThatIsThereAlready) {
  Start();
  const std::int64_t port = Stored().InboundConfigs.back().Port;
  const auto behindItsBack = core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort()).value();
  ASSERT_TRUE(behindItsBack->AddUser("vless", "in-1", {{"email", "b"}, {"id", "old"}}));
  standin.Calls();
  Edit([&](Config& config) { config.InboundConfigs.back() = test::Vless("in-1", {"a", "b"}, port); });
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(),
              ElementsAre(StartsWith("AddUser in-1 b"), "RemoveUser in-1 b", StartsWith("AddUser in-1 b")));
}

// The core takes the first outbound that is added while it has no default route.
TEST_F(HotApplyTest, NoTrafficTakesAnotherWayWhileOutboundsAndRulesChange) {
  const auto outbound = [](const char* tag, const char* strategy = "AsIs") {
    return json::object{{"tag", tag}, {"protocol", "freedom"}, {"settings", {{"domainStrategy", strategy}}}};
  };
  const auto routeBy = [&](const json::array& outbounds, const char* target) {
    Edit([&](Config& config) {
      config.OutboundConfigs.Text = CompactJson(outbounds);
      const json::array rules{
          {{"type", "field"}, {"inboundTag", json::array{"api"}}, {"outboundTag", "api"}},
          {{"type", "field"}, {"inboundTag", json::array{"in-1"}}, {"outboundTag", target}}};
      config.RouterConfig.Text = CompactJson({{"rules", rules}});
    });
  };
  routeBy({outbound("a"), outbound("b"), outbound("c"), outbound("d")}, "d");
  Start();
  routeBy({outbound("a"), outbound("b", "UseIP"), outbound("c", "UseIP"), outbound("e")}, "e");
  Edit([&](Config& config) { config.InboundConfigs.push_back(test::Vless("in-2", {"b"})); });
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddOutbound e", "RemoveOutbound b", "AddOutbound b",
                                           "RemoveOutbound c", "AddOutbound c", "AddRule #3", "RemoveRule #2",
                                           "RemoveOutbound d", "AddInbound in-2"));

  routeBy({outbound("c"), outbound("f"), outbound("a"), outbound("e")}, "e");
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddOutbound f", "RemoveOutbound a", "RemoveOutbound c",
                                           "AddOutbound c", "AddOutbound a", "RemoveOutbound b"));
}

TEST_F(HotApplyTest, RestartsWhenTheCoreFails) {
  Start();
  const auto old = standin.Running();
  standin.Give("AddInbound", {.Error = "no"});
  Edit([](Config& config) { config.InboundConfigs.push_back(test::Vless("in-2", {})); });
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(standin.Running(), old);
  EXPECT_TRUE(core::Equals(*xray.CurrentProcess()->GetConfig(), Stored()));
}

}  // namespace
