/*
 * Checks that an inbound's stored stream settings reach clients in the form they need and without
 * the server's secrets. ShareableStream makes that form; the first test compares its result with
 * expected JSON. The others plant marker words in a stream, send it through the writers of links,
 * Xray outbounds and Clash profiles, and search the output for the markers. The last one also
 * damages the stream at random, so the writers must cope with values of any type.
 */
#include "subscription/collect/shareable_stream.h"

#include <random>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "subscription/clash/profile_fixture.h"
#include "subscription/collect/client_side.h"
#include "subscription/links/list.h"
#include "subscription/subscription_fixture.h"
#include "subscription/xray/outbounds.h"
#include "support/json.h"

namespace subscription {
namespace {

using test::Json;
using test::Written;
using testing::HasSubstr;
using testing::Not;

// The last case keeps a certificate because its usage is "verify" and it has no key: clients need
// that authority to check the server. Certificates of the server itself are among the secrets
// planted further below.
TEST(ShareableStreamTest, DescribesTheStreamAsTheCoreRunsIt) {
  // Each pair holds the stored stream and what clients get. WebSocket loses "h2" from its ALPN
  // list, while gRPC keeps it. If xhttpSettings has an "extra" object, its values replace those
  // beside it: "xPaddingKey" disappears and "xPaddingBytes" moves up, but "path" is still taken
  // from outside. The old name "sessionKey" becomes "sessionIDKey" in either place.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"network": "ws", "tlsSettings": {"alpn": ["h2", "http/1.1"]}})",
       R"({"network": "ws", "tlsSettings": {"alpn": ["http/1.1"]}})"},
      {R"({"network": "grpc", "tlsSettings": {"alpn": ["h2", "http/1.1"]}})",
       R"({"network": "grpc", "tlsSettings": {"alpn": ["h2", "http/1.1"]}})"},
      {R"({"security": "reality", "finalmask": {"tcp": [{"type": "sudoku"}, {"type": "fragment"}]}})",
       R"({"security": "reality", "finalmask": {"tcp": [{"type": "fragment"}]}})"},
      {R"({"finalmask": {"tcp": [{"type": "xmc"}, {"type": "sudoku"}],
                         "udp": [{"type": "noise", "settings": {"noise": [{"rand": "1-9", "packet": []}]}}]}})",
       R"({"finalmask": {"tcp": [{"type": "sudoku"}],
                         "udp": [{"type": "noise", "settings": {"noise": [{"rand": "1-9"}]}}]}})"},
      {R"({"xhttpSettings": {"sessionKey": "k"}})", R"({"xhttpSettings": {"sessionIDKey": "k"}})"},
      {R"({"xhttpSettings": {"path": "/", "xPaddingKey": "unread",
                             "extra": {"path": "/unread", "xPaddingBytes": "9", "sessionKey": "k"}}})",
       R"({"xhttpSettings": {"path": "/", "xPaddingBytes": "9", "sessionIDKey": "k"}})"},
      // What goes up for the server comes down for its clients.
      {R"({"kcpSettings": {"uplinkCapacity": 50, "downlinkCapacity": 100}})",
       R"({"kcpSettings": {"uplinkCapacity": 100, "downlinkCapacity": 50}})"},
      {R"({"finalmask": {"quicParams": {"brutalUp": "9 mbps", "brutalDown": "1 mbps"}}})",
       R"({"finalmask": {"quicParams": {"brutalUp": "1 mbps", "brutalDown": "9 mbps"}}})"},
      {R"({"finalmask": {"quicParams": {"brutalUp": "9 mbps", "congestion": "force-brutal"}}})",
       R"({"finalmask": {"quicParams": {"brutalDown": "9 mbps"}}})"},
      // This is the public key of the private one, whatever somebody has typed beside it.
      {R"({"realitySettings": {"privateKey": "CFHjWcTbZ0NHVapF_KWlq45mVakzRtXU8Y-fk55MI1A",
                               "settings": {"publicKey": "another"}}})",
       R"({"realitySettings": {"settings": {"publicKey": "sqKn4SSQU-U6H47R0dFtjCaMASz5_LGqH4qH97WAdUI"}}})"},
      {R"({"tlsSettings": {"certificates": [{"usage": "verify", "certificate": ["authority"]}]}})",
       R"({"tlsSettings": {"certificates": [{"usage": "verify", "certificate": ["authority"]}]}})"},
  };
  for (const auto& [stored, shared] : cases)
    EXPECT_EQ(Written(ShareableStream(Json(stored).as_object())), Written(shared));
}

// It has the server's secrets in each place that some format passes on whole.
constexpr const char* secretiveStream = R"({
  "network": "xhttp", "security": "tls",
  "tlsSettings": {"serverName": "a.org", "alpn": ["h2"], "echServerKeys": "SECRET", "cipherSuites": "c",
                  "certificates": [{"certificate": ["SECRET"], "key": ["SECRET"]}],
                  "settings": {"fingerprint": "chrome", "pinnedPeerCertSha256": ["ab"], "echConfigList": "e"}},
  "realitySettings": {"privateKey": "SECRET", "target": "SECRET", "serverNames": ["a.org"], "shortIds": ["ab"],
                      "settings": {"publicKey": "hSDwCYkwp1R0i33ctD73Wg2_Og0mOBr066SpjqqbTmo", "spiderX": "/?a"}},
  "xhttpSettings": {"path": "/shared", "headers": {"Host": "h", "A": "a"}, "uplinkChunkSize": 1,
                    "xmux": {"maxConcurrency": 1, "hKeepAlivePeriod": 1},
                    "downloadSettings": {"realitySettings": {"PrivateKey": "SECRET", "mldsa65Seed": "SECRET"},
                                         "tlsSettings": {"masterKeyLog": "SECRET"}}},
  "tcpSettings": {"header": {"type": "http", "request": {"path": ["/"], "headers": {"Host": ["h"]}}}},
  "wsSettings": {"path": "/", "headers": {"Host": "h"}}, "grpcSettings": {"serviceName": "s", "multiMode": true},
  "kcpSettings": {"mtu": 1350, "header": {"type": "utp"}},
  "hysteriaSettings": {"auth": "SECRET", "udpIdleTimeout": 60,
                       "finalmask": {"udp": [{"type": "filter", "settings": {"allow": "SERVER ONLY"}}]}},
  "finalmask": {"tcp": [{"type": "fragment", "settings": {"lengths": ["1-2"]}}],
                "quicParams": {"udpHop": {"ports": "1-2", "interval": 5}},
                "udp": [{"type": "salamander", "settings": {"password": "mask", "packetSize": "1-2"}},
                        {"type": "realm", "settings": {"tlsConfig": {"certificates": [{"keyFile": "SECRET"}]}}}]}})";

// Returns the links, with VMess decoded, and the Xray outbounds.
std::string linksAndOutbounds(const Entry& entry) {
  Names names;
  std::string text;
  // A VMess link is Base64 after its 8 characters of scheme, so a marker inside would go unnoticed
  // without decoding. Other links are percent-decoded for the same reason, as "SERVER ONLY" has a
  // space.
  for (const std::string& link : GetLink(entry, names))
    text += link.starts_with("vmess://") ? Base64Decode(link.substr(8)).value() : UrlDecode(link);
  const ClientTls own = TlsOf(entry, RealityNames::Random);
  // An endpoint for which no outbound can be made adds only an empty object to the text.
  for (const Endpoint& endpoint : entry.Endpoints)
    text += WrittenJson(
        ProxyOutbound(entry, endpoint, ClientStream(entry, {}), own, {}).value_or(json::object()));
  return text;
}

class StoredSecretsTest : public test::SubscriptionTest {};

TEST_P(StoredSecretsTest, NoneReachesAClient) {
  AddClient({.Email = "ann"}, {AddInbound({.Protocol = "vless"})});
  // Writes the row directly, so the secrets are stored just as they stand above. The stream sits
  // between single quotes in the SQL and must not contain one itself.
  Execute(fmt::format("UPDATE inbounds SET stream_settings = '{}'", secretiveStream));
  // The expected "/shared" proves that something was written for the protocol; without it, empty
  // output would pass as free of secrets.
  for (const char* protocol : {"vless", "vmess", "hysteria"}) {
    Execute(fmt::format("UPDATE inbounds SET protocol = '{}'", protocol));
    EXPECT_THAT(
        linksAndOutbounds(Collect().Entries.at(0)),
        testing::AllOf(HasSubstr("/shared"), Not(HasSubstr("SECRET")), Not(HasSubstr("SERVER ONLY"))));
  }
}

TEST_ON_SQLITE(StoredSecretsTest);

// Appends the value itself and then everything nested in it. The pointers hold only until the tree
// is changed.
void listValues(json::value& value, std::vector<json::value*>& all) {
  all.push_back(&value);
  if (value.is_array())
    for (json::value& element : value.get_array()) listValues(element, all);
  if (value.is_object())
    for (auto& member : value.get_object()) listValues(member.value(), all);
}

// Replaces a few values inside the object by others of any type.
json::object mutated(json::object object, std::mt19937& random) {
  // Parsed once and reused. It includes the largest unsigned 64-bit number, which does not fit a
  // signed one, and texts that look like the start of JSON or a broken range.
  static const json::array junk =
      Json(
          R"([null, true, 0, -1, 1.5, 1e300, 18446744073709551615, "", "[", "1-2-3", "a\nb", [], [null], [[]], {}])")
          .as_array();
  // Makes 0 to 5 replacements, so some objects stay as they are. The object needs at least one
  // member, or the remainder below would divide by zero.
  for (int count = random() % 6; count > 0; --count) {
    // Listed anew each time, because a replacement can destroy nested values that older pointers
    // led to. Only values are exchanged, so the top-level names remain.
    std::vector<json::value*> all;
    for (auto& member : object) listValues(member.value(), all);
    *all[random() % all.size()] = junk[random() % junk.size()];
  }
  return object;
}

class MutatedStreamTest : public test::ClashProfileTest {};

TEST_P(MutatedStreamTest, NoWriterThrowsLeaksOrSpoilsItsDocument) {
  const json::object endpoint =
      Json(R"({"isHost": true, "dest": "[::1]", "port": 1, "forceTls": "same", "sni": "s",
      "alpn": ["h2"], "pinnedPeerCertSha256": ["ab"], "path": "/", "muxParams": "{}", "sockoptParams": "{}"})")
          .as_object();
  const json::object seed = Json(secretiveStream).as_object();
  // The fixed seed gives the same 1000 rounds in each run, so a failure can be repeated. Plain
  // remainders keep it so across standard libraries, whose distributions may differ.
  std::mt19937 random(1);
  const auto oneOf = [&](std::initializer_list<const char*> names) {
    // An initializer_list has no index operator. Returning the pointer is fine, since it leads to
    // a string literal and not into the list.
    return names.begin()[random() % names.size()];
  };
  Content content;
  for (int round = 0; round < 1000; ++round) {
    json::object stream = seed;
    // Network and security are chosen before the mutation, so they too can turn into junk.
    stream["network"] = oneOf({"tcp", "ws", "grpc", "kcp", "xhttp"});
    stream["security"] = oneOf({"none", "tls", "reality"});
    stream = mutated(std::move(stream), random);
    json::object host = mutated(endpoint, random);
    // Set after the host was mutated, so this member is always the text of a JSON object, though
    // its contents may be junk.
    host["finalMask"] =
        CompactJson(mutated(Json(R"({"udp": [{"type": "udphop"}], "tcp": []})").as_object(), random));

    // The inbound's own password is a marker as well, while the client below has credentials of
    // its own that may appear.
    InboundView view{
        .Row = {.Port = 443, .Protocol = oneOf({"vless", "vmess", "trojan", "shadowsocks", "hysteria"})},
        .Settings = Json(R"({"method": "aes-128-gcm", "password": "SECRET"})"),
        .Stream = ShareableStream(stream),
        .Network = std::string(FindText(stream, "network")),
        .Security = std::string(FindText(stream, "security"))};
    // The entries are kept, so that after the loop all 1000 go into a single Clash profile, where
    // one bad entry could spoil the whole document.
    content.Entries.push_back({.Inbound = std::make_shared<InboundView>(std::move(view)),
                               .Client = {.ID = "id", .Password = "pw", .Auth = "auth"},
                               .Endpoints = {ExternalProxyToEndpoint(host)}});
    ASSERT_THAT(linksAndOutbounds(content.Entries.back()), Not(HasSubstr("SECRET")));
  }
  const json::value profile = Profile(std::move(content));
  // Many damaged entries may be left out, but more than 150 must survive; otherwise the search for
  // secrets would prove little.
  EXPECT_GT(Elements(profile, "proxies").size(), 150);
  EXPECT_THAT(CompactJson(profile), Not(HasSubstr("SECRET")));
}

TEST_ON_SQLITE(MutatedStreamTest);

}  // namespace
}  // namespace subscription
