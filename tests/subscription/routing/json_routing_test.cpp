/*
 * Follows a JSON routing profile from its text to its two uses: the dns and routing sections of a
 * configuration, and a deeplink sent in a header. The first tests call the parser directly, with
 * plain JSON or a deeplink. The later ones go through JsonRouting and a resolver, where the
 * profile may also come from a URL, and where bad or unavailable sources give an empty result and
 * a warning instead of an error.
 */
#include "subscription/routing/json_routing.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "subscription/routing/source_fixture.h"
#include "support/json.h"
#include "support/warnings.h"

namespace {

using subscription::ParseJsonRoutingSpec;
using test::NewWarnings;
using testing::ElementsAre;
using testing::EndsWith;

// The old entries show that dns and routing are replaced whole, not merged, while "log" shows that
// other sections stay.
std::string applied(const std::string& profile) {
  json::object configuration{{"log", 1}, {"dns", {{"old", 1}}}, {"routing", {{"old", 1}}}};
  subscription::ApplyJsonRouting(configuration, ParseJsonRoutingSpec(profile).value());
  return test::Written(configuration);
}

TEST(JsonRoutingSpec, ReplacesDnsAndRoutingInTheGivenOrder) {
  // The unknown word in RouteOrder is skipped, "proxy" appears twice and so gives its rule twice,
  // and "block" is absent, so BlockSites has no effect. Site rules precede IP rules within a step.
  // The remote DNS domain wins over the IP, and the IPv6 address gets brackets inside its URL. A
  // "Name" of the wrong type is ignored.
  EXPECT_EQ(applied(R"({"DomainStrategy": "AsIs", "RouteOrder": "proxy-unknown-direct-proxy", "Name": 1,
      "RemoteDNSDomain": "quic://dns.example", "RemoteDNSIP": "192.0.2.1", "DomesticDNSIP": "2001:db8::53",
      "DnsHosts": {"a.org": "192.0.2.2"}, "DirectSites": ["geosite:ru"], "DirectIp": ["geoip:ru"],
      "ProxyIp": ["192.0.2.0/24"], "BlockSites": ["unused.org"]})"),
            test::Written(R"({"log": 1,
      "dns": {"tag": "dns_out", "queryStrategy": "UseIP", "hosts": {"a.org": "192.0.2.2"}, "servers": [
        {"address": "https://[2001:db8::53]/dns-query", "domains": ["geosite:ru"]},
        {"address": "quic://dns.example", "skipFallback": false}]},
      "routing": {"domainStrategy": "AsIs", "rules": [
        {"type": "field", "ip": ["192.0.2.0/24"], "outboundTag": "proxy"},
        {"type": "field", "domain": ["geosite:ru"], "outboundTag": "direct"},
        {"type": "field", "ip": ["geoip:ru"], "outboundTag": "direct"},
        {"type": "field", "ip": ["192.0.2.0/24"], "outboundTag": "proxy"},
        {"type": "field", "network": "tcp,udp", "outboundTag": "proxy"}]}})"));

  // "Proxy" with a capital isn't a known step, so the usual order applies, with block first. A
  // null list counts as absent, and without direct sites there is no domestic DNS server.
  const std::string profile =
      R"({"RouteOrder": "Proxy", "ProxySites": ["p"], "BlockIp": ["b"], "DirectIp": null})";
  EXPECT_EQ(applied("incy://routing/onadd/" + Base64Encode(profile, Base64::UrlUnpadded)),
            test::Written(R"({"log": 1,
      "dns": {"tag": "dns_out", "queryStrategy": "UseIP", "servers": [
        {"address": "https://1.1.1.1/dns-query", "skipFallback": false}]},
      "routing": {"domainStrategy": "IPIfNonMatch", "rules": [
        {"type": "field", "ip": ["b"], "outboundTag": "block"},
        {"type": "field", "domain": ["p"], "outboundTag": "proxy"},
        {"type": "field", "network": "tcp,udp", "outboundTag": "proxy"}]}})"));
}

TEST(JsonRoutingSpec, NamesWhatIsWrong) {
  // A payload of "null" is valid JSON, so it gets the message about objects and not the one about
  // syntax.
  const std::pair<std::string, const char*> cases[] = {
      {"happ://routing/off", "routing payload must be a JSON object or a happ/incy deeplink"},
      {"happ://routing/add/!", "invalid routing deeplink payload: "},
      {"{", "invalid routing payload JSON: "},
      {"happ://routing/add/" + Base64Encode("[]"), "invalid routing payload JSON: "},
      {"happ://routing/add/" + Base64Encode("null"), "routing payload must be a JSON object"},
      {R"({"RouteOrder": ["block"]})", R"(routing field "RouteOrder" must be a string)"},
      {R"({"BlockIp": ["a", 1]})", R"(routing field "BlockIp" must be an array of strings)"},
      {R"({"DnsHosts": {"a": 1}})", R"(routing field "DnsHosts" must be a string-to-string map)"},
  };
  for (const auto& [text, error] : cases) {
    const auto spec = ParseJsonRoutingSpec(text);
    EXPECT_THAT(spec ? "no error" : spec.error().Text, testing::StartsWith(error)) << text;
  }
}

class JsonRoutingTest : public test::RoutingSourceTest {};

TEST_P(JsonRoutingTest, WarnsOnceForEachProblemAndFollowsTheSource) {
  subscription::JsonRouting routing(*Resolver);
  // Five settings give two warnings: the repeated "junk" is reported once, but a valid setting in
  // between makes the same problem new again. An empty setting is no problem at all.
  for (const char* setting : {"", "junk", "junk", R"({"DnsHosts": {}})", "junk"})
    EXPECT_TRUE(routing.ResolveJsonRoutingSpec(setting)->Empty());
  const auto junk =
      EndsWith("subJsonRoutingRules: routing payload must be a JSON object or a happ/incy deeplink");
  EXPECT_THAT(NewWarnings(), ElementsAre(junk, junk));

  const std::string profile = R"({"BlockSites":["ads.org"]})";
  const std::string url = Url("/profile");
  Serve("/profile", test::HttpAnswer(profile));
  {
    // Holding the gate keeps the answer back, so both calls find nothing and share a single
    // warning. The block must end before the refresh below, which needs that answer.
    const std::lock_guard slow(Gate);
    EXPECT_EQ(routing.JsonRoutingHeaderSource(url), "");
    EXPECT_TRUE(routing.ResolveJsonRoutingSpec(url)->Empty());
  }
  EXPECT_THAT(
      NewWarnings(),
      ElementsAre(EndsWith("subJsonRoutingRules: remote source unavailable, emitting default routing")));
  ASSERT_TRUE(Resolver->RefreshSource({}, subscription::RemoteRoutingKind::JsonHapp, url));
  EXPECT_THAT(routing.ResolveJsonRoutingSpec(url)->BlockSites, ElementsAre("ads.org"));
  // The header carries the profile's text as served, encoded again as a deeplink.
  EXPECT_EQ(routing.JsonRoutingHeaderSource(url), "happ://routing/onadd/" + Base64Encode(profile));
}

TEST_P(JsonRoutingTest, TheHeaderIsOneValidDeeplinkOrNothing) {
  subscription::JsonRouting routing(*Resolver);
  // These 6,212 bytes grow to 8,284 in Base64, too long for the header whether the setting is JSON
  // or already a deeplink.
  const std::string large = fmt::format(R"({{"Name": "{}"}})", std::string(6200, 'n'));
  // JSON is compacted before encoding, so " { } " is sent as "{}". A valid deeplink passes
  // unchanged except for outer spaces, even without padding. Line breaks inside one would split
  // the header, so they give nothing. "off" is allowed here although the parser refuses it as a
  // profile, while "add" is not.
  const std::pair<std::string, const char*> cases[] = {
      {"", ""},
      {" { } ", "happ://routing/onadd/e30="},
      {"happ://routing/off", "happ://routing/off"},
      {" incy://routing/onadd/e30 ", "incy://routing/onadd/e30"},
      {"incy://routing/onadd/e3\r\n0", ""},
      {"incy://routing/onadd/W10=", ""},
      {"incy://routing/add/e30", ""},
      {large, ""},
      {"incy://routing/onadd/" + Base64Encode(large), ""},
  };
  for (const auto& [setting, header] : cases)
    EXPECT_EQ(routing.JsonRoutingHeaderSource(setting), header) << setting;
}

// Bodies declared with TEST_P don't run until their suite is instantiated, so this line must stay.
TEST_ON_BOTH_ENGINES(JsonRoutingTest);

}  // namespace
