// The core service with a stored configuration that the core refuses.
#include <filesystem>
#include <future>

#include "base/logging/logger.h"
#include "core/core_fixture.h"
#include "core/program/executable.h"
#include "support/small_server.h"

namespace {

using core::Force;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

auto leftOut(const std::string& tag, const std::string& reason) {
  return testing::AllOf(Field(&core::RefusedPart::Tag, tag),
                        Field(&core::RefusedPart::Reason, HasSubstr(reason)));
}

class RefusalsTest : public test::CoreTest {
 protected:
  // Stores the inbound in the place of the one with its tag.
  void Put(const core::InboundConfig& inbound) {
    Edit([&](core::Config& config) {
      const auto old = std::ranges::find(config.InboundConfigs, inbound.Tag, &core::InboundConfig::Tag);
      if (old == config.InboundConfigs.end()) config.InboundConfigs.push_back(inbound);
      else *old = inbound;
    });
  }

  static core::InboundConfig WithUnknownTransport(core::InboundConfig inbound) {
    inbound.StreamSettings = {R"({"network":"pigeon"})"};
    return inbound;
  }

  void BreakRouting() {
    Edit([](core::Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  }

  // Stores "in-1" with the clients "ann" and "bob", and starts the core.
  void StartWithBob() {
    Put(test::Vless("in-1", {"ann", "bob"}, port_));
    Start();
  }
  void DisableBob() { Put(test::Vless("in-1", {"ann"}, port_)); }

  std::string Served() const { return ToJson(xray.CurrentProcess()->GetConfig()->InboundConfigs).Text; }
  int Id() const { return standin.Running().empty() ? 0 : standin.Running().front(); }

 private:
  const std::int64_t port_ = test::FreePort();
};

TEST_F(RefusalsTest, AStartLeavesOutTheInboundsThatFailUntilTheyAreMended) {
  std::optional<test::SmallServer> other(std::in_place, [](test::Peer&) {});
  const core::InboundConfig mended = test::Vless("in-2", {});
  Put(test::Vless("taken", {}, other->Port()));
  Put(WithUnknownTransport(mended));
  StartWithBob();
  EXPECT_THAT(xray.GetHealth().LeftOut,
              ElementsAre(leftOut("taken", "address already in use"), leftOut("in-2", "pigeon")));
  EXPECT_EQ(crashes, 1);
  EXPECT_THAT(whyItCrashed,
              testing::ContainsRegex("runs without .*taken.*already in use\nit runs without .*in-2.*pigeon"));

  const int first = Id();
  DisableBob();
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 bob")) << "they hold nothing back";
  EXPECT_EQ(xray.GetHealth().LeftOut.size(), 2u);

  Put(mended);
  EXPECT_TRUE(xray.Live().ReplaceInbound(mended));
  xray.PayDebts();
  EXPECT_THAT(xray.GetHealth().LeftOut, ElementsAre(leftOut("taken", "")));
  other.reset();
  xray.PayDebts();
  EXPECT_THAT(xray.GetHealth().LeftOut, IsEmpty());
  EXPECT_THAT(logger::GetLogs(20, "info"), testing::Contains(HasSubstr("\"taken\": no longer left out")));
  EXPECT_THAT(standin.Calls(), testing::Contains("AddInbound taken"));
  EXPECT_EQ(Id(), first);
}

TEST_F(RefusalsTest, AnEditBringsNoInboundThatTheConfigurationLeavesOut) {
  const core::InboundConfig inbound = test::Vless("in-2", {});
  Edit([&](core::Config& config) {
    config.LeftOutInbounds = {{inbound.Tag, "it leads back to itself", inbound.InboundID}};
  });
  StartWithBob();
  EXPECT_TRUE(xray.Live().ReplaceInbound(inbound));
  xray.PayDebts();
  EXPECT_THAT(standin.Calls(), IsEmpty());
  EXPECT_THAT(xray.GetHealth().LeftOut, ElementsAre(leftOut("in-2", "leads back")));

  EXPECT_FALSE(xray.Live().DelInbound(inbound.InboundID)) << "it never ran";
  EXPECT_THAT(xray.GetHealth().LeftOut, IsEmpty()) << "nobody misses what is off";
}

TEST_F(RefusalsTest, AnInboundThatFailsOnlyAtItsStartCostsNoRestartAndReturnsWhenMended) {
  const auto tunnel = [port = test::FreePort()](const std::string& preSharedKey) -> core::InboundConfig {
    return {.Listen = {R"("127.0.0.1")"},
            .Port = port,
            .Protocol = "wireguard",
            .Settings = {fmt::format(
                R"({{"secretKey":"{0}","peers":[{{"email":"cat","publicKey":"{0}","preSharedKey":"{1}"}}]}})",
                std::string(64, 'a'), preSharedKey)},
            .Tag = "tunnel",
            .InboundID = 2};
  };
  Put(tunnel(""));
  StartWithBob();
  const int first = Id();
  Put(tunnel("YWJj"));
  EXPECT_FALSE(xray.Live().ReplaceInbound(tunnel("YWJj")));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(xray.GetHealth().LeftOut, ElementsAre(leftOut("tunnel", "preshared key")));
  standin.Give("run", {.Status = 1, .Always = true});  // no trial is possible
  standin.Calls();
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(), IsEmpty());
  EXPECT_EQ(Id(), first);

  standin.Forget("run");
  EXPECT_TRUE(xray.StopXray());
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_THAT(xray.GetHealth().LeftOut, ElementsAre(leftOut("tunnel", "preshared key")));

  const int second = Id();
  Put(tunnel(""));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(xray.GetHealth().LeftOut, IsEmpty());
  EXPECT_EQ(Id(), second);
}

TEST_F(RefusalsTest, ATakenMetricsPortCostsOnlyTheMetrics) {
  std::optional<test::SmallServer> other(std::in_place, [](test::Peer&) {});
  const auto moveMetrics = [&](std::int64_t port) {
    Edit([&](core::Config& config) {
      config.Metrics = {fmt::format(R"({{"listen":"0.0.0.0:{}"}})", port)};  // others may count on it
    });
  };
  moveMetrics(other->Port());
  StartWithBob();
  const int id = Id();
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(xray.GetHealth().LeftOut, ElementsAre(leftOut("metrics", "address already in use")));
  moveMetrics(Stored().InboundConfigs.back().Port);
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(xray.GetHealth().LeftOut, ElementsAre(leftOut("metrics", "both bind")));
  EXPECT_EQ(Id(), id);

  moveMetrics(other->Port());
  other.reset();
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(xray.GetHealth().LeftOut, IsEmpty());
}

TEST_F(RefusalsTest, ARefusedSuccessorLeavesTheInboundRunning) {
  StartWithBob();
  EXPECT_FALSE(xray.Live().ReplaceInbound(WithUnknownTransport(Stored().InboundConfigs.back())));
  EXPECT_THAT(standin.Calls(), IsEmpty());
}

TEST_F(RefusalsTest, AnInboundThatIsTooLargeForTheApiRunsUntilARestartReplacesIt) {
  StartWithBob();
  const int id = Id();
  core::InboundConfig inbound = Stored().InboundConfigs.back();
  inbound.Sniffing = {
      fmt::format(R"({{"enabled":true,"domainsExcluded":["{}"]}})", std::string(4 << 20, 'a'))};
  Put(inbound);
  EXPECT_THAT(xray.Live().ReplaceInbound(inbound).error().Text, HasSubstr("too many for the core's API"));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), IsEmpty());
  EXPECT_NE(Id(), id);
}

TEST_F(RefusalsTest, AHeldBackConfigurationStillCutsOffClients) {
  StartWithBob();
  const core::InboundConfig late = test::Vless("in-2", {"cat"});
  Put(late);
  ASSERT_TRUE(xray.Live().AddInbound(late));
  const int first = Id();
  BreakRouting();
  DisableBob();
  EXPECT_FALSE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), testing::Contains("RemoveUser in-1 bob"));
  EXPECT_THAT(Served(), testing::AllOf(HasSubstr("ann"), HasSubstr("cat"), Not(HasSubstr("bob"))));
  EXPECT_THAT(xray.GetHeldBackConfig(), HasSubstr("no effective fields"));

  EXPECT_FALSE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), first);
}

// As on a full disk.
TEST_F(RefusalsTest, ACoreStartsAndRestartsWithoutItsFile) {
  std::filesystem::create_directory(core::GetConfigPath(environment));
  StartWithBob();
  const int id = Id();
  DisableBob();
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_NE(Id(), id);
  EXPECT_THAT(Served(), testing::AllOf(HasSubstr("ann"), Not(HasSubstr("bob"))));
  EXPECT_FALSE(xray.Live().RemoveUser(1, "bob"));
  EXPECT_TRUE(xray.Live().RemoveUser(1, "ann"));
}

TEST_F(RefusalsTest, AFailedCoreShowsAsFailedUntilAnotherHasAnswered) {
  Start();
  standin.Crash();
  ASSERT_TRUE(xray.CurrentProcess()->WaitForEnd(std::chrono::seconds(30)));
  const std::string reason = xray.GetHealth().Failure;
  EXPECT_THAT(reason, HasSubstr("panic"));

  standin.Give("run", {.Hang = true});
  auto restart = std::async(std::launch::async, [this] { return xray.RestartXray(Force::No); });
  while (!xray.IsXrayRunning()) std::this_thread::yield();
  EXPECT_FALSE(xray.GetHealth().Serves);
  EXPECT_EQ(xray.GetHealth().Failure, reason);
  while (standin.Get("orders").at("run") != json::array()) std::this_thread::yield();
  while (xray.GetXrayVersion() == "Unknown") std::this_thread::yield();  // only then it can be stopped
  std::ignore = xray.CurrentProcess()->Stop();
  EXPECT_FALSE(restart.get());
  EXPECT_NE(xray.GetHealth().Failure, "");

  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_TRUE(xray.GetHealth().Serves);
  EXPECT_TRUE(xray.StopXray());
  EXPECT_EQ(xray.GetHealth().Failure, "");
}

}  // namespace
