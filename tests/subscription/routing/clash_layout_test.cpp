/*
 * Checks how routing text from a setting or from a remote document becomes a full Clash
 * configuration. A layout is built first, without knowing the subscription's proxies, and Write
 * then joins it with them and reports names that still dangle. Inline text is read leniently,
 * whereas a remote document is refused with a precise message when its structure is wrong.
 * Expected documents are parsed and written again before the comparison, so their YAML style
 * doesn't matter.
 */
#include "subscription/routing/clash_layout.h"

#include <gmock/gmock.h>

#include "subscription/routing/payload.h"
#include "subscription/yaml/yaml.h"
#include "subscription/yaml/yaml_fixture.h"
#include "support/json.h"

namespace {

using subscription::ClashLayout;
using subscription::NormalizeClashRouting;
using subscription::ParseYaml;
using test::WriteYaml;

// This and ownGroup are what the helper below makes Write produce: the name "mine" has to agree in
// all three places.
constexpr const char* ownProxies = "proxies: [{name: mine}]\n";
constexpr const char* ownGroup = "{name: PROXY, type: select, proxies: [mine, DIRECT]}";

// Gives the document or the error text, so one comparison serves both outcomes. The parentheses in
// json::array(1, "mine") matter: they make one element, while braces would make an array of 1 and
// "mine".
std::string written(const ClashLayout& layout) {
  const auto text = layout.Write(test::Json(R"([{"name": "mine"}])").as_array(), json::array(1, "mine"));
  return text ? *text : text.error().Text;
}

// A mistake in the expected YAML makes value() throw, so it can't pass as a match.
std::string normal(const std::string& yaml) { return WriteYaml(ParseYaml(yaml).value()); }

// The expected document for routing text that has no groups, where a PROXY group is generated from
// the subscription's proxies.
std::string withOwnGroup(std::string_view rest) {
  return normal(fmt::format("{}proxy-groups: [{}]\n{}", ownProxies, ownGroup, rest));
}

TEST(ClashLayout, MergesInlineRules) {
  // A closing "MATCH,PROXY" is added unless the rules already end in a match rule. " match
  // ,REJECT" counts as one in spite of its case and spaces, and is kept as written apart from the
  // trimmed ends. Comments, blank lines and carriage returns disappear. A "rules" value that isn't
  // a list is dropped here, although the same value is an error in a remote document.
  // REJECT-TINYGIF becomes REJECT.
  const std::pair<const char*, const char*> cases[] = {
      {" \n", "rules: ['MATCH,PROXY']"},
      {"DOMAIN,a.org,mine", "rules: ['DOMAIN,a.org,mine', 'MATCH,PROXY']"},
      {"# a: b\r\nDOMAIN,a.org,DIRECT\r\n\r\n # c\n match ,REJECT",
       "rules: ['DOMAIN,a.org,DIRECT', 'match ,REJECT']"},
      {"  - GEOIP,CN,DIRECT\n  - GEOIP,RU,DIRECT",
       "rules: ['GEOIP,CN,DIRECT', 'GEOIP,RU,DIRECT', 'MATCH,PROXY']"},
      {" rules: ['MATCH,DIRECT']\ndns: {enable: true}\nmode: rule",
       "rules: ['MATCH,DIRECT']\ndns: {enable: true}\nmode: rule"},
      {"rules: MATCH,DIRECT", "rules: ['MATCH,PROXY']"},
      {"DOMAIN,ads.org,REJECT-TINYGIF", "rules: ['DOMAIN,ads.org,REJECT', 'MATCH,PROXY']"},
  };
  for (const auto& [rules, expected] : cases)
    EXPECT_EQ(written(ClashLayout::WithInlineRules(rules)), withOwnGroup(expected)) << rules;

  // Groups in the text replace the generated PROXY group, and their names are reserved.
  // "MATCH,All" already closes the rules, so nothing is appended.
  const std::string own = "proxy-groups: [{name: All, type: select, proxies: [mine]}]\nrules: ['MATCH,All']";
  const auto ownGroups = ClashLayout::WithInlineRules(own);
  EXPECT_EQ(written(ownGroups), normal(ownProxies + own));
  EXPECT_TRUE(ownGroups.Reserves("All"));
}

TEST(ClashLayout, InlineRulesFitOnlySubscriptionsWithTheProxiesThatTheyName) {
  // Building the layout succeeds even though "theirs" is unknown. The name is looked up only
  // against the proxies given to Write, so the same layout fails for one subscription and works
  // for another. Fault reports the same message without being given any proxies.
  const ClashLayout layout = ClashLayout::WithInlineRules("DOMAIN,a.org,theirs");
  const std::string fault =
      R"(Clash rule references unknown proxy or group "theirs" in "DOMAIN,a.org,theirs")";
  EXPECT_EQ(written(layout), fault);
  EXPECT_EQ(layout.Fault().value().Text, fault);
  EXPECT_TRUE(layout.Write(test::Json(R"([{"name": "theirs"}])").as_array(), json::array(1, "theirs")));
}

TEST(ClashLayout, TakesOnlyRoutingSectionsFromARemoteDocument) {
  // The controller address, the proxies and the proxy-providers must not get through, nor a
  // sniffer section that isn't a map. "shared" is dropped too, but only after its anchor has been
  // merged into the provider "ads", which therefore keeps "type" and "proxy".
  const auto routing = NormalizeClashRouting(R"(
external-controller: 0.0.0.0:9090
proxies: [{name: theirs}]
proxy-providers: {more: {}}
dns: {enable: true}
sniffer: [no map]
shared: &http {type: http, proxy: Ads}
rule-providers: {ads: {<<: *http, behavior: domain}}
proxy-groups: [{name: Ads, type: select, use: [], proxies: [REJECT-TINYGIF, PROXY]}]
rules: ['rule-set, ads, Ads', 'IP-CIDR,10.0.0.0/8,REJECT-TINYGIF,no-resolve,SRC']
)");
  ASSERT_TRUE(routing) << routing.error().Text;
  // Doubled braces are fmt's escape for single ones. The generated group comes after the remote
  // ones, and Ads may still refer to it. Options after a rule's target survive the change from
  // REJECT-TINYGIF to REJECT.
  const std::string expected = ownProxies + fmt::format(R"(
rule-providers: {{ads: {{type: http, proxy: Ads, behavior: domain}}}}
proxy-groups: [{{name: Ads, type: select, use: [], proxies: [REJECT, PROXY]}}, {}]
rules: ['rule-set, ads, Ads', 'IP-CIDR,10.0.0.0/8,REJECT,no-resolve,SRC', 'MATCH,PROXY']
)",
                                                        ownGroup);
  EXPECT_EQ(written(*routing->WithoutDns), normal(expected));
  // One parse yields both variants, which differ only in the dns section.
  EXPECT_EQ(written(*routing->WithDns), normal(expected + "dns: {enable: true}"));
  EXPECT_TRUE(routing->WithDns->Reserves("Ads"));
  // The remote proxies were dropped, so their names stay free for the subscription.
  EXPECT_FALSE(routing->WithDns->Reserves("theirs"));
}

TEST(ClashLayout, ARemoteGroupReplacesTheGeneratedOne) {
  // The remote group named PROXY satisfies both B and the added closing rule. A second, generated
  // PROXY would be a duplicate.
  const std::string groups =
      "proxy-groups: [{name: PROXY, type: url-test, include-all: true}, {name: B, type: select, proxies: "
      "[PROXY]}]";
  EXPECT_EQ(written(*NormalizeClashRouting(groups).value().WithoutDns),
            normal(ownProxies + groups + "\nrules: ['MATCH,PROXY']"));
}

TEST(ClashLayout, RefusesARemoteDocumentThatIsMalformedOrDangles) {
  const std::pair<const char*, const char*> cases[] = {
      {" \n", "empty Clash routing response"},
      {"rules: [", "invalid Clash routing YAML: line 1"},
      {"- MATCH,PROXY", "invalid Clash routing YAML: "},
      {"# nothing", "Clash routing response must be a YAML map"},
      {"{}", "Clash routing response must be a YAML map"},
      {"dns: {}\nsniffer: {}", "Clash routing response has no supported routing keys"},
      {"rules: text", "invalid remote Clash routing schema: remote Clash rules must be a list"},
      {"rules: [1]", "remote Clash rules must contain non-empty strings"},
      {"proxy-groups:", "remote Clash proxy-groups must be a list"},
      {"proxy-groups: [{name: A}]", "remote Clash proxy-groups must contain named group maps with a type"},
      {"proxy-groups: [{name: A, type: t}, {name: ' A', type: t}]", R"(proxy-group name "A" is duplicated)"},
      {"proxy-groups: [{name: DIRECT, type: t}]", R"(proxy-group name "DIRECT" is duplicated)"},
      {"proxy-groups: [{name: A, type: t, use: [p]}]", R"(proxy-group "A" cannot use proxy-providers)"},
      {"proxy-groups: [{name: A, type: t, use: }]", R"(proxy-group "A" cannot use proxy-providers)"},
      {"proxy-groups: [{name: A, type: t, proxies: B}]", R"(Clash proxy-group "A" proxies must be a list)"},
      {"proxy-groups: [{name: A, type: t, proxies: [1]}]", R"("A" contains an invalid proxy reference)"},
      {"proxy-groups: [{name: A, type: t, proxies: [B]}]", R"("A" references unknown proxy or group "B")"},
      {"rule-providers: []", "remote Clash rule-providers must be a map"},
      {"rule-providers: {' ': {}}", "remote Clash rule-provider name must not be empty"},
      {"rule-providers: {p: 1}", R"(remote Clash rule-provider "p" must be a map)"},
      {"rule-providers: {p: {type: http, behavior: domain, proxy: B}}",
       R"(Clash rule-provider "p" references unknown proxy or group "B")"},
      {"rules: [MATCH]", R"(invalid Clash rule "MATCH")"},
      {"rules: ['RULE-SET,p']", R"(invalid Clash RULE-SET rule "RULE-SET,p")"},
      {"rules: ['RULE-SET,p,DIRECT']", R"(Clash rule references unknown rule-provider "p")"},
      {"rules: ['GEOIP, no-resolve']", R"(invalid Clash rule target in "GEOIP, no-resolve")"},
      {"rules: ['IP-CIDR,10.0.0.0/8,no-resolve']", R"(references unknown proxy or group "10.0.0.0/8")"},
      {"rules: ['MATCH,direct']", R"(Clash rule references unknown proxy or group "direct")"},
      {"proxies: [{name: B}]\nrules: ['MATCH,B']", R"(Clash rule references unknown proxy or group "B")"},
      {"proxy-groups: [{name: A, type: select}]", R"(Clash proxy-group "A" is empty)"},
  };
  for (const auto& [yaml, error] : cases) {
    const auto routing = NormalizeClashRouting(yaml);
    // A document that is wrongly accepted yields "no error", which fails the match without reading
    // an error that isn't there.
    EXPECT_THAT(routing ? "no error" : routing.error().Text, testing::HasSubstr(error)) << yaml;
  }
}

}  // namespace
