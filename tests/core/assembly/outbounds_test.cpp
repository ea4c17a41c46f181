/*
 * Checks the steps that work on the draft's list of outbounds: leaving out those that can't be
 * used, merging in those of subscriptions, giving every object a tag, and keeping the core's own
 * ports and tags out of reach. The steps change the draft or the list in place and record what
 * they leave out in Rest. Many cases mix in odd entries such as 5 or null, which have to come
 * through untouched.
 */
#include "core/assembly/outbounds.h"

#include <gtest/gtest.h>

#include "core/config/egress_bridge.h"
#include "support/json.h"
#include "support/loader.h"

namespace {

using test::Json;
using test::Written;

TEST(OutboundsTest, OnlyXDriveIsCheckedAndLeftOut) {
  // The loader stands in for the core's own check and counts how often it is asked.
  test::Loader loader;
  core::Draft draft;
  draft.Outbounds = Json(R"([{"tag": "a", "refused": "x"},
      {"tag": "b", "refused": "x", "streamSettings": {"network": "xdrive"}},
      {"tag": "c", "streamSettings": {"network": "xdrive"}}])");
  // "a" would be refused as well, but its network isn't xdrive, so it stays unasked. Only "b" and
  // "c" are checked, which is why the count below is 2, and "b" leaves with the loader's answer as
  // its reason.
  core::DropXDriveOutboundsRefusedByCore(draft, loader);
  EXPECT_EQ(
      Written(draft.Outbounds),
      Written(R"([{"tag": "a", "refused": "x"}, {"tag": "c", "streamSettings": {"network": "xdrive"}}])"));
  EXPECT_EQ(draft.Rest.LeftOutOutbounds, core::RefusedOutbounds({{"b", "x"}}));
  EXPECT_EQ(loader.Asked, 2);
}

TEST(OutboundsTest, OnlyAPanelThatLeadsUsesItsTunnelsAndOnlyThoseWithAKey) {
  // A tunnel without a key is left out in all three states. "wg" has a key and goes only when this
  // panel was replaced, as two machines using one key would take the tunnel from each other.
  const std::pair<store::Lead, std::vector<std::string>> cases[] = {
      {store::Lead::Leads, {"wg off", "awg off"}},
      {store::Lead::Older, {"wg off", "awg off"}},
      {store::Lead::Replaced, {"wg", "wg off", "awg off"}},
  };
  for (const auto& [lead, expected] : cases) {
    core::Draft draft;
    // "direct" also has an empty secretKey but is no tunnel and must stay. "SecretKey" in another
    // letter case still counts as a key, and "AmneziaWG" counts as a tunnel.
    draft.Outbounds = Json(R"([{"tag": "direct", "protocol": "freedom", "settings": {"secretKey": ""}},
        {"tag": "wg", "protocol": "wireguard", "settings": {"SecretKey": "k"}},
        {"tag": "wg off", "protocol": "wireguard", "settings": {"secretKey": ""}},
        {"tag": "awg off", "protocol": "AmneziaWG", "settings": {"secretKey": ""}}])");
    LeaveOutTunnels(draft, lead);
    std::vector<std::string> leftOut;
    for (const core::RefusedPart& outbound : draft.Rest.LeftOutOutbounds) leftOut.push_back(outbound.Tag);
    EXPECT_EQ(leftOut, expected) << store::NameOf(lead);
    // Of the four outbounds those not reported must still be there, so none vanishes without an
    // entry.
    EXPECT_EQ(draft.Outbounds.as_array().size(), 4 - expected.size());
  }
}

TEST(OutboundsTest, SubscriptionsNeverTakeATagTwice) {
  // First goes before the operator's outbounds and Last after them. The untagged ones can't clash,
  // so both are kept.
  const core::SubscriptionOutbounds subscriptions{
      .First = {Json(R"({"tag": "s1"})"), Json(R"({"tag": "own"})"), Json("{}"), Json("{}")},
      .Last = {Json(R"({"tag": "s2"})"), Json(R"({"tag": "s1", "again": 1})")}};
  // In the first case the operator's "own" beats the subscription's, and "s1" from Last gives way
  // to the one in First. With null there is no list yet, so one is created and the subscription's
  // "own" is free to enter. An object in place of a list is left alone.
  const std::pair<const char*, const char*> cases[] = {
      {R"([{"tag": "own", "mine": 1}])",
       R"([{"tag": "s1"}, {}, {}, {"tag": "own", "mine": 1}, {"tag": "s2"}])"},
      {"null", R"([{"tag": "s1"}, {"tag": "own"}, {}, {}, {"tag": "s2"}])"},
      {"{}", "{}"},
  };
  for (const auto& [before, after] : cases) {
    json::value outbounds = Json(before);
    core::MergeSubscriptionOutbounds(outbounds, subscriptions);
    EXPECT_EQ(Written(outbounds), Written(after)) << before;
  }
}

TEST(OutboundsTest, EachHasATagForTheAccessLog) {
  // A missing and an empty tag both count as untagged and get the numbers 1 and 2. "Tag" is a tag
  // in another spelling: its value is kept and just the key is corrected.
  json::value outbounds = Json(R"([{}, {"tag": ""}, {"Tag": "own"}, {"tag": "direct"}, 5])");
  core::TagAllOutbounds(outbounds);
  EXPECT_EQ(Written(outbounds), Written(R"([{"tag": "tolvi-untagged-1"}, {"tag": "tolvi-untagged-2"},
                                            {"tag": "own"}, {"tag": "direct"}, 5])"));
}

TEST(OutboundsTest, OnlyARuleThatNamesThePortLeadsClientsToTheApi) {
  core::Draft draft;
  // Three kinds of port: 443 serves clients and is never blocked, 62789 of the API belongs to the
  // core's block together with the metrics port 11111, and 62801 is a bridge with a block of its
  // own.
  draft.Inbounds = {{.Port = 443, .Tag = "in-443"},
                    {.Port = 62789, .Tag = "api"},
                    core::EgressInbound("node-egress-1", 62801)};
  draft.Rest.Metrics = {R"({"listen": "127.0.0.1:11111"})"};
  // The rules of an outbound, with "bridges" and "core" for those that the panel adds.
  const std::pair<const char*, const char*> cases[] = {
      {"[]", R"(["bridges", "core"])"},
      {R"([{"action": "allow"}])", R"(["bridges", "core", {"action": "allow"}])"},
      {R"([{"action": "allow", "ip": ["127.0.0.1"]}])",
       R"(["bridges", "core", {"action": "allow", "ip": ["127.0.0.1"]}])"},
      {R"([{"action": "allow", "port": "11111"}, {"action": "block"}])",
       R"([{"action": "allow", "port": "11111"}, "bridges", "core", {"action": "block"}])"},
      {R"([{"action": "allow", "port": 11111}, {"action": "allow", "port": "80, 62789"}])",
       R"([{"action": "allow", "port": 11111}, {"action": "allow", "port": "80, 62789"}, "bridges", "core"])"},
      {R"([{"action": "allow", "port": "80,1024-65535"}])",
       R"(["bridges", "core", {"action": "allow", "port": "80,1024-65535"}])"},
      {R"([{"action": "block", "ip": ["geoip:private"]}, {"action": "allow"}])",
       R"(["core", {"action": "block", "ip": ["geoip:private"]}, {"action": "allow"}])"},
      {R"([{"action": "allow", "port": 0}])", R"(["bridges", "core", {"action": "allow", "port": 0}])"},
      {R"([{"action": "allow", "port": ""}])", R"(["bridges", "core", {"action": "allow", "port": ""}])"},
  };
  const json::value block = Json(R"({"action": "block", "ip": ["0.0.0.0/8", "127.0.0.0/8", "::/127"],
                                     "port": "11111,62789"})");
  json::value bridges = block;
  bridges.as_object()["port"] = "62801";
  for (const auto& [own, expected] : cases) {
    // The protocol is written with a capital letter on purpose, as its case must not matter.
    const json::object freedom{{"protocol", "Freedom"}, {"settings", {{"finalRules", Json(own)}}}};
    draft.Outbounds = json::array{freedom, json::object{{"protocol", "vless"}}, 5};
    HideCorePorts(draft);
    json::value rules = Json(expected);
    // The words "core" and "bridges" in the expected list are exchanged for the full rules, which
    // keeps the table readable.
    std::ranges::replace(rules.as_array(), json::value("core"), block);
    std::ranges::replace(rules.as_array(), json::value("bridges"), bridges);
    EXPECT_EQ(Written(draft.Outbounds.at(0).at("settings").at("finalRules")), Written(rules)) << own;
    EXPECT_EQ(Written(draft.Outbounds.at(1)), Written(R"({"protocol": "vless"})"));
  }

  // An outbound without settings must get both the settings and the list, or it would have no
  // blocks at all.
  draft.Outbounds = Json(R"([{"protocol": "freedom"}])");
  HideCorePorts(draft);
  EXPECT_EQ(Written(draft.Outbounds.at(0).at("settings").at("finalRules")),
            Written(json::array{bridges, block}));
}

// The core selects outbounds by how their tags begin, and its API and metrics are among them.
TEST(OutboundsTest, BalancersSelectOnlyWhatIsTheOperators) {
  // A plain prefix such as "m" can stay, because the metrics tag no longer starts with it. A
  // prefix that would also match "~:", such as "" or "~", is replaced by the full tags of the
  // outbounds it may select, with "~none" in front. So "~" gives "~none" and "~home" without
  // "~:tolvi-dns", and "~:" leaves "~none" alone, which keeps the selector from being empty.
  const std::pair<const char*, const char*> cases[] = {
      {R"(["a", "m"])", R"(["a", "m"])"},
      {R"([""])", R"(["~none", "a", "m", "~home"])"},
      {R"("")", R"(["~none", "a", "m", "~home"])"},
      {R"(["~", "m"])", R"(["~none", "~home", "m"])"},
      {R"(["~:"])", R"(["~none"])"},
      {"null", "null"},
  };
  for (const auto& [selector, expected] : cases) {
    core::Draft draft;
    draft.API = Json(R"({"tag": "api"})");
    draft.Rest.Metrics = {R"({"tag": "metrics_out"})"};
    draft.Outbounds = Json(R"([{"tag": "a"}, {"tag": "m"}, {"tag": "~:tolvi-dns"}, {"tag": "~home"}])");
    draft.Routing = json::object{{"rules", Json(R"([{"inboundTag": ["api"], "outboundTag": "api"}])")},
                                 {"balancers", json::array{json::object{{"selector", Json(selector)}}}}};
    HideFromBalancers(draft);
    EXPECT_EQ(Written(draft.Routing.at("balancers").at(0).at("selector")), Written(expected)) << selector;
    // The API's tag is renamed, so the rule that leads to it has to change along with it.
    EXPECT_EQ(FindText(draft.Routing.at("rules").at(0), "outboundTag"), FindText(draft.API, "tag"));
    // The tags are copied into strings, because the JSON parsed for the second one is a temporary
    // that is gone before the loop's body runs.
    for (const std::string& tag : {std::string(FindText(draft.API, "tag")),
                                   std::string(FindText(Json(draft.Rest.Metrics.Text), "tag"))})
      EXPECT_TRUE(tag.starts_with("~:")) << tag;
  }
}

}  // namespace
