#include "subscription/clash/document.h"

#include <gmock/gmock.h>

#include "subscription/clash/mihomo_fixture.h"
#include "subscription/clash/profile_fixture.h"
#include "subscription/yaml/python_yaml.h"
#include "support/json.h"

namespace {

using subscription::Content;
using subscription::InfoEntry;
using subscription::SubClashService;
using testing::ElementsAre;
using Texts = std::vector<std::string>;

Texts namesOf(const json::value& profile, std::string_view section = "proxies") {
  Texts names;
  for (const json::value& named : Elements(profile, section)) names.emplace_back(FindText(named, "name"));
  return names;
}

Texts membersOf(const json::value& profile) {
  return json::value_to<Texts>(profile.at("proxy-groups").as_array().back().at("proxies"));
}

Texts rulesOf(const json::value& profile) { return json::value_to<Texts>(profile.at("rules")); }

Content linksNamed(const Texts& names) {
  Content content{.Userinfo = "upload=1"};
  for (const std::string& name : names) content.External.push_back({"trojan://0123@a.org:443", name});
  return content;
}

class ClashDocumentTest : public test::ClashProfileTest {};

TEST_P(ClashDocumentTest, HasProxiesOneGroupAndTheCatchAllRule) {
  Content content = linksNamed({""});
  content.External[0].Email = "ann";
  content.Entries = {EntryOf("{protocol: vless, remark: 'no', client: {id: '1e5'}}")};
  const auto document = SubClashService(*Resolver, {.ClashRules = "MATCH,DIRECT"}).GetClash(content);
  EXPECT_EQ(document.value().Userinfo, "upload=1");
  const std::string expected = test::Written(R"({
      "proxies": [
        {"name": "no", "type": "vless", "server": "example.org", "port": 443, "udp": true, "uuid": "1e5",
         "network": "tcp", "tls": false},
        {"name": "ann", "type": "trojan", "server": "a.org", "port": 443, "udp": true, "password": "0123",
         "network": "tcp", "tls": true}],
      "proxy-groups": [{"name": "PROXY", "type": "select", "proxies": ["no", "ann", "DIRECT"]}],
      "rules": ["MATCH,PROXY"]})");
  EXPECT_EQ(test::Written(Read(document)), expected);
  EXPECT_EQ(test::Written(test::ReadYamlWithPython(document->Body).value()), expected);
}

TEST_P(ClashDocumentTest, NamesAreUniqueAndNeverReserved) {
  const json::value profile = Profile(linksNamed(
      {"a", "a", "a-2", "A", "a", "PROXY", "DIRECT", "COMPATIBLE", " ", "\xFE", "\xFF", "b\n: c"}));
  EXPECT_THAT(namesOf(profile),
              ElementsAre("a", "a-2", "a-2-2", "A", "a-3", "PROXY-2", "DIRECT-2", "COMPATIBLE-2",
                          "trojan-a.org-443", "\uFFFD", "\uFFFD-2", "b\n: c"));
}

TEST_P(ClashDocumentTest, TheFirstProxyThatIsWrittenShowsTheUsage) {
  Content content{
      .Entries = {EntryOf("{protocol: vless, remark: A, client: {id: id}, stream: {network: kcp}}"),
                  EntryOf("{protocol: vless, remark: B, client: {id: id}}"),
                  EntryOf("{protocol: vmess, remark: C, client: {id: id}}")},
      .Names = subscription::Names({"{{INBOUND}}|{{TRAFFIC_USED}}", subscription::Audience::App})};
  EXPECT_THAT(namesOf(Profile(content)), ElementsAre(testing::StartsWith("B|"), "C"));
  EXPECT_THAT(namesOf(LegacyProfile(content)), ElementsAre(testing::StartsWith("C|")));
}

TEST_P(ClashDocumentTest, TheInfoEntryLeadsTheProxies) {
  Content content = linksNamed({"a"});
  content.Info = {InfoEntry::Info, "5 GB left"};
  EXPECT_THAT(namesOf(Profile(content)), ElementsAre("5 GB left", "a"));
  EXPECT_THAT(membersOf(Profile(content)), ElementsAre("a", "DIRECT"));

  content.Info = {InfoEntry::Expired, "Expired"};
  EXPECT_THAT(namesOf(Profile(content)), ElementsAre("Expired", "a"));
  EXPECT_THAT(membersOf(Profile(content)), ElementsAre("a", "DIRECT"));
}

TEST_P(ClashDocumentTest, WithoutProxiesTheAnswerTellsWhy) {
  const std::string noLegacy =
      "no Clash for Windows-compatible proxies found; use the Mihomo subscription for modern proxy types";
  const InfoEntry depleted{InfoEntry::Depleted, "Depleted"};
  const struct {
    Content Given;
    std::string Modern;
    std::string Legacy;
  } cases[] = {
      {{.Entries = {EntryOf("protocol: mtproto")}, .Info = depleted}, "nothing", "nothing"},
      {{.Info = {InfoEntry::Info, "5 GB left"}, .HasHiddenClient = true}, "header", noLegacy},
      {{.HasInactiveLink = true}, "header", noLegacy},
      {{.Info = depleted, .HasHiddenClient = true}, "body", noLegacy},
      {{.Entries = {EntryOf("{protocol: vless, client: {id: id}}")}}, "body", noLegacy},
  };
  const auto describe = [](const Result<subscription::ClashDocument>& document) -> std::string {
    if (!document) return document.error().Text;
    return !document->Body.empty() ? "body" : document->Userinfo.empty() ? "nothing" : "header";
  };
  const SubClashService service(*Resolver, {});
  for (auto [content, modern, legacy] : cases) {
    content.Userinfo = "upload=1";
    EXPECT_EQ(describe(service.GetClash(content)), modern);
    EXPECT_EQ(describe(service.GetClashLegacy(content)), legacy);
  }
}

TEST_P(ClashDocumentTest, RoutingRulesAreMergedOnceTheyAreThere) {
  const Content content = linksNamed({"Media"});
  EXPECT_THAT(rulesOf(Profile(content, {true, "GEOIP,RU,DIRECT"})),
              ElementsAre("GEOIP,RU,DIRECT", "MATCH,PROXY"));
  EXPECT_THAT(rulesOf(Profile(content, {true, "https://me:secret@a.org/"})), ElementsAre("MATCH,PROXY"));
  EXPECT_THAT(rulesOf(LegacyProfile(content)), ElementsAre("MATCH,PROXY"));

  Serve("/rules", test::HttpAnswer(R"(
dns: {enable: true}
proxy-groups: [{name: Media, type: select, proxies: [PROXY, DIRECT]}]
rules: ['GEOSITE,youtube,Media', 'GEOSITE,ads,REJECT-TINYGIF']
)"));
  {
    const std::lock_guard slow(Gate);
    EXPECT_THAT(rulesOf(Profile(content, {true, Url("/rules")})), ElementsAre("MATCH,PROXY"));
  }
  ASSERT_TRUE(Resolver->RefreshSource({}, subscription::RemoteRoutingKind::Clash, Url("/rules")));
  const json::value profile = Profile(content, {true, Url("/rules")});
  EXPECT_THAT(rulesOf(profile), ElementsAre("GEOSITE,youtube,Media", "GEOSITE,ads,REJECT", "MATCH,PROXY"));
  EXPECT_THAT(namesOf(profile, "proxy-groups"), ElementsAre("Media", "PROXY"));
  EXPECT_THAT(membersOf(profile), ElementsAre("Media-2", "DIRECT"));
  EXPECT_FALSE(FindMember(profile, "dns"));
  EXPECT_TRUE(Profile(content, {true, Url("/rules"), true}).as_object().contains("dns"));
}

TEST_P(ClashDocumentTest, StoredRulesThatAppsWouldRefuseAreLeftOut) {
  const SubClashService::Options options{true, "DOMAIN,a.org,Media\nMATCH,DIRECT"};
  EXPECT_THAT(rulesOf(Profile(linksNamed({"Media"}), options)),
              ElementsAre("DOMAIN,a.org,Media", "MATCH,DIRECT"));
  EXPECT_THAT(rulesOf(Profile(linksNamed({"Other"}), options)), ElementsAre("MATCH,PROXY"));
}

TEST_ON_SQLITE(ClashDocumentTest);

TEST(MihomoStandIn, RefusesWhatMihomoRefuses) {
  const auto proxy = [](std::string_view keys) {
    return fmt::format("proxies: [{{name: a, server: s, port: 1, {}}}]", keys);
  };
  EXPECT_TRUE(test::ReadAsMihomo(proxy("type: vless, uuid: 1")));
  for (const std::string& profile : Texts{
           proxy("type: vless"),
           proxy("type: vless, uuid: u, tls: 'true'"),
           proxy("type: vless, uuid: u, alpn: h2"),
           proxy("type: vless, uuid: u, network: httpupgrade"),
           proxy("type: vless, uuid: u, ws-opts: {paht: /}"),
           proxy("type: trojan, password: p, tls: false"),
           proxy("type: ss, password: p, cipher: chacha20-poly1305"),
           proxy("type: hysteria"),
           proxy("type: socks5") + "\nproxy-groups: [{name: a, proxies: [DIRECT]}]",
           "proxy-groups: [{name: a, proxies: [b]}]",
           "rules: ['MATCH,REJECT-TINYGIF']",
       })
    EXPECT_FALSE(test::ReadAsMihomo(profile)) << profile;
}

}  // namespace
