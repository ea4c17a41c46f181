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

// Records its calls, which fail while `fails` is set.
class Relays final : public core::ServerRelays {
 public:
  struct Staged final : core::StagedRelays {
    explicit Staged(Relays& relays) : relays_(relays) {}
    ~Staged() override { relays_.calls.push_back("finish"); }
    Result<void> Rollback(core::CoreApi&) override {
      relays_.calls.push_back("rollback");
      return {};
    }
    Relays& relays_;
  };

  void Invalidate(const Config&) override { calls.push_back("invalidate"); }
  Result<void> Publish(const Config&) override { return answer("publish"); }
  Result<void> Repair(const Config&, core::CoreApi&) override { return answer("repair"); }
  std::unique_ptr<core::StagedRelays> Stage(core::CoreApi&, const Config& running, const Config& next,
                                            const core::RelayChanges& changes) override {
    calls.push_back(fmt::format("stage {}", changes.size()));
    auto staged = std::make_unique<Staged>(*this);
    staged->Effective = next;
    if (!fails) return staged;
    staged->Failures = Fail("relay fails");
    staged->Effective.InboundConfigs.back() = running.InboundConfigs.back();
    return staged;
  }

  std::vector<std::string> Take() { return std::exchange(calls, {}); }

  bool fails = false;
  std::vector<std::string> calls;

 private:
  Result<void> answer(const char* call) {
    calls.push_back(call);
    if (fails) return Fail("relay fails");
    return {};
  }
};

class ServerRelaysTest : public HotApplyTest {
 protected:
  void SetUp() override {
    Edit([](Config& config) {
      config.InboundConfigs.push_back(test::Vless("in-1", {"a"}));
      config.InboundConfigs.push_back({.Listen = {"\"127.0.0.1\""},
                                       .Port = test::FreePort(),
                                       .Protocol = "socks",
                                       .Settings = {R"({"auth":"password","accounts":[]})"},
                                       .Tag = "tuic-1",
                                       .IsRelay = true});
    });
    ASSERT_TRUE(service.RestartXray(Force::Yes));
    EXPECT_THAT(relays.Take(), ElementsAre("invalidate", "publish"));
    standin.Calls();
  }

  void ChangeRelay() {
    Edit([](Config& config) {
      config.InboundConfigs.back().Settings = {R"({"auth":"password","accounts":[{"user":"a","pass":"b"}]})"};
    });
  }

  Relays relays;
  core::XrayService service{environment,
                            *loader,
                            relays,
                            {.GetXrayConfig = [this]() -> Result<Config> { return Stored(); },
                             .RestartXrayOnClientDisable = []() -> Result<bool> { return true; },
                             .Crashed = {}}};
};

TEST_F(ServerRelaysTest, AreNotDialledOnceTheCoreHasCrashed) {
  standin.Crash();
  ASSERT_TRUE(service.CurrentProcess()->WaitForEnd(std::chrono::seconds(30)));
  EXPECT_THAT(relays.Take(), ElementsAre("invalidate"));
}

TEST_F(ServerRelaysTest, AreExchangedBeforeEverythingElse) {
  ASSERT_TRUE(service.RestartXray(Force::No));
  EXPECT_THAT(relays.Take(), ElementsAre("repair"));
  ChangeRelay();
  const std::int64_t port = Stored().InboundConfigs[1].Port;
  Edit([&](Config& config) { config.InboundConfigs[1] = test::Vless("in-1", {"a", "b"}, port); });
  ASSERT_TRUE(service.RestartXray(Force::No));
  EXPECT_THAT(relays.Take(), ElementsAre("stage 1", "finish"));
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("AddUser in-1 b")));
  EXPECT_TRUE(core::Equals(*service.CurrentProcess()->GetConfig(), Stored()));
}

TEST_F(ServerRelaysTest, ThatCannotBeExchangedWaitWhileTheRestIsApplied) {
  const core::InboundConfig old = Stored().InboundConfigs.back();
  ChangeRelay();
  relays.fails = true;
  EXPECT_EQ(service.RestartXray(Force::No).error().Text, "relay fails");
  EXPECT_TRUE(core::Equals(service.CurrentProcess()->GetConfig()->InboundConfigs.back(), old));
  relays.fails = false;
  relays.Take();
  service.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(relays.Take(), ElementsAre("stage 1", "finish"));
}

TEST_F(ServerRelaysTest, GoBackWhenTheRestFails) {
  ChangeRelay();
  standin.Give("AddInbound", {.Error = "no"});
  Edit([](Config& config) {
    config.InboundConfigs.insert(config.InboundConfigs.begin(), test::Vless("in-2", {}));
  });
  ASSERT_TRUE(service.RestartXray(Force::No));
  EXPECT_THAT(relays.Take(),
              ElementsAre("stage 1", "rollback", "finish", "invalidate", "invalidate", "publish"));
}

}  // namespace
