#include "core/live/relay_sync.h"

#include <unistd.h>

#include "core/core_fixture.h"
#include "core/live/relays.h"

namespace {

using core::Config;
using core::InboundConfig;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace std::chrono_literals;

// Every account gets the same password, so relays built with the same id, tag, port and names are
// equal, and a change of accounts shows in the names alone.
InboundConfig relay(std::int64_t id, const std::string& tag, std::int64_t port,
                    const std::vector<std::string>& emails = {"anna"}) {
  json::array accounts;
  for (const std::string& email : emails) accounts.push_back({{"user", email}, {"pass", "secret"}});
  return {.Listen = {R"("127.0.0.1")"},
          .Port = port,
          .Protocol = "socks",
          .Settings = {CompactJson({{"accounts", accounts}, {"auth", "password"}, {"udp", true}})},
          .Tag = tag,
          .IsRelay = true,
          .InboundID = id};
}

// A test that edits the configuration has to call RestartXray or PayDebts before the core hears of
// it.
class RelaySyncTest : public test::CoreTest {
 protected:
  void SetUp() override {
    Edit([&](Config& config) { config.InboundConfigs.push_back(relay(7, "tuic-7", port)); });
    ASSERT_TRUE(service.RestartXray(core::Force::Yes));
    // Reading the calls also empties the record, so the tests see just what happens after this
    // first start.
    standin.Calls();
  }

  // Replaces the last inbound, so it has to be called before a test appends another one behind the
  // relay.
  void changeRelay(const std::vector<std::string>& emails) {
    Edit([&](Config& config) { config.InboundConfigs.back() = relay(7, "tuic-7", port, emails); });
  }

  // Whether the core has the relay with exactly these accounts, and the gate is open for it.
  bool serves(const std::vector<std::string>& emails) {
    const InboundConfig wanted = relay(7, "tuic-7", port, emails);
    // The wider set lets the check notice accounts that should be gone: when only ben is wanted,
    // anna must be refused as well.
    const InboundConfig all = relay(7, "tuic-7", port, {"anna", "ben", "carl"});
    return gates.At(port)->ReadyFor(7) && core::CheckRelay(Context().WithTimeout(30s), wanted, &all);
  }

  // The result lies between 64001 and 65000, all valid ports: process 12345 gets 64346.
  const std::int64_t port = 64001 + getpid() % 1000;  // tests that run at the same time have other ids
  // The order of these three members matters: the sync keeps to the gates and the service to the
  // sync, so each is built after what it uses and destroyed before it.
  servers::RelayGates gates;
  core::RelaySync sync{gates, *loader};
  // The configuration is fetched through the callback, which is why an Edit is enough to change
  // what the next restart applies.
  core::XrayService service{environment,
                            *loader,
                            sync,
                            {.GetXrayConfig = [this]() -> Result<Config> { return Stored(); },
                             .RestartXrayOnClientDisable = []() -> Result<bool> { return true; },
                             .Crashed = {}}};
};

TEST_F(RelaySyncTest, ClientsComeAndGoWithoutARestart) {
  EXPECT_TRUE(serves({"anna"}));
  changeRelay({"anna", "ben"});
  ASSERT_TRUE(service.RestartXray(core::Force::No));
  EXPECT_TRUE(serves({"anna", "ben"}));
  changeRelay({"ben"});
  ASSERT_TRUE(service.RestartXray(core::Force::No));
  EXPECT_TRUE(serves({"ben"}));
  // Each change of accounts takes the relay out and puts it back as a whole; no single user is
  // added or removed, and no other call is made.
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound tuic-7", "AddInbound tuic-7",
                                           "RemoveInbound tuic-7", "AddInbound tuic-7"));
}

TEST_F(RelaySyncTest, ARelayThatCannotBeReplacedServesOn) {
  changeRelay({"anna", "ben"});
  // The order is used up by one call: the first AddInbound is refused and later ones succeed.
  standin.Give("AddInbound", {.Error = "no room"});
  const Result<void> failed = service.RestartXray(core::Force::No);
  EXPECT_EQ(failed.error().Text, "TUIC relay update: no room");
  // Anna is served again although her relay had been taken out for the new one. The change is not
  // forgotten either: the next run, with no further edit, brings ben in.
  EXPECT_TRUE(serves({"anna"}));
  EXPECT_TRUE(service.RestartXray(core::Force::No));
  EXPECT_TRUE(serves({"anna", "ben"}));
}

// The doubled braces are single ones after formatting. The rule for the API stands first, as in
// the other routings here, and the one for the given inbound follows it.
RawJson ruleFor(const std::string& inbound, const std::string& outbound) {
  return {fmt::format(R"({{"rules":[{{"inboundTag":["api"],"outboundTag":"api"}},)"
                      R"({{"inboundTag":["{}"],"outboundTag":"{}"}}]}})",
                      inbound, outbound)};
}

TEST_F(RelaySyncTest, AnotherTagReplacesNeitherARelayNorItsRules) {
  Edit([](Config& config) { config.RouterConfig = ruleFor("tuic-7", "direct"); });
  ASSERT_TRUE(service.RestartXray(core::Force::Yes));
  standin.Calls();
  // Tag and rule change together while id, port and accounts stay, so the core's relay does the
  // same work under its old tag. Comparing tags literally would replace both and cut connections
  // for nothing.
  Edit([&](Config& config) {
    config.InboundConfigs.back() = relay(7, "renamed", port);
    config.RouterConfig = ruleFor("renamed", "direct");
  });
  EXPECT_TRUE(service.RestartXray(core::Force::No));
  EXPECT_THAT(standin.Calls(), IsEmpty());
}

TEST_F(RelaySyncTest, NewClientsGetInWhileTheConfigurationIsHeldBack) {
  changeRelay({"anna", "ben"});
  Edit([](Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  // The gate is shut by hand so that serves() can succeed only if this very run opens it again,
  // even though the run as a whole fails and the configuration is held back.
  gates.At(port)->Invalidate(7);
  EXPECT_FALSE(service.RestartXray(core::Force::No));
  EXPECT_NE(service.GetHeldBackConfig(), "");
  EXPECT_TRUE(serves({"anna", "ben"}));
}

TEST_F(RelaySyncTest, NewClientsNeedNotWaitForTheRestOfTheConfiguration) {
  changeRelay({"anna", "ben"});
  Edit([](Config& config) { config.InboundConfigs.push_back(test::Vless("late", {})); });
  service.PayDebts();
  EXPECT_THAT(standin.Calls(), IsEmpty()) << "it was not scheduled";
  // This schedules the relays alone. The inbound "late" is in the same stored configuration but
  // stays out until the full run below.
  service.SetRelaysChanged();
  service.PayDebts();
  EXPECT_TRUE(serves({"anna", "ben"}));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound tuic-7", "AddInbound tuic-7"));
  ASSERT_TRUE(service.RestartXray(core::Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound late"));
}

TEST_F(RelaySyncTest, ARelayThatDoesNotServeIsRepaired) {
  // The configuration is unchanged, so the shut gate is the one reason left to replace the relay.
  gates.At(port)->Invalidate(7);
  ASSERT_TRUE(service.RestartXray(core::Force::No));
  EXPECT_TRUE(serves({"anna"}));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound tuic-7", "AddInbound tuic-7"));
}

TEST_F(RelaySyncTest, TheGateStaysShutForARelayWithOtherAccounts) {
  // A sync that gives up after 200 ms, since this relay cannot become ready: the core knows anna
  // but no stranger. The gate stays shut for both of them, although anna alone could log in.
  core::RelaySync hasty(gates, *loader, 200ms);
  const Config other{.InboundConfigs = {relay(7, "tuic-7", port, {"anna", "stranger"})}};
  EXPECT_THAT(hasty.Publish(other).error().Text, HasSubstr("TUIC relay tuic-7 not ready: "));
  EXPECT_FALSE(gates.At(port)->ReadyFor(7));
  InboundConfig open = relay(7, "tuic-7", port);
  // Such a relay is refused for its address, with another error than one that is merely not ready.
  open.Listen = {R"("0.0.0.0")"};
  EXPECT_THAT(hasty.Publish({.InboundConfigs = {open}}).error().Text,
              HasSubstr("TUIC relay must require authentication on loopback"));
}

TEST(RelayGroups, ChangesWithACommonPortTagOrInboundBelongTogether) {
  const auto a = relay(1, "a", 64001), b = relay(2, "b", 64002), c = relay(3, "c", 64003);
  // This one links two relays that have nothing in common with each other: it has the id of c and
  // the tag of a. Hence a, c and the newcomer form the group "aca", while b stays alone.
  const auto renamed = relay(3, "a", 64004);
  std::vector<std::string> groups;
  for (const core::RelayChanges& group : core::GroupRelayChanges({{a, {}}, {b, b}, {c, {}}, {{}, renamed}})) {
    std::string tags;
    // A change without a previous relay is an addition and one without a next is a removal, so the
    // tag comes from whichever side is there.
    for (const auto& [previous, next] : group) tags += (previous ? previous : next)->Tag;
    groups.push_back(tags);
  }
  EXPECT_THAT(groups, ElementsAre("aca", "b"));
}

std::vector<std::string> tagsOf(const Config& config) {
  std::vector<std::string> tags;
  for (const InboundConfig& inbound : config.InboundConfigs) tags.push_back(inbound.Tag);
  return tags;
}

TEST(DeferredRelays, WhatDependsOnThemWaitsToo) {
  const InboundConfig old = relay(1, "a", 64001), changed = relay(1, "a", 64001, {"ben"});
  const InboundConfig other = test::Vless("in-1", {}, 64500), inTheWay = test::Vless("in-2", {}, 64001);
  const Config running{.InboundConfigs = {old, other}};

  const Config without{.InboundConfigs = {other, inTheWay}};
  // The old relay is to go but is put off, so it still holds port 64001. The inbound in-2 wants
  // that port and has to wait; in-1 is not affected.
  EXPECT_THAT(tagsOf(core::WithDeferredRelays(running, without, {{old, {}}})), ElementsAre("in-1", "a"));
  const Config next{.InboundConfigs = {changed, other}};
  // With its one change put off, the next configuration is the running one again; with nothing put
  // off it passes unaltered.
  EXPECT_TRUE(core::Equals(core::WithDeferredRelays(running, next, {{old, changed}}), running));
  EXPECT_TRUE(core::Equals(core::WithDeferredRelays(running, next, {}), next));
}

}  // namespace
