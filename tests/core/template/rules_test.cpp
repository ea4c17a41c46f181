/*
 * Checks the upkeep that keeps a template's rules in working order: the api rule in front, direct
 * rules for private DNS servers ahead of the rule that blocks private addresses, and query type
 * zero written as text. Each case goes through check, which compares the result and then runs the
 * same upkeep again. Order matters throughout, because xray takes the first routing rule that
 * matches.
 */
#include <gtest/gtest.h>

#include "core/template/edits.h"
#include "model/panel/xray_template.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;

// Upkeep of a template; null: it stays as it is.
void check(bool (*upkeep)(json::value&), const std::string& before, const char* after) {
  json::value config = Json(before);
  // The return value tells whether anything changed, so it must agree with the comparison below.
  EXPECT_EQ(upkeep(config), after != nullptr) << before;
  EXPECT_EQ(Written(config), Written(after ? after : before)) << before;
  // Upkeep has to settle in one pass; otherwise every later run would report a change again.
  EXPECT_FALSE(upkeep(config)) << "the second time";
}

TEST(TemplateRulesTest, TheApiRuleStandsFirst) {
  const char* built =
      R"({"routing": {"rules": [{"type": "field", "inboundTag": ["api"], "outboundTag": "api"}]}})";
  check(core::EnsureStatsRouting, "{}", built);
  check(core::EnsureStatsRouting, R"({"routing": null})", built);
  // The first api rule found moves to the front and loses its "enabled": false, while the later
  // duplicate stays where it is. Other rules and the member "x" are kept.
  check(
      core::EnsureStatsRouting,
      R"({"routing": {"x": 1, "rules": [{"a": 1}, {"inboundTag": "api", "outboundTag": "api", "enabled": false},
                                          {"inboundTag": ["api"], "outboundTag": "api"}]}})",
      R"({"routing": {"x": 1, "rules": [{"inboundTag": "api", "outboundTag": "api"}, {"a": 1},
                                          {"inboundTag": ["api"], "outboundTag": "api"}]}})");
  // A rule that is already first is left exactly as it stands, its "enabled" member included.
  check(core::EnsureStatsRouting,
        R"({"routing": {"rules": [{"inboundTag": "api", "outboundTag": "api", "enabled": false}]}})",
        nullptr);
  // Rules or routing of an unexpected shape are left alone instead of being replaced.
  check(core::EnsureStatsRouting, R"({"routing": {"rules": [5]}})", nullptr);
  check(core::EnsureStatsRouting, R"({"routing": []})", nullptr);
  check(core::EnsureStatsRouting, DefaultXrayTemplate, nullptr);
}

std::string withDns(const char* servers, const std::string& rules) {
  return R"({"dns": {"servers": )" + std::string(servers) + R"(}, "routing": {"rules": [)" + rules + "]}}";
}

// The rule that would cut off a DNS server on a private address. The mixed case shows that GeoIP
// is recognised whatever its letters.
constexpr const char* block = R"({"ip": ["GeoIP:private"], "outboundTag": "blocked"})";

// Builds the rule the upkeep is expected to write. The ips are pasted in as a finished JSON array,
// and the doubled braces are fmt's way of writing single ones.
std::string allow(const char* ips, const char* port) {
  return fmt::format(
      R"({{"type": "field", "ruleTag": "tolvi-dns-allow", "ip": {}, "port": "{}", "outboundTag": "direct"}})",
      ips, port);
}

TEST(TemplateRulesTest, PrivateDnsServersStayReachable) {
  const struct {
    const char* Servers;
    std::string Rules;
  } cases[] = {
      {R"(["10.0.0.53"])", allow(R"(["10.0.0.53"])", "53")},
      {R"([{"address": "192.168.1.1", "port": 5353}])", allow(R"(["192.168.1.1"])", "5353")},
      {R"([{"address": "https://192.168.1.1/dns-query", "port": 5353}])", allow(R"(["192.168.1.1"])", "443")},
      {R"([{"address": "192.168.1.1", "port": 5353.5}])", allow(R"(["192.168.1.1"])", "5353")},
      {R"([{"address": "192.168.1.1", "port": 1e30}])", allow(R"(["192.168.1.1"])", "53")},
      {R"(["https://192.168.1.1:8443/dns-query"])", allow(R"(["192.168.1.1"])", "8443")},
      {R"(["tcp://10.0.0.1:5353"])", allow(R"(["10.0.0.1"])", "5353")},
      {R"(["tcp://10.0.0.1"])", allow(R"(["10.0.0.1"])", "53")},
      {R"(["[fd00::53]:5353"])", allow(R"(["fd00::53"])", "5353")},
      {R"(["fd00:0::53"])", allow(R"(["fd00::53"])", "53")},
      {R"(["10.0.0.2", "10.0.0.1", "10.0.0.1", {"address": "127.0.0.1", "port": 5353}])",
       allow(R"(["10.0.0.1", "10.0.0.2"])", "53") + "," + allow(R"(["127.0.0.1"])", "5353")},
  };
  // The neighbours "a" and "b" show that the new rules go directly before the blocking rule, not
  // to the front or the end of the list.
  for (const auto& [servers, rules] : cases)
    check(core::EnsureDnsServerRouting,
          withDns(servers, R"({"a": 1}, )" + std::string(block) + R"(, {"b": 1})"),
          withDns(servers, R"({"a": 1}, )" + rules + "," + block + R"(, {"b": 1})").c_str());
  // None of these yields a private address: a name, a public address, a number, an object without
  // an address, an unclosed bracket, an empty list, and servers that are no list.
  for (const char* servers : {R"(["localhost", "8.8.8.8", 5, {"port": 53}, "[10.0.0.1"])", "[]", "5"})
    check(core::EnsureDnsServerRouting, withDns(servers, block), nullptr);
}

TEST(TemplateRulesTest, ManagedRulesFollowTheirServers) {
  const std::string managed = allow(R"(["10.0.0.53"])", "53");
  // The managed rule goes once no server needs it.
  check(core::EnsureDnsServerRouting, withDns("[]", managed + "," + block), withDns("[]", block).c_str());
  // Without a blocking rule there is nothing to make an exception from, so the managed rule goes
  // here too.
  check(core::EnsureDnsServerRouting, withDns(R"(["10.0.0.53"])", managed),
        withDns(R"(["10.0.0.53"])", "").c_str());
  check(core::EnsureDnsServerRouting, R"({"dns": {"servers": ["10.0.0.53"]}})", nullptr);

  // Left without its closing brace so that each case can add one more member.
  const std::string byHand =
      R"({"type": "field", "outboundTag": "direct", "ip": ["10.0.0.53"], "port": "53")";
  // A handwritten rule that does the same as the managed one is replaced by it, so the list
  // doesn't hold both; "enabled": true makes no difference.
  check(core::EnsureDnsServerRouting, withDns(R"(["10.0.0.53"])", byHand + R"(, "enabled": true},)" + block),
        withDns(R"(["10.0.0.53"])", managed + "," + block).c_str());
  // The domain condition narrows the handwritten rule, so it can't stand in for the managed one
  // and both remain.
  check(core::EnsureDnsServerRouting, withDns(R"(["10.0.0.53"])", byHand + R"(, "domain": ["x"]},)" + block),
        withDns(R"(["10.0.0.53"])", byHand + R"(, "domain": ["x"]},)" + managed + "," + block).c_str());
}

TEST(TemplateRulesTest, QueryTypeZeroBecomesAText) {
  // Only the number 0 in an outbound whose protocol is dns, in any letter case, is rewritten; type
  // 1, the stray 5 and the other protocol stay.
  check(core::RewriteDNSOutboundQTypeZero,
        R"({"outbounds": [{"protocol": "DNS", "settings": {"rules": [{"qType": 0}, {"qType": 1}, 5]}},
                          {"protocol": "x", "settings": {"rules": [{"qType": 0}]}}]})",
        R"({"outbounds": [{"protocol": "DNS", "settings": {"rules": [{"qType": "0"}, {"qType": 1}, 5]}},
                          {"protocol": "x", "settings": {"rules": [{"qType": 0}]}}]})");
}

}  // namespace
