#include <gmock/gmock.h>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/outbounds.h"
#include "core/assembly/steps.h"
#include "core/config/own_outbounds.h"
#include "net/address_guard.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;
using testing::ElementsAre;

core::Draft draftWith(const char* outbounds, const json::value& rules, const char* dns = "null") {
  core::Draft draft;
  draft.Outbounds = Json(outbounds);
  draft.Routing = json::object{{"rules", rules}};
  draft.DNS = Json(dns);
  draft.Inbounds = {{.Protocol = "tunnel", .Tag = "api"},
                    {.Protocol = "vless", .Tag = "vless", .InboundID = 1},
                    {.Protocol = "mixed", .Tag = "mixed", .InboundID = 2},
                    {.Protocol = "http", .Tag = "http", .InboundID = 3},
                    {.Protocol = "vless", .Tag = "tuic", .IsRelay = true, .InboundID = 4},
                    {.Protocol = "tunnel", .Tag = "tunnel", .InboundID = 5},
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

// Returns the final rules that await what comes through the inbound and meets the other conditions of the
// rules, such as "allow 10.0.0.5 443, block private".
std::string finalRulesFor(const core::Draft& draft, const char* inbound) {
  const auto takes = [&](const json::value& rule) {
    const json::value& tags = At(rule, "inboundTag");
    return tags.is_null() || std::ranges::count(TextsOf(tags), inbound) > 0;
  };
  const auto rules = Elements(draft.Routing, "rules");
  const auto taker = std::ranges::find_if(rules, takes);
  const json::value& outbound = taker == rules.end() ? draft.Outbounds.as_array().front()
                                                     : *draft.FindOutbound(FindText(*taker, "outboundTag"));
  std::vector<std::string> texts;
  for (const json::value& rule : Elements(At(outbound, "settings"), "finalRules")) {
    std::string text(FindText(rule, "action"));
    const json::value& ranges = At(rule, "ip");
    if (ranges == json::value_from(net::PrivateNetworks)) text += " private";
    else if (!ranges.is_null()) text += " " + Join(TextsOf(ranges), " ");
    for (const char* condition : {"port", "network"})
      if (const json::value* value = FindMember(rule, condition))
        text += " " + (value->is_string() ? std::string(value->get_string()) : CompactJson(*value));
    texts.push_back(text);
  }
  return Join(texts, ", ");
}

TEST(PrivateNetworksTest, ARuleOpensThePrivateAddressesThatItNamesAndNothingElse) {
  struct Case {
    const char* Rule;
    std::string Opened;
  };
  const std::string neverByList =
      "block 0.0.0.0/8 127.0.0.0/8 169.254.0.0/16 ::/127 fe80::/10 100.100.100.200 fd00:ec2::254 "
      "fd00:c1::a9fe:a9fe fd00:42::42 fd20:ce::254, ";
  const Case cases[] = {
      {R"({"ip": ["192.168.1.20"]})", "allow 192.168.1.20, "},
      {R"({"ip": "10.1.0.0/16", "domain": ["nas.test"]})", "allow 10.1.0.0/16, "},
      {R"({"ip": ["8.8.8.8", "fd00::5", "geoip:us"], "port": 443})", "allow fd00::5 443, "},
      {R"({"ip": ["127.0.0.1"], "port": "80,8000-8080", "network": "tcp"})",
       "allow 127.0.0.1 80,8000-8080 tcp, "},
      {R"({"ip": ["GeoIP:private"], "user": ["ann"]})", neverByList + "allow GeoIP:private, "},
      {R"({"ip": ["geoip:private", "ext:home.dat:nas", "127.0.0.1", "8.8.8.8"], "port": "80"})",
       "allow 127.0.0.1 80, " + neverByList + "allow geoip:private ext:home.dat:nas 80, "},
      {R"({"ip": ["::ffff:10.0.0.5"]})", "allow ::ffff:10.0.0.5, "},
      {R"({"ip": ["0.0.0.0/0", "10.0.0.0/7", "::/0"]})", ""},
      {R"({"ip": ["geoip:cn", "!geoip:private", "!192.168.1.20", "ext:home.dat:!nas", "!ext:home.dat:nas"]})",
       ""},
      {R"({"domain": ["domain:nas.test", "full:nas.home"]})", ""},
      {R"({"port": "80"})", ""},
      {R"({"network": "tcp,udp"})", ""},
  };
  for (const auto& [text, opened] : cases) {
    json::object rule = Json(text).as_object();
    rule["outboundTag"] = "own";
    core::Draft draft = draftWith(R"([{"tag": "proxy", "protocol": "vless"},
                                      {"tag": "own", "protocol": "freedom"}])",
                                  json::array{rule});
    GuardPrivateNetworks(draft);
    for (const char* client : {"mixed", "http", "tuic"})
      EXPECT_EQ(finalRulesFor(draft, client), opened + "block private") << text << " for " << client;
    EXPECT_EQ(finalRulesFor(draft, "vless"), "block private") << text;
    for (const char* own : {"tunnel", "panel-egress"}) EXPECT_EQ(finalRulesFor(draft, own), "") << text;
  }
}

TEST(PrivateNetworksTest, WhereTheCoreKeepsAllClientsOutItselfOnlyNamedPlacesAreOpened) {
  constexpr const char* outbounds = R"([{"tag": "own", "protocol": "freedom"}])";
  core::Draft draft = draftWith(outbounds, Json(R"([{"ip": ["10.0.0.5"], "outboundTag": "own"}])"));
  std::erase_if(draft.Inbounds,
                [](auto& inbound) { return inbound.Tag == "mixed" || inbound.Tag == "http"; });
  GuardPrivateNetworks(draft);
  EXPECT_EQ(finalRulesFor(draft, "tuic"), "allow 10.0.0.5");
  EXPECT_EQ(Written(draft.Outbounds.at(0)), Written(Json(outbounds).at(0)));
  EXPECT_EQ(targets(draft).size(), 2u);
}

// Two clients may be led to different places by the same outbound.
TEST(PrivateNetworksTest, EachPlaceHasACopyOfItsOwn) {
  core::Draft draft = draftWith(R"([{"tag": "own", "protocol": "freedom"}])",
                                Json(R"([{"user": ["ann"], "ip": ["10.0.0.5"], "outboundTag": "own"},
                                         {"user": ["bob"], "ip": ["10.0.0.6"], "outboundTag": "own"},
                                         {"user": ["eve"], "ip": ["10.0.0.5"], "outboundTag": "own"}])"));
  std::erase_if(draft.Inbounds, [](auto& inbound) { return !inbound.InboundID || inbound.Tag == "tunnel"; });
  GuardPrivateNetworks(draft);
  const std::vector<std::string> tags = targets(draft);
  ASSERT_EQ(tags.size(), 6u);
  EXPECT_EQ(tags[0], tags[4]);
  EXPECT_NE(tags[0], tags[2]);
  for (const std::string& tag : tags) EXPECT_EQ(core::OperatorsTag(tag), "own");
  EXPECT_EQ(draft.Outbounds.as_array().size(), 4u) << "one copy for each place, and an exact one";
}

TEST(PrivateNetworksTest, OutboundsAreClosedUnlessTheirOwnRulesDecideAll) {
  const std::pair<const char*, std::string> cases[] = {
      {"{}", "block private"},
      {R"({"finalRules": [{"action": "block", "ip": ["203.0.113.7"], "port": "22"}]})",
       "block 203.0.113.7 22, block private"},
      {R"({"finalRules": [{"action": "block", "ip": ["10.0.0.5"]}, {"action": "allow"}]})",
       "block 10.0.0.5, allow"},
      {R"({"redirect": "10.0.0.1:80"})", ""},
      {R"({"redirect": ":8080"})", "block private"},
      {R"({"redirect": "0.0.0.0:8080"})", "block private"},
  };
  for (const auto& [settings, expected] : cases) {
    core::Draft draft = draftWith(R"([{"tag": "own", "protocol": "Freedom"}])", json::array());
    draft.Outbounds.as_array()[0].as_object()["settings"] = Json(settings);
    GuardPrivateNetworks(draft);
    EXPECT_EQ(finalRulesFor(draft, "mixed"), expected) << settings;
  }
}

// What no rule takes leaves by the first outbound, also with the strategy that asks the rules a second time.
TEST(PrivateNetworksTest, TheOperatorsOwnConnectionsGoWhereTheyWent) {
  for (const char* strategy : {"AsIs", "IPIfNonMatch"}) {
    core::Draft draft =
        draftWith(R"([{"tag": "own", "protocol": "freedom"}])", json::array(),
                  R"({"tag": "questions", "servers": [{"address": "dns.home", "tag": "home"}]})");
    draft.Routing.as_object()["domainStrategy"] = strategy;
    GuardPrivateNetworks(draft);
    EXPECT_EQ(finalRulesFor(draft, "mixed"), "block private");
    for (const char* own : {"tunnel", "panel-egress", "questions", "home"})
      EXPECT_EQ(finalRulesFor(draft, own), "") << own;
    const json::value& last = Elements(draft.Routing, "rules").back();
    EXPECT_EQ(At(last, "ip").is_null(), strategy == std::string_view("AsIs"));
  }
}

TEST(PrivateNetworksTest, TheOperatorsOwnConnectionsToPrivateAddressesPassABalancerUnlessItHasAProxy) {
  const auto ownRuleFor = [](const char* selector, const char* conditions, bool hasMixed = true) {
    json::object rule = Json(conditions).as_object();
    rule["balancerTag"] = "any";
    core::Draft draft = draftWith(R"([{"tag": "first", "protocol": "freedom"},
                                      {"tag": "second", "protocol": "freedom"},
                                      {"tag": "proxy", "protocol": "vless"}])",
                                  json::array{rule});
    draft.Routing.as_object()["balancers"] = json::array{{{"tag", "any"}, {"selector", Json(selector)}}};
    if (!hasMixed) draft.Inbounds = {{.Protocol = "tunnel", .Tag = "tunnel", .InboundID = 5}};
    HideFromBalancers(draft);
    GuardPrivateNetworks(draft);
    const auto rules = Elements(draft.Routing, "rules");
    EXPECT_EQ(std::ranges::count(rules, json::value(rule)), 1) << "whatever else they reach, and all clients";
    return rules.front() == rule ? "" : Written(rules.front());
  };
  const auto past = [](const json::value& addresses, const char* to = "~:second") {
    return Written(
        json::object{{"inboundTag", {"tunnel", "panel-egress"}}, {"ip", addresses}, {"outboundTag", to}});
  };
  const json::value all = json::value_from(net::PrivateNetworks);
  for (const char* conditions :
       {"{}", R"({"ip": []})", R"({"ip": ["geoip:!cn"]})", R"({"ip": ["!geoip:cn"]})"})
    EXPECT_EQ(ownRuleFor(R"(["sec"])", conditions), past(all)) << conditions;
  EXPECT_EQ(ownRuleFor(R"(["sec", "fir"])", R"({"ip": ["8.8.8.8", "192.168.1.20", "ext:home.dat:nas"]})"),
            past({"192.168.1.20", "ext:home.dat:nas"}, "~:first"));
  EXPECT_EQ(ownRuleFor(R"(["sec"])", R"({"ip": ["0.0.0.0/1"]})"),
            past({"0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8"}));
  for (const char* conditions :
       {R"({"ip": ["8.8.8.8", "!geoip:private"]})", R"({"inboundTag": ["mixed", "vless"]})"})
    EXPECT_EQ(ownRuleFor(R"(["sec"])", conditions), "") << conditions;
  for (const char* selector : {R"(["second", "proxy"])", R"([""])", R"(["nobody"])"})
    EXPECT_EQ(ownRuleFor(selector, "{}"), "") << selector;
  EXPECT_EQ(ownRuleFor(R"(["sec"])", "{}", false), "") << "nobody is kept out";
}

TEST(PrivateNetworksTest, TheCoreAsksItsDnsServersWhereClientsMayNotGo) {
  constexpr const char* outbounds =
      R"([{"tag": "direct", "protocol": "freedom"}, {"tag": "blocked", "protocol":
      "blackhole"}, {"tag": "home", "protocol": "wireguard"}])";
  constexpr const char* dns =
      R"({"servers": ["1.1.1.1", "127.0.0.1", {"address": "10.0.0.53", "tag": "home-dns"}]})";
  const auto targetsWith = [&](const char* rules) {
    core::Draft draft = draftWith(outbounds, Json(rules), dns);
    draft.Routing.as_object()["balancers"] = Json(R"([{"tag": "any", "selector": ["home", "dir"]},
                                                      {"tag": "homes", "selector": ["home"]}])");
    ReachDnsServers(draft);
    EXPECT_EQ(FindText(draft.DNS, "tag"), "tolvi-dns");
    EXPECT_EQ(FindText(draft.Outbounds.get_array().back(), "tag"), "~:tolvi-dns");
    return targets(draft);
  };
  EXPECT_THAT(targetsWith("[]"), ElementsAre("~:tolvi-dns", "~:tolvi-dns"));
  EXPECT_THAT(targetsWith(R"([{"domain": ["a.test"], "outboundTag": "blocked"},
                              {"ip": ["geoip:private"], "outboundTag": "blocked"}])"),
              ElementsAre("blocked", "~:tolvi-dns", "~:tolvi-dns", "blocked"));
  // The operator reaches that server through his home.
  EXPECT_THAT(targetsWith(R"([{"ip": ["10.0.0.0/8"], "outboundTag": "home"}])"),
              ElementsAre("home", "~:tolvi-dns"));
  // So does this balancer, and the next one may choose "direct".
  EXPECT_THAT(targetsWith(R"([{"ip": ["10.0.0.0/8"], "balancerTag": "homes"}])"),
              ElementsAre("", "~:tolvi-dns"));
  EXPECT_THAT(targetsWith(R"([{"ip": ["10.0.0.0/8"], "balancerTag": "any"}])"),
              ElementsAre("~:tolvi-dns", "", "~:tolvi-dns"));
}

TEST(PrivateNetworksTest, OrdinaryDnsServersNeedNothing) {
  for (const char* dns :
       {"null", "[]", R"({"servers": ["1.1.1.1", "https://dns.test/dns-query", "localhost"]})"}) {
    core::Draft draft = draftWith(R"([{"tag": "direct", "protocol": "freedom"}])", json::array(), dns);
    ReachDnsServers(draft);
    EXPECT_EQ(Written(draft.DNS), Written(dns));
    EXPECT_EQ(draft.Outbounds.get_array().size(), 1u);
  }
}

}  // namespace
