/*
 * Checks the JSON configurations that SubJsonService writes for a subscription. entryOf builds an
 * entry from a short JSON text without storing an inbound, and the fixture's configurations()
 * passes such entries through the service and has the core test the result. The tests then compare
 * parts of the configurations: the outbound of each protocol, the order of the entries, the
 * operator's template settings and the balancers. Two tests also call the service directly, where
 * the core can't judge the result or where a missing body must stay distinct from an empty one.
 */
#include "subscription/xray/document.h"

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "db/record.h"
#include "model/protocols.h"
#include "subscription/subscription_fixture.h"
#include "support/json.h"
#include "support/standin_core.h"

namespace subscription {
namespace {

using test::Json;
using test::Written;
using testing::ElementsAre;
using testing::HasSubstr;

// The id of the client in the entries and in the first external link. A vlessRoute is written into
// its third group: the case with "256" expects 0100, which is 256 in hex, where 4000 stood.
constexpr const char* uuid = "00000000-0000-4000-8000-000000000001";

// Reads {"protocol", "settings", "stream", "client", "endpoint"}. The inbound is at example.org:443.
Entry entryOf(const std::string& text, Inbound row = {}) {
  json::object given = Json(text).as_object();
  // emplace leaves a given key alone, so this fills in just the missing ones. The as_object() call
  // on "client" below relies on it.
  for (const char* key : {"settings", "stream", "client"}) given.emplace(key, json::object());
  row.Port = 443;
  row.Protocol = FindText(given, "protocol");
  InboundView view{.Row = row, .Settings = given["settings"], .Stream = given["stream"]};
  // These fields are derived by hand from the same JSON, because no stored inbound is read here.
  // They must be set before the view is used for the endpoints and copied into the entry below.
  view.Network = FindText(view.Stream, "network");
  view.Security = FindText(view.Stream, "security");
  view.PublicKey = FindText(view.Settings, "publicKey");
  // An endpoint in the text takes the place of the default address. With "dest": "cdn" and "port":
  // 80 the outbound goes to cdn:80, with "dest" alone to port 443 of the inbound, and with no
  // endpoint to example.org:443.
  if (const json::object* endpoint = FindObject(given, "endpoint"))
    view.ExternalProxies = {ExternalProxyToEndpoint(*endpoint)};

  Entry entry{.Inbound = std::make_shared<InboundView>(view),
              .Endpoints = AdvertisedEndpoints(view, "example.org")};
  // insert keeps a key that is already there, so a case can bring its own password. The 2022
  // shadowsocks case does so, while the older method falls back to "pw".
  given["client"].as_object().insert({{"id", uuid}, {"password", "pw"}, {"subId", "sub"}});
  entry.Client = FromJson<Client>(given["client"].as_object()).value();
  return entry;
}

// Turns content into configurations the way a client would receive them, and holds them to two
// general checks, so that a test need only compare the part it is about.
class JsonDocumentTest : public test::SubscriptionTest {
 protected:
  // Each configuration must pass the core's test.
  json::array configurations(Content content, const AllSetting& settings = {}) {
    // Set here so that tests can leave it out of their content.
    content.Exists = true;
    SubJsonService service(settings, Database(), Wings().Subscriptions.JsonRouting);
    // A missing body becomes an empty array, so callers see "no configuration" as empty(). A test
    // that must tell a missing body from an empty one calls GetJson itself.
    const std::string body = service.GetJson(content, SubJsonService::Shape::Array).value_or("[]");
    // The cases plant this marker in fields of the inbound that a client must not receive, such as
    // private keys and certificates. Any one of them that leaks into the output fails here, even
    // if the case compares another part of the outbound.
    EXPECT_THAT(body, testing::Not(HasSubstr("SERVER ONLY")));
    // Stays in scope until the return, so that it covers the TestConfig calls of the loop.
    const test::StandinCore core(Storage().Environment.GetBinFolderPath());
    const json::array all = Json(body).as_array();
    for (const json::value& configuration : all) {
      const auto verdict =
          core::Loader::Create(Storage().Environment)->TestConfig(CompactJson(configuration));
      EXPECT_TRUE(verdict) << verdict.error().Text << configuration.at("outbounds");
    }
    return all;
  }

  // Keeps the order of the array, which the tests on ordering compare.
  static std::vector<std::string> remarks(const json::array& all) {
    std::vector<std::string> names;
    for (const json::value& configuration : all) names.emplace_back(FindText(configuration, "remarks"));
    return names;
  }
};

// Each case gives an entry, a place in its first outbound and the JSON expected there. A few cases
// compare the whole outbound, which also proves that nothing else is written, such as the flow of
// a client on "ws" or the "noSSEHeader" of an xhttp inbound.
TEST_P(JsonDocumentTest, WritesTheClientsSideOfEachProtocol) {
  // The certificate pins are given in base64 and expected in hex. hex and zeros (below) stand for
  // the same 32 bytes: 43 base64 characters and one "=" on one side, 64 digits on the other.
  const std::string key = "hSDwCYkwp1R0i33ctD73Wg2/Og0mOBr066SpjqqbTmo=", hex(64, '0');
  // The same key as above in the URL-safe alphabet: "_" for "/", and no "=" at the end.
  const std::string realityKey = "hSDwCYkwp1R0i33ctD73Wg2_Og0mOBr066SpjqqbTmo",
                    zeros = std::string(43, 'A') + "=";
  // Several cases pin down which side wins. The endpoint's "/cdn" replaces the inbound's path
  // "/own", and a host's "sni" replaces the server name "own" of reality. Shadowsocks sends the
  // client's password alone for aes-128-gcm, but the inbound's and the client's joined by a colon
  // for the 2022 method. WireGuard takes the secret key and address from the client, and the
  // public key of the peer from the inbound.
  const struct {
    std::string Entry;
    // An empty pointer selects the whole outbound.
    const char* Pointer;  // into the outbound
    std::string Expected;
  } cases[] = {
      {R"({"protocol": "vless", "client": {"flow": "xtls-rprx-vision"}, "stream": {"network": "ws",
           "tlsSettings": {"certificates": "SERVER ONLY"}, "xdriveSettings": {"token": "SERVER ONLY"},
           "sockopt": {"interface": "SERVER ONLY"}}})",
       "",
       R"({"protocol": "vless", "tag": "proxy", "mux": {"enabled": true, "concurrency": 8},
           "streamSettings": {"network": "ws", "wsSettings": null},
           "settings": {"vnext": [{"address": "example.org", "port": 443, "users": [
             {"id": "00000000-0000-4000-8000-000000000001", "encryption": "none", "level": 8}]}]}})"},
      {R"({"protocol": "vless", "client": {"flow": "xtls-rprx-vision"},
           "stream": {"network": "tcp", "tcpSettings": {"acceptProxyProtocol": true}, "security": "tls",
             "tlsSettings": {"cipherSuites": "TLS_AES_128_GCM_SHA256", "echServerKeys": "SERVER ONLY",
               "settings": {"allowInsecure": true, "pinnedPeerCertSha256": [")" +
           zeros + R"("]}}},
           "endpoint": {"dest": "[2001:db8::1]", "sni": "s", "alpn": "h2, http/1.1", "allowInsecure": true, "vlessRoute": "256"}})",
       "",
       R"({"protocol": "vless", "tag": "proxy", "mux": {"enabled": true, "concurrency": -1},
           "streamSettings": {"network": "tcp", "tcpSettings": {}, "security": "tls", "tlsSettings": {"serverName": "s",
             "alpn": ["h2", "http/1.1"], "cipherSuites": "TLS_AES_128_GCM_SHA256", "fingerprint": "unsafe",
             "pinnedPeerCertSha256": ")" +
           hex + R"("}},
           "settings": {"address": "2001:db8::1", "port": 443, "id": "00000000-0000-0100-8000-000000000001",
                        "encryption": "none", "level": 8, "flow": "xtls-rprx-vision"}})"},
      {R"({"protocol": "vless", "stream": {"network": "tcp", "security": "reality", "realitySettings": {
             "privateKey": "SERVER ONLY", "shortIds": ["ab"], "serverNames": ["own"],
             "settings": {"publicKey": ")" +
           realityKey + R"(", "fingerprint": "chrome"}}},
           "endpoint": {"isHost": true, "dest": "h", "sni": "host"}})",
       "/streamSettings/realitySettings/serverName", R"("host")"},
      {R"({"protocol": "vless", "stream": {"network": "tcp", "security": "reality", "realitySettings": {
             "settings": {"publicKey": ")" +
           realityKey + R"("}}},
           "endpoint": {"isHost": true, "dest": "h", "fingerprint": "unsafe"}})",
       "/streamSettings/realitySettings/fingerprint", R"("chrome")"},
      {R"({"protocol": "vless", "client": {"flow": "xtls-rprx-vision"}, "stream": {"network": "tcp",
             "security": "tls", "tlsSettings": {"settings": {"fingerprint": "android"}}}})",
       "/streamSettings/tlsSettings/fingerprint", R"("chrome")"},
      {R"({"protocol": "vless", "stream": {"network": "ws", "security": "tls",
             "tlsSettings": {"settings": {"fingerprint": "360", "echConfigList": "e"}}}})",
       "/streamSettings/tlsSettings/fingerprint", R"("chrome")"},
      {R"({"protocol": "trojan", "stream": {"network": "xhttp", "xhttpSettings": {"downloadSettings": {"security": "tls",
             "tlsSettings": {"allowInsecure": true, "fingerprint": "netscape", "pinnedPeerCertSha256": [")" +
           zeros + R"("]}}}}})",
       "/streamSettings/xhttpSettings/downloadSettings/tlsSettings",
       R"({"pinnedPeerCertSha256": ")" + hex + R"("})"},
      {R"({"protocol": "vmess", "client": {"security": "zero"}, "endpoint": {"dest": "cdn", "port": 80}})",
       "/settings",
       R"({"address": "cdn", "port": 80, "id": "00000000-0000-4000-8000-000000000001", "security": "auto", "level": 8})"},
      {R"({"protocol": "trojan", "stream": {"network": "xhttp", "xhttpSettings": {"path": "/own", "xmux": {},
             "noSSEHeader": true, "scMaxEachPostBytes": "2000000", "scMinPostsIntervalMs": "30"}},
           "endpoint": {"dest": "cdn", "forceTls": "tls", "path": "/cdn", "sockoptParams": "{\"mark\": 1}"}})",
       "",
       R"({"protocol": "trojan", "tag": "proxy",
           "streamSettings": {"network": "xhttp", "security": "tls", "tlsSettings": {}, "sockopt": {"mark": 1},
                              "xhttpSettings": {"path": "/cdn", "xmux": {}, "scMaxEachPostBytes": "2000000"}},
           "settings": {"servers": [{"address": "cdn", "port": 443, "password": "pw", "level": 8}]}})"},
      {R"({"protocol": "trojan", "endpoint": {"dest": "h", "muxParams": "{\"enabled\": false}"}})", "/mux",
       R"({"enabled": false})"},
      {R"({"protocol": "trojan", "stream": {"network": "xhttp"}})", "/mux",
       R"({"enabled": true, "concurrency": -1})"},
      {R"({"protocol": "trojan", "stream": {"network": "xhttp"},
           "endpoint": {"dest": "h", "muxParams": "{\"enabled\": true}"}})",
       "/mux", R"({"enabled": true, "concurrency": -1})"},
      {R"({"protocol": "hysteria", "client": {"auth": "a"},
           "stream": {"finalmask": {"quicParams": {"udpHop": {"ports": "1-2", "interval": 5}}}}})",
       "/streamSettings/finalmask", R"({"quicParams": {"udpHop": {"ports": "1-2", "interval": 5}}})"},
      {R"({"protocol": "shadowsocks", "settings": {"method": "aes-128-gcm", "password": "SERVER ONLY"}})",
       "/settings/servers/0/password", R"("pw")"},
      {R"({"protocol": "shadowsocks", "settings": {"method": "2022-blake3-aes-256-gcm", "password": ")" +
           key + R"("}, "client": {"password": ")" + zeros + R"("}})",
       "/settings/servers/0/password", Quoted(key + ":" + zeros)},
      {R"({"protocol": "hysteria", "client": {"auth": "a"}, "stream": {"hysteriaSettings": {"auth": "SERVER ONLY",
             "masquerade": {"type": "file", "dir": "SERVER ONLY"}, "udpIdleTimeout": 60, "finalmask": {"udp": [{"type": "salamander", "settings": {"password": "abcd"}}]}}}})",
       "/streamSettings",
       R"({"network": "hysteria", "security": "tls", "tlsSettings": {}, "hysteriaSettings": {"version": 2, "auth": "a", "udpIdleTimeout": 60},
           "finalmask": {"udp": [{"type": "salamander", "settings": {"password": "abcd"}}]}})"},
      {R"({"protocol": "wireguard", "settings": {"secretKey": "SERVER ONLY", "mtu": 1400, "publicKey": ")" +
           key + R"("}, "client": {"privateKey": ")" + key +
           R"(", "allowedIPs": ["10.0.0.2/32"], "keepAlive": 25},
           "endpoint": {"dest": "2001:db8::1"}})",
       "/settings",
       R"({"noKernelTun": true, "domainStrategy": "ForceIPv4v6", "secretKey": ")" + key +
           R"(", "address": ["10.0.0.2/32"], "mtu": 1400, "peers": [{"publicKey": ")" + key +
           R"(", "endpoint": "[2001:db8::1]:443", "allowedIPs": ["0.0.0.0/0", "::/0"], "keepAlive": 25}]})"},
  };
  // The same mux setting, with concurrency 8, goes into each case, so the cases show what becomes
  // of it. It stays 8 for vless on "ws", turns into -1 for the vision flow on tcp with TLS and for
  // xhttp without "xmux", and is left out for xhttp with "xmux". An endpoint's own muxParams
  // replace it.
  for (const auto& one : cases) {
    const json::array all = configurations({.Entries = {entryOf(one.Entry)}},
                                           {.SubJsonMux = R"({"enabled": true, "concurrency": 8})"});
    EXPECT_EQ(Written(all.at(0).at("outbounds").at(0).at_pointer(one.Pointer)), Written(one.Expected));
  }
  // Fails when a protocol has clients and no server of its own, but no case above, so that a newly
  // added one can't go untested. "masque" is exempt because the next test covers it without the
  // core.
  for (const std::string& protocol :
       ProtocolsWhere([](auto& one) { return one.HasClients() && one.OwnServer.empty(); }))
    EXPECT_TRUE(
        protocol == "masque" ||
        std::ranges::any_of(
            cases, [&](const auto& one) { return FindText(Json(one.Entry), "protocol") == protocol; }))
        << "Clients on " << protocol << " need a case here, and ProxyOutbound in xray/outbounds.cpp";
  // With empty settings these protocols yield no configuration, rather than a broken one.
  // WireGuard does yield one in the cases above, where both keys are given.
  for (const char* protocol : {"wireguard", "amneziawg", "tuic", "mtproto"})
    EXPECT_TRUE(configurations({.Entries = {entryOf(CompactJson({{"protocol", protocol}}))}}).empty());
}

// The published core doesn't know "masque", so the core isn't asked.
TEST_P(JsonDocumentTest, AnInboundsOwnPortHoppingWins) {
  // Exists is set by hand, since this content doesn't pass through configurations().
  Content content{.Exists = true,
                  .Entries = {entryOf(R"({"protocol": "masque", "client": {"email": "ann"}, "stream": {
    "masqueSettings": {"path": "/p"},
    "finalmask": {"udp": [{"type": "udphop", "settings": {"remotePorts": "1-2"}}]}}})")}};
  // Both sides bring a "udphop" mask. The inbound's ports end up in quicParams as "1-2", the
  // operator's "udphop" is dropped, and the operator's "noise" is still added. The mux setting is
  // on too, but the outbound expected below has none.
  SubJsonService service({.SubJsonMux = R"({"enabled": true})",
                          .SubJsonFinalMask = R"({"udp": [{"type": "udphop"}, {"type": "noise"}]})"},
                         Database(), Wings().Subscriptions.JsonRouting);
  // With ObjectIfSingle, one configuration comes as an object and not in an array, so "outbounds"
  // is read without an index. The expected user is the client's email, and "pw" is the password
  // that entryOf filled in.
  EXPECT_EQ(
      Written(Json(*service.GetJson(content, SubJsonService::Shape::ObjectIfSingle)).at("outbounds").at(0)),
      Written(R"({"protocol": "masque", "tag": "proxy", "settings": {"address": "example.org", "port": 443},
              "streamSettings": {"network": "masque", "security": "tls", "tlsSettings": {},
                "masqueSettings": {"user": "ann", "pass": "pw", "path": "/p"},
                "finalmask": {"udp": [{"type": "noise"}], "quicParams": {"udpHop": {"ports": "1-2"}}}}})"));
}

TEST_P(JsonDocumentTest, ExternalLinksFollowAndTheInfoEntryLeads) {
  // The second inbound has no remark and shows up under its tag. Among the links, the one with an
  // empty name is listed as "ann". Three links are expected to vanish without spoiling the rest:
  // the unknown scheme, the h2 transport, and reality over ws.
  Content content{.Entries = {entryOf(R"({"protocol": "trojan"})", {.Remark = "own"}),
                              entryOf(R"({"protocol": "trojan"})", {.Tag = "nameless"})},
                  .External = {{std::string("vless://") + uuid + "@example.org:80", "", "ann"},
                               {"junk://x", "junk"},
                               {"trojan://p@example.org:443?type=h2", "removed"},
                               {"trojan://p@example.org:443?type=ws&security=reality&pbk=k", "impossible"},
                               {"trojan://p@example.org:443?fp=none", "named"},
                               {"hysteria2://p@example.org:443?mport=1-9", "hopping"}},
                  .Info = {InfoEntry::Info, "info"}};
  EXPECT_THAT(remarks(configurations(content)),
              ElementsAre("info", "own", "nameless", "ann", "named", "hopping"));
  // The hopping link is the last one, so back() is its configuration. Its mport=1-9 becomes the
  // port range, and the interval "5-10" appears although the link names none.
  EXPECT_EQ(Written(configurations(content).back().at_pointer("/outbounds/0/streamSettings/finalmask")),
            Written(R"({"quicParams": {"udpHop": {"ports": "1-9", "interval": "5-10"}}})"));
  // The kind of the info entry changes neither its place nor what follows it.
  content.Info.Is = InfoEntry::Depleted;
  EXPECT_THAT(remarks(configurations(content)),
              ElementsAre("info", "own", "nameless", "ann", "named", "hopping"));

  // Called directly, because configurations() would turn the missing body into "[]" and hide the
  // difference checked here. An info entry alone doesn't make a document: the result is nullopt,
  // or an empty body once the content has an inactive link.
  SubJsonService service({}, Database(), Wings().Subscriptions.JsonRouting);
  Content withheld{.Exists = true, .Info = {InfoEntry::Info, "info"}};
  EXPECT_EQ(service.GetJson(withheld, SubJsonService::Shape::Array), std::nullopt);
  withheld.HasInactiveLink = true;
  EXPECT_EQ(service.GetJson(withheld, SubJsonService::Shape::Array), "");
}

TEST_P(JsonDocumentTest, TheOperatorsRulesAndDnsShapeTheTemplate) {
  // The entry stays the same, so differences between the frames come from the settings alone.
  const auto frame = [&](const AllSetting& settings) {
    return configurations({.Entries = {entryOf(R"({"protocol": "trojan"})")}}, settings).at(0);
  };
  // The mux setting is broken JSON and the DNS list is empty. Neither may spoil the document: the
  // template's own DNS, with its tag "dns_out", is expected to stay.
  AllSetting settings{
      .SubJsonMux = "[", .SubJsonRules = R"([{"port": "25", "outboundTag": "block"}])", .SubJsonDns = "[]"};
  // The operator's rule goes before the template's, which moves to index 1. Order matters here,
  // since the core applies the first rule that matches.
  EXPECT_EQ(frame(settings).at_pointer("/routing/rules/0/port"), "25");
  EXPECT_EQ(frame(settings).at_pointer("/routing/rules/1/outboundTag"), "proxy");
  EXPECT_EQ(frame(settings).at_pointer("/dns/tag"), "dns_out");

  // SubJsonRules is still set at this point. The routing rules take its place instead of adding to
  // it, which is why port "25" must be gone below.
  settings.SubJsonRoutingRules = R"({"DirectSites": ["domain:home.example"]})";
  settings.SubJsonDns = R"(["9.9.9.10"])";
  EXPECT_THAT(CompactJson(frame(settings).at("routing")),
              testing::AllOf(HasSubstr("home.example"), testing::Not(HasSubstr("\"25\""))));
  // A list of servers replaces the template's DNS as a whole, so the tag is gone as well.
  EXPECT_EQ(CompactJson(frame(settings).at("dns")), R"({"servers":["9.9.9.10"]})");

  const std::string key = "hSDwCYkwp1R0i33ctD73Wg2/Og0mOBr066SpjqqbTmo=";
  // The endpoint of this tunnel is a name, example.org, and not an address. A server for exactly
  // that name is therefore expected ahead of the operator's, so that the name is resolved by
  // "localhost" and not by 9.9.9.10. With skipFallback, that server isn't tried for other names.
  const Entry tunnel =
      entryOf(R"({"protocol": "wireguard", "settings": {"publicKey": ")" + key +
              R"("}, "client": {"privateKey": ")" + key + R"(", "allowedIPs": ["10.0.0.2/32"]}})");
  EXPECT_EQ(Written(configurations({.Entries = {tunnel}}, settings).at(0).at("dns")),
            Written(R"({"servers": [{"address": "localhost", "domains": ["full:example.org"],
                                     "skipFallback": true}, "9.9.9.10"]})"));
}

TEST_P(JsonDocumentTest, BalancersGatherTheirInboundsAndKeepTheirPlace) {
  // Two of the four must leave no trace: "foreign" names an inbound that isn't in the content, and
  // "off" isn't enabled.
  for (const SubBalancer& balancer : std::vector<SubBalancer>{
           {.Remark = "load",
         .Strategy = "leastLoad",
         .InboundIds = {1, 2},
         .MemberWeights = {{2, 2.5}},
         .SortOrder = 2,
         .Enabled = true},
           {.Remark = "dice", .Strategy = "random", .InboundIds = {1}, .SortOrder = 3, .Enabled = true},
           {.Remark = "foreign", .Strategy = "random", .InboundIds = {9}, .Enabled = true},
           {.Remark = "off", .Strategy = "random", .InboundIds = {1}},
       })
    ASSERT_TRUE(db::Insert(Database(), balancer));
  // As when hosts come first, the inbound with the higher sort index leads.
  const json::array all = configurations(
      {.Entries = {entryOf(R"({"protocol": "trojan"})", {.Id = 2, .Remark = "b", .SubSortIndex = 3}),
                   entryOf(R"({"protocol": "trojan"})", {.Id = 1, .Remark = "a"})}},
      {.SubJsonObservatory = R"({"interval": "soon", "timeout": "2s", "httpMethod": "get", "sampling": 0})"});
  // "load" lands between the two inbounds and "dice" after them. This is an ASSERT because the
  // checks below index all[1] and all[3].
  ASSERT_THAT(remarks(all), ElementsAre("b", "load", "a", "dice"));

  // The members are numbered in the order of the entries. Inbound 2 leads and becomes bal-1-trojan
  // with its weight of 2.5, while inbound 1 becomes bal-1-trojan-2 and gets 1, having no weight.
  // The "^" and "$" are needed: without them the first pattern would also match the second tag and
  // give it 2.5.
  EXPECT_EQ(Written(all[1].at("routing")), Written(R"({"domainStrategy": "AsIs",
    "rules": [{"type": "field", "network": "tcp,udp", "balancerTag": "balancer"}],
    "balancers": [{"tag": "balancer", "selector": ["bal-1-"], "fallbackTag": "bal-1-trojan",
      "strategy": {"type": "leastLoad", "settings": {"costs": [{"regexp": true, "match": "^bal-1-trojan$", "value": 2.5},
        {"regexp": true, "match": "^bal-1-trojan-2$", "value": 1}]}}}]})"));
  // Values that don't fit are replaced one by one, not the setting as a whole: "soon" becomes
  // "1m", a sampling of 0 becomes 2 and "get" becomes "HEAD", while the valid timeout of "2s"
  // stays.
  EXPECT_EQ(
      Written(all[1].at_pointer("/burstObservatory/pingConfig")),
      Written(R"({"destination": "https://www.gstatic.com/generate_204", "connectivity": "", "interval": "1m",
                        "sampling": 2, "timeout": "2s", "httpMethod": "HEAD"})"));
  // The random strategy gets neither costs nor a fallback, and no observatory either, as the next
  // check shows.
  EXPECT_EQ(Written(all[3].at_pointer("/routing/balancers/0")),
            Written(R"({"tag": "balancer", "selector": ["bal-2-"], "strategy": {"type": "random"}})"));
  EXPECT_FALSE(all[3].as_object().contains("burstObservatory"));
}

// Supplies the parameter for the TEST_P bodies above, which don't run without an instantiation.
TEST_ON_BOTH_ENGINES(JsonDocumentTest);

}  // namespace
}  // namespace subscription
