#include <gmock/gmock.h>

#include "base/json/json_members.h"
#include "core/assembly/steps.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;
using testing::ElementsAre;
using testing::IsEmpty;

core::Draft draftWith(const char* outbounds, const char* rules, const char* dns = "null") {
  core::Draft draft;
  draft.Outbounds = Json(outbounds);
  draft.Routing = json::object{{"rules", Json(rules)}};
  draft.DNS = Json(dns);
  draft.Inbounds = {{.Protocol = "vless", .Tag = "vless", .InboundID = 1},
                    {.Protocol = "mixed", .Tag = "mixed", .InboundID = 2},
                    {.Protocol = "http", .Tag = "http", .InboundID = 3},
                    {.Protocol = "socks", .Tag = "panel-egress"}};
  return draft;
}

// Returns where the rules lead, in their order.
std::vector<std::string> targets(const core::Draft& draft) {
  std::vector<std::string> tags;
  for (const json::value& rule : Elements(draft.Routing, "rules"))
    tags.emplace_back(FindText(rule, "outboundTag"));
  return tags;
}

TEST(PrivateNetworksTest, WhatNoRuleTakesReachesOnlyPublicAddresses) {
  constexpr const char* own =
      R"([{"tag": "own", "protocol": "freedom", "settings": {"domainStrategy": "UseIP"}}])";
  core::Draft draft = draftWith(own, R"([{"ip": ["10.0.0.5"], "outboundTag": "own"}])");
  GuardPrivateNetworks(draft);
  EXPECT_THAT(targets(draft), ElementsAre("own", "tolvi-public:own"));
  EXPECT_EQ(Written(At(Elements(draft.Routing, "rules")[1], "inboundTag")), Written(R"(["mixed", "http"])"));
  const json::array& outbounds = draft.Outbounds.get_array();
  ASSERT_EQ(outbounds.size(), 2u);
  EXPECT_EQ(Written(outbounds[0]), Written(Json(own).at(0)));
  EXPECT_EQ(FindText(At(outbounds[1], "settings"), "domainStrategy"), "UseIP");
  EXPECT_EQ(Elements(At(outbounds[1], "settings"), "finalRules").size(), 2u);

  // A rule that takes everything is the default route, too.
  core::Draft last =
      draftWith(R"([{"tag": "proxy", "protocol": "vless"}, {"tag": "own", "protocol": "freedom"}])",
                R"([{"network": "tcp,udp", "outboundTag": "own"}])");
  GuardPrivateNetworks(last);
  EXPECT_THAT(targets(last), ElementsAre("tolvi-public:own", "own"));
}

TEST(PrivateNetworksTest, ARuleLeadsToPrivateAddressesOnlyIfItNamesPlaces) {
  const auto targetsWith = [](const char* rule) {
    core::Draft draft =
        draftWith(R"([{"tag": "proxy", "protocol": "vless"}, {"tag": "own", "protocol": "freedom"}])", "[]");
    json::object whole = Json(rule).as_object();
    whole["outboundTag"] = "own";
    draft.Routing = json::object{{"rules", json::array{whole}}};
    GuardPrivateNetworks(draft);
    return targets(draft);
  };
  for (const char* rule :
       {R"({"inboundTag": ["vless", "http"]})", R"({"user": ["ann"]})", R"({"domain": ["geosite:cn"]})"})
    EXPECT_THAT(targetsWith(rule), ElementsAre("tolvi-public:own", "own")) << rule;
  for (const char* rule :
       {R"({"inboundTag": ["http"], "ip": ["10.0.0.5"]})", R"({"domain": ["nas.test"]})",
        R"({"domain": ["domain:nas.test"]})", R"({"inboundTag": ["vless", "panel-egress"]})"})
    EXPECT_THAT(targetsWith(rule), ElementsAre("own")) << rule;
}

TEST(PrivateNetworksTest, ABalancerLeadsClientsOnlyToPublicAddresses) {
  constexpr const char* outbounds = R"([{"tag": "direct", "protocol": "freedom"},
                                        {"tag": "proxy", "protocol": "vless"},
                                        {"tag": "far", "protocol": "vless"},
                                        {"tag": "far-direct", "protocol": "freedom"}])";
  struct Case {
    const char* Balancer;
    const char* Copy;
  };
  const Case cases[] = {
      {R"({"tag": "b", "selector": ["proxy", "dir"]})",
       R"({"tag": "tolvi-public:b", "selector": ["tolvi-public:direct", "proxy"]})"},
      // The operator may lead it to "direct" by hand.
      {R"({"tag": "b", "selector": ["proxy"]})", R"({"tag": "tolvi-public:b", "selector": ["proxy"]})"},
      {R"({"tag": "b", "selector": ["proxy"], "fallbackTag": "direct"})",
       R"({"tag": "tolvi-public:b", "selector": ["proxy"], "fallbackTag": "tolvi-public:direct"})"},
      // As long as nothing was observed, the default route takes over.
      {R"({"tag": "b", "selector": ["proxy"], "strategy": {"type": "leastPing"}})",
       R"({"tag": "tolvi-public:b", "selector": ["proxy"], "strategy": {"type": "leastPing"},
           "fallbackTag": "tolvi-public:direct"})"},
      // "far" would also select "far-direct".
      {R"({"tag": "b", "selector": ["far"]})",
       R"({"tag": "tolvi-public:b", "selector": ["tolvi-public:far", "tolvi-public:far-direct"]})"},
  };
  for (const auto& [balancer, copy] : cases) {
    core::Draft draft = draftWith(outbounds, R"([{"port": "443", "balancerTag": "b"}])");
    draft.Routing.as_object()["balancers"] = json::array{Json(balancer)};
    GuardPrivateNetworks(draft);
    const auto balancers = Elements(draft.Routing, "balancers");
    auto rules = Elements(draft.Routing, "rules");
    ASSERT_EQ(balancers.size(), 2u) << balancer;
    EXPECT_EQ(Written(balancers[0]), Written(balancer));
    EXPECT_EQ(Written(balancers[1]), Written(copy)) << balancer;
    if (draft.FindOutbound("tolvi-public:far")) {
      EXPECT_EQ(Written(rules[0]),
                Written(R"({"type": "field", "inboundTag": ["tolvi-public:far"], "outboundTag": "far"})"));
      rules = rules.subspan(1);
    }
    EXPECT_EQ(
        Written(rules[0]),
        Written(R"({"port": "443", "balancerTag": "tolvi-public:b", "inboundTag": ["mixed", "http"]})"));
    EXPECT_EQ(FindText(rules[1], "balancerTag"), "b") << balancer;
  }
}

// They have another protocol in the core than their own, for which it blocks private addresses.
TEST(PrivateNetworksTest, ClientsOfThePanelsServersReachAPlaceByTheRuleAlone) {
  core::Draft draft = draftWith(
      R"([{"tag": "direct", "protocol": "freedom"}, {"tag": "nas", "protocol": "freedom"},
          {"tag": "own", "protocol": "freedom", "settings": {"finalRules": [{"action": "block"}]}}])",
      R"([{"ip": ["10.0.0.5"], "outboundTag": "nas"}, {"domain": ["full:nas.home"], "outboundTag": "nas"},
          {"inboundTag": ["vless"], "ip": ["10.0.0.6"], "outboundTag": "nas"},
          {"ip": ["10.0.0.7"], "outboundTag": "own"}, {"ip": ["geoip:us", "8.8.8.8"], "outboundTag": "nas"},
          {"domain": ["geosite:us"], "outboundTag": "nas"}, {"port": "80", "outboundTag": "nas"}])");
  draft.Inbounds.push_back({.Protocol = "vless", .Tag = "tuic", .IsRelay = true, .InboundID = 4});
  OpenNamedPlaces(draft);
  EXPECT_THAT(targets(draft), ElementsAre("tolvi-private:nas", "nas", "tolvi-private:nas", "nas", "nas",
                                          "own", "nas", "nas", "nas"));
  EXPECT_EQ(Written(Elements(draft.Routing, "rules")[0]),
            Written(R"({"inboundTag": ["tuic"], "ip": ["10.0.0.5"], "outboundTag": "tolvi-private:nas"})"));
  EXPECT_EQ(Written(*draft.FindOutbound("tolvi-private:nas")),
            Written(R"({"tag": "tolvi-private:nas", "protocol": "freedom",
                        "settings": {"finalRules": [{"action": "allow"}]}})"));
}

// A loopback leads back to the rules, where its connections have another inbound tag.
TEST(PrivateNetworksTest, ClientsReachOnlyPublicAddressesThroughALoopback) {
  core::Draft draft = draftWith(
      R"([{"tag": "again", "protocol": "loopback", "settings": {"inboundTag": "second"}},
          {"tag": "direct", "protocol": "freedom"}])",
      R"([{"inboundTag": ["second"], "ip": ["10.0.0.5"], "outboundTag": "direct"},
          {"inboundTag": ["second"], "outboundTag": "direct"}])");
  GuardPrivateNetworks(draft);
  EXPECT_EQ(FindText(At(*draft.FindOutbound("tolvi-public:again"), "settings"), "inboundTag"),
            "tolvi-public:second");
  EXPECT_EQ(Written(At(draft.Routing, "rules")), Written(R"([
      {"inboundTag": ["second", "tolvi-public:second"], "ip": ["10.0.0.5"], "outboundTag": "direct"},
      {"inboundTag": ["tolvi-public:second"], "outboundTag": "tolvi-public:direct"},
      {"inboundTag": ["second", "tolvi-public:second"], "outboundTag": "direct"},
      {"type": "field", "inboundTag": ["mixed", "http", "tolvi-public:second"],
       "outboundTag": "tolvi-public:again"}])"));
}

// Some balancers choose by what was observed. The core takes another observatory only with a restart.
TEST(PrivateNetworksTest, CopiesAreObservedWhetherOrNotThereAreAny) {
  for (const bool hasClients : {true, false}) {
    core::Draft draft = draftWith(R"([{"tag": "direct", "protocol": "freedom"}])", "[]");
    if (!hasClients) draft.Inbounds.clear();
    draft.Rest.BurstObservatory = {R"({"subjectSelector": ["dir", "proxy"]})"};
    GuardPrivateNetworks(draft);
    EXPECT_EQ(Written(draft.Rest.BurstObservatory.Text),
              Written(R"({"subjectSelector": ["dir", "proxy", "tolvi-public:dir", "tolvi-public:proxy"]})"));
    EXPECT_EQ(draft.Rest.Observatory.Text, "");
  }
}

TEST(PrivateNetworksTest, AnotherDefaultRouteIsLeftAlone) {
  for (const char* outbounds :
       {R"([{"tag": "a", "protocol": "vless"}, {"tag": "b", "protocol": "freedom"}])",
        R"([{"tag": "a", "protocol": "freedom", "settings": {"finalRules": [{"action": "allow"}]}}])",
        R"([{"tag": "a", "protocol": "freedom", "settings": {"redirect": "10.0.0.1:80"}}])", "[]"}) {
    core::Draft draft = draftWith(outbounds, "[]");
    GuardPrivateNetworks(draft);
    EXPECT_THAT(targets(draft), IsEmpty()) << outbounds;
    EXPECT_EQ(Written(draft.Outbounds), Written(outbounds));
  }
}

TEST(PrivateNetworksTest, TheCoreAsksItsDnsServersWhereClientsMayNotGo) {
  constexpr const char* outbounds =
      R"([{"tag": "direct", "protocol": "freedom"}, {"tag": "blocked", "protocol":
      "blackhole"}, {"tag": "home", "protocol": "wireguard"}])";
  constexpr const char* dns =
      R"({"servers": ["1.1.1.1", "127.0.0.1", {"address": "10.0.0.53", "tag": "home-dns"}]})";
  const auto targetsWith = [&](const char* rules) {
    core::Draft draft = draftWith(outbounds, rules, dns);
    ReachDnsServers(draft);
    EXPECT_EQ(FindText(draft.DNS, "tag"), "tolvi-dns");
    EXPECT_EQ(FindText(draft.Outbounds.get_array().back(), "tag"), "tolvi-dns");
    return targets(draft);
  };
  EXPECT_THAT(targetsWith("[]"), ElementsAre("tolvi-dns", "tolvi-dns"));
  EXPECT_THAT(targetsWith(R"([{"domain": ["a.test"], "outboundTag": "blocked"},
                              {"ip": ["geoip:private"], "outboundTag": "blocked"}])"),
              ElementsAre("blocked", "tolvi-dns", "tolvi-dns", "blocked"));
  // The operator reaches that server through his home.
  EXPECT_THAT(targetsWith(R"([{"ip": ["10.0.0.0/8"], "outboundTag": "home"}])"),
              ElementsAre("home", "tolvi-dns"));
}

TEST(PrivateNetworksTest, OrdinaryDnsServersNeedNothing) {
  for (const char* dns :
       {"null", "[]", R"({"servers": ["1.1.1.1", "https://dns.test/dns-query", "localhost"]})"}) {
    core::Draft draft = draftWith(R"([{"tag": "direct", "protocol": "freedom"}])", "[]", dns);
    ReachDnsServers(draft);
    EXPECT_EQ(Written(draft.DNS), Written(dns));
    EXPECT_EQ(draft.Outbounds.get_array().size(), 1u);
  }
}

}  // namespace
