/*
 * Builds whole core configurations from rows and settings in a test database and checks what comes
 * out. A test fills the tables with add and set, changes the members that stand for the outside
 * world, and calls build, which makes a new Builder each time. The members are handed over by
 * callback or read at that moment, so a test may change them between two builds and compare. The
 * tests are parameterized and run on both database engines.
 */
#include "core/assembly/builder.h"

#include <gmock/gmock.h>

#include "base/json/json_members.h"
#include "core/config/egress_bridge.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/node.h"
#include "support/json.h"
#include "support/loader.h"
#include "support/store_fixture.h"

namespace {

using test::Json;
using test::Written;
using testing::ElementsAre;

core::ServerAccess servers() {
  return {.Password = "p", .AmneziaWGEgressPort = [] { return 64900; }};
}

class BuildTest : public test::StoreTest {
 protected:
  template <class Record>
  void add(const Record& record) {
    // A failed ASSERT leaves only this helper, not the test that called it, though the test is
    // still marked as failed.
    ASSERT_TRUE(db::Insert(Database(), record));
  }

  void set(const std::string& key, const std::string& value) {
    ASSERT_TRUE(store::Settings(Database(), Writer(), Codec(), Environment()).SetString(key, value));
  }

  Result<core::Config> build() {
    const Codec codec;
    const store::Settings settings(Database(), Writer(), codec, Environment());
    // The Builder gets the settings and the loader from this function, so the configuration is
    // made before they go out of scope.
    test::Loader loader;
    return core::Builder({.Database = Database(),
                          .Settings = settings,
                          .CoreLoader = loader,
                          .LogFolder = "/logs",
                          .Servers = servers(),
                          .Hosts = hosts_},
                         {.SettleTraffic = settle_,
                          .Subscriptions = [this] { return subscriptions_; },
                          .KeptOut = [this] { return keptOut_; }})
        .GetXrayConfig();
  }

  std::function<void()> settle_ = [] {};
  std::set<std::int64_t> keptOut_;
  net::OwnHosts hosts_{[] { return std::vector<std::string>(); }, SteadyClock};
  Result<core::SubscriptionOutbounds> subscriptions_;
};

// Rows get their ids from the database, starting at 1, which is what the links between client and
// inbound and the tag "node-egress-1" rely on.
TEST_P(BuildTest, PutsTheWholeConfigurationTogether) {
  add(Inbound{.Enable = true, .Port = 443, .Protocol = "trojan", .Tag = "in-443"});
  add(Inbound{.Enable = true, .Port = 444, .Protocol = "tuic", .Tag = "in-444"});
  add(ClientRecord{.Email = "a", .Password = "p", .Enable = true});
  add(ClientInbound{.ClientId = 1, .InboundId = 1});
  add(ClientTraffic{.InboundId = 1, .Enable = true, .Email = "a"});
  add(Node{.Name = "n", .Enable = true, .OutboundTag = "from subscription"});
  set("panelOutbound", "direct");
  subscriptions_ = core::SubscriptionOutbounds{.Last = {Json(R"({"tag": "from subscription"})")}};

  const core::Config config = build().value();
  std::vector<std::string> tags;
  for (const core::InboundConfig& inbound : config.InboundConfigs) tags.push_back(inbound.Tag);
  // The API's inbound comes first and those from the table follow. The last two exist because of
  // the panelOutbound setting and the node's OutboundTag.
  EXPECT_THAT(tags, ElementsAre("api", "in-443", "in-444", "panel-egress", "node-egress-1"));
  EXPECT_EQ(config.InboundConfigs[1].Settings.Text, R"({"clients":[{"email":"a","password":"p"}]})");
  const json::value routing = Json(config.RouterConfig.Text);
  // The first SpareBridges rules are skipped here; the rules this test is about begin after them.
  const auto rules = Elements(routing, "rules").subspan(core::SpareBridges);
  EXPECT_EQ(rules.size(), 5U);
  EXPECT_EQ(FindText(rules[0], "outboundTag"), "from subscription");
  EXPECT_TRUE(core::WriteConfig(config));
  // A second build from the same data must be equal, or a comparison would find changes where
  // there are none.
  EXPECT_TRUE(core::Equals(config, build().value()));
  // With the only client kept out, the settings have no clients list at all rather than an empty
  // one.
  keptOut_ = {1};
  EXPECT_EQ(build().value().InboundConfigs[1].Settings.Text, "{}");
}

TEST_P(BuildTest, ShowsWhatTheBooksSwitchedOff) {
  add(Inbound{.Enable = true, .Protocol = "trojan", .Tag = "in"});
  // Settling switches the inbound off in the middle of the build. It must be missing from the
  // result, so the inbounds have to be read after settling.
  settle_ = [&] { ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ?", false)); };
  // A failure to get the subscriptions does not fail the build.
  subscriptions_ = Fail("no network");
  const core::Config config = build().value();
  EXPECT_EQ(config.InboundConfigs.size(), 1U);  // the core's API alone
}

TEST_P(BuildTest, NoClientTakesAnOutboundAlongWhenHeLeaves) {
  add(Inbound{.Enable = true, .Protocol = "vless", .Tag = "in"});
  // The links count 1, 2, 3 along with the ids that the records get in the order of their
  // insertion.
  for (std::int64_t id = 0; const char* tag : {"home", "direct", "api"}) {
    add(ClientRecord{.Email = tag, .UUID = tag, .Reverse = {fmt::format(R"({{"tag":"{}"}})", tag)}});
    add(ClientInbound{.ClientId = ++id, .InboundId = 1});
  }
  // All three clients stay, but only "home" keeps its reverse. The tags "direct" and "api" are
  // already taken in the configuration, so they are left out of the entries of those clients.
  EXPECT_EQ(build().value().InboundConfigs[1].Settings.Text,
            R"({"clients":[{"email":"home","id":"home","reverse":{"tag":"home"}},)"
            R"({"email":"direct","id":"direct"},{"email":"api","id":"api"}]})");
}

// The core asks its DNS server at home by itself, where all outbounds would lead clients away from there.
TEST_P(BuildTest, ABalancerWithAnEmptySelectorIsKnownToSelectAll) {
  set("xrayTemplateConfig", R"({"dns": {"servers": ["10.0.0.53"]},
                                "outbounds": [{"tag": "direct", "protocol": "freedom"}],
                                "routing": {"balancers": [{"tag": "all", "selector": [""]}],
                                            "rules": [{"ip": ["10.0.0.0/8"], "balancerTag": "all"}]}})");
  const json::value routing = Json(build().value().RouterConfig.Text);
  // The rule for the core's own DNS stands before the template's rule, whose range also contains
  // the DNS server and would send it to the balancer.
  const json::value& first = Elements(routing, "rules")[core::SpareBridges];
  EXPECT_EQ(FindText(first, "outboundTag"), "~:tolvi-dns");
  // The selector is written out as the tags it stands for. The added outbound "~:tolvi-dns" is not
  // among them, so the balancer cannot pick it.
  EXPECT_THAT(TextsOf(Elements(routing, "balancers")[0].at("selector")), ElementsAre("~none", "direct"));
}

// "1.0" and "{ }" would change if these sections were parsed and written anew, so they show that
// the text itself is passed on. Routing that is not an object passes as well. The log section is
// the exception: its relative path is put into the log folder.
TEST_P(BuildTest, TheTemplatesOtherSectionsPassUntouched) {
  const std::string text = R"({"transport": {"a": 1.0}, "stats": { }, "unknown": 1, "routing": "odd",
                               "log": {"access": "a.log"}, "inbounds": [{"tag": "own", "port": 1}]})";
  set("xrayTemplateConfig", text);
  const core::Config config = build().value();
  EXPECT_EQ(config.Transport.Text, R"({"a": 1.0})");
  EXPECT_EQ(config.Stats.Text, "{ }");
  EXPECT_EQ(config.RouterConfig.Text, R"("odd")");
  EXPECT_EQ(config.LogConfig.Text, R"({"access":"/logs/a.log"})");
  // Inbounds of the template come before those that are added.
  EXPECT_EQ(config.InboundConfigs.at(0).Tag, "own");

  set("xrayTemplateConfig", R"({"inbounds": [{"port": "1"}]})");
  // A port given as text makes the whole build fail instead of dropping that inbound.
  EXPECT_FALSE(build());
}

// Parameterized tests run only once they are instantiated, so without this line none of the tests
// above would.
TEST_ON_BOTH_ENGINES(BuildTest);

}  // namespace
