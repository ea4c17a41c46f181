/*
 * Runs the Clash rule checker over two tables, one of texts that must pass and one of texts that
 * must fail with a given message. Both go through one helper that turns the result into a string,
 * empty for success. The texts range from plain rule lines to whole YAML documents with groups,
 * providers, DNS and sniffer sections. Many rows of the second table differ only slightly from one
 * in the first, so the two together mark where the checker draws its borders.
 */
#include "subscription/routing/clash_check.h"

#include <gmock/gmock.h>

#include "subscription/routing/payload.h"

namespace {

// Success becomes an empty string, so that a failed expectation prints the checker's own message.
std::string faultOf(const std::string& rules) {
  const auto checked = subscription::CheckClashRules(rules);
  return checked ? "" : checked.error().Text;
}

TEST(ClashCheck, PassesWhatMihomoTakes) {
  // Types may be in lower case with spaces around them, and a simple rule may have extra fields
  // after its target. The comma in "{1,3}" belongs to the pattern: a split there would take
  // "3}(?=b)\.org$" for the target. The patterns also need lookahead and back references. PROXY is
  // known although no row of plain rules defines it, and groups may name groups that come later,
  // as GLOBAL does with All.
  const char* const cases[] = {
      "",
      "https://example.org/rules.yaml",
      "DOMAIN,a.org,DIRECT,whatever\ndomain-suffix , a.org , REJECT-TINYGIF",
      "DOMAIN-REGEX,^a{1,3}(?=b)\\.org$,REJECT-DROP\nPROCESS-PATH-REGEX,(a)\\1,PASS",
      "GEOSITE,cn,DIRECT\nGEOIP,cn,DIRECT,no-resolve\nIP-ASN,13335,GLOBAL",
      "IP-CIDR,10.0.0.0/8,DIRECT,no-resolve\nIP-CIDR6,fd00::/8,DIRECT,src\nSRC-IP-SUFFIX,8.8.8.8/24,DIRECT",
      "DST-PORT,80/443/8000-8999,PROXY\nNETWORK,udp,REJECT\nMATCH,COMPATIBLE",
      "AND,((NETWORK,UDP),(OR,((DST-PORT,443),(NOT,((DOMAIN,a.org)))))),REJECT",
      "AND,(NETWORK,UDP),(DST-PORT,443),REJECT",
      "rule-providers: {p: {type: inline, behavior: domain, payload: [a.org]}}\n"
      "rules: ['RULE-SET,p,DIRECT', 'AND,((RULE-SET,p),(NETWORK,tcp)),DIRECT']",
      "sub-rules: {s: ['DOMAIN,a.org,DIRECT']}\nrules: ['SUB-RULE,(NETWORK,tcp),s']",
      "proxy-groups: [{name: GLOBAL, type: select, proxies: [All]},\n"
      "  {name: All, type: fallback, include-all: true, filter: 'x'}]\nrules: ['MATCH,All']",
      "proxies: [{name: own, type: direct}]\n"
      "proxy-groups: [{name: PROXY, type: select, proxies: [own, REJECT]}]",
      "rule-providers: {p: {type: http, url: 'http://a.org/', behavior: domain, interval: 86_400}}",
      "mode: Rule\nlog-level:\ndns: {enhanced-mode: fake-ip, nameserver: [8.8.8.8], fallback: }\n"
      "sniffer: {sniff: {tls: {ports: [443]}}}\nhosts: {a.org: 10.0.0.1}",
      "proxy-providers: {p: {type: http, url: 'http://127.0.0.1:1/'}}\n"
      "proxy-groups: [{name: PROXY, type: url-test, use: [p]}]",
  };
  for (const char* rules : cases) EXPECT_EQ(faultOf(rules), "") << rules;
}

// Expectations are substrings, so a row can check just the part of the message that matters to it.
TEST(ClashCheck, RefusesWhatMihomoRefusesAndNamesThePlace) {
  // With two fields the second is the target, so "DOMAIN,a.org" lacks a proxy named "a.org" and
  // "GEOIP,DIRECT" has an empty value. A logic rule takes its last field as the target, hence the
  // complaint about "no-resolve". Nested types must be in upper case, unlike outer ones. GLOBAL is
  // a valid rule target, but a group can't list it unless the document defines it. A document with
  // groups of its own gets no generated PROXY group, so the added "MATCH,PROXY" dangles unless one
  // of them has that name.
  const std::pair<const char*, const char*> cases[] = {
      {"DOMAIN,a.org,DIRCT", R"(references unknown proxy or group "DIRCT" in "DOMAIN,a.org,DIRCT")"},
      {"DOMAIN,a.org", R"(references unknown proxy or group "a.org" in "DOMAIN,a.org")"},
      {"DOMAIN-SUFIX,a.org,DIRECT",
       R"(unknown Clash rule type "DOMAIN-SUFIX" in "DOMAIN-SUFIX,a.org,DIRECT")"},
      {"NETWORK,tcpp,DIRECT", R"(invalid Clash rule value "tcpp" in "NETWORK,tcpp,DIRECT")"},
      {"IP-CIDR,10.0.0.1,DIRECT", R"(invalid Clash rule value "10.0.0.1")"},
      {"IP-CIDR,10.0.0.0/33,DIRECT", R"(invalid Clash rule value "10.0.0.0/33")"},
      {"DST-PORT,https,DIRECT", R"(invalid Clash rule value "https")"},
      {"DST-PORT,1-2-3,DIRECT", R"(invalid Clash rule value "1-2-3")"},
      {"DOMAIN-REGEX,a(b,DIRECT", R"(invalid Clash rule value "a(b")"},
      {"GEOIP,DIRECT", R"(invalid Clash rule value "")"},
      {"RULE-SET,p,DIRECT", R"(references unknown rule-provider "p" in "RULE-SET,p,DIRECT")"},
      {"AND,((NETWORK,UDP),(RULE-SET,p)),REJECT", R"(references unknown rule-provider "p")"},
      {"AND,((NETWORK,UDP),(DST-PORT,443)),REJECT,no-resolve", R"(unknown proxy or group "no-resolve")"},
      {"AND,((NETWORK,UDP),(DST-PORT,443),REJECT", "invalid Clash rule value"},
      {"NOT,(NETWORK,UDP),REJECT", "invalid Clash rule value"},
      {"OR,((network,UDP)),REJECT", R"(unknown Clash rule type "network")"},
      {"OR,NETWORK,REJECT", "invalid Clash rule value"},
      {"SUB-RULE,(NETWORK,tcp),s", R"(unknown proxy or group "s")"},
      {"rules:\n  - MATCH,DIRECT\n - DOMAIN,a.org,DIRECT", R"(invalid Clash rule "rules:" (as YAML: line 3)"},
      {"- 1", "Clash rules must contain non-empty strings"},
      {"proxies: []", R"("PROXY" references unknown proxy or group "a client's own proxies")"},
      {"proxy-groups: [{name: All, type: select, proxies: [DIRECT]}]", R"("PROXY" in "MATCH,PROXY")"},
      {"proxy-groups: [{name: PROXY, type: select}]", R"(proxy-group "PROXY" is empty)"},
      {"proxy-groups: [{name: PROXY, type: selct, proxies: [DIRECT]}]", R"(unknown type "selct")"},
      {"proxy-groups: [{name: PROXY, type: select, proxies: [GLOBAL]}]",
       R"(unknown proxy or group "GLOBAL")"},
      {"proxy-groups: [{name: PROXY, type: select, use: [p]}]", R"(unknown proxy-provider "p")"},
      {"proxy-groups: [{name: DIRECT, type: select, proxies: [REJECT]}]", R"(name "DIRECT" is duplicated)"},
      {"proxy-groups: [{name: PROXY, type: select, proxies: [DIRECT, B]},\n"
       "  {name: B, type: select, proxies: [PROXY]}]",
       R"(proxy-group "PROXY" leads into a circle of groups)"},
      {"rule-providers: {p: {type: http, url: 'http://a.org/'}}", R"("p" has the unknown behavior "")"},
      {"rule-providers: {p: {type: htp, behavior: domain}}", R"("p" has the unknown type "htp")"},
      {"rule-providers: {p: {type: http, behavior: domain, format: txt}}",
       R"("p" has the unknown format "txt")"},
      {"rule-providers: {p: {type: http, behavior: domain, interval: 1d}}", R"(interval "1d" of "p")"},
      {"rule-providers: [p]", "rule-providers must be a map"},
      {"dns: {enhanced-mode: fakeip}", R"(enhanced-mode has the unknown value "fakeip")"},
      {"dns: {nameserver: 8.8.8.8}", "dns nameserver must be a list"},
      {"sniffer: {sniff: {HTTPS: {ports: [443]}}}", R"(unknown protocol "HTTPS")"},
      {"mode: rules", R"(mode has the unknown value "rules")"},
  };
  for (const auto& [rules, fault] : cases) EXPECT_THAT(faultOf(rules), testing::HasSubstr(fault)) << rules;

  // Nests 100,000 parentheses that are never closed. A parser that recursed once for each could
  // exhaust the stack, so this must end in an ordinary error like any other malformed value.
  std::string deep = "DOMAIN,a.org";
  for (int i = 0; i < 100'000; ++i) deep = "(" + deep;
  EXPECT_THAT(faultOf("NOT," + deep + ",REJECT"), testing::HasSubstr("invalid Clash rule value"));
}

}  // namespace
