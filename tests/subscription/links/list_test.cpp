#include "subscription/links/list.h"

#include <set>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "model/links/forms.h"
#include "model/links/reader.h"
#include "model/protocols.h"
#include "model/stream/transports.h"
#include "subscription/links/sing_box_fixture.h"
#include "support/json.h"

namespace {

using namespace subscription;
using test::Json;
using test::Written;

constexpr const char* uuid = "0A1B2C3D-0000-4000-8000-00000000000F";

// The client "ann" on the inbound "in" at example.org:443.
struct Offer {
  std::string Protocol;
  std::string Stream = "{}";
  std::string Settings = "{}";
  Client Account = {.ID = "id", .Password = "pw", .Auth = "auth", .Enable = true};
  std::string Endpoints = "[]";  // as in "externalProxy"
  bool DisableFlow = false;
  std::vector<net::ServedCertificate> Certificates;
};

Entry entryOf(const Offer& offer) {
  InboundView view{.Settings = Json(offer.Settings),
                   .Stream = Json(offer.Stream),
                   .PublicKey = "pub/key=",
                   .Certificates = offer.Certificates};
  view.Row.Protocol = offer.Protocol;
  view.Row.Remark = "in";
  view.Row.Port = 443;
  view.Row.DisableFlow = offer.DisableFlow;
  view.Network = FindText(view.Stream, "network");
  view.Security = FindText(view.Stream, "security");
  const json::value endpoints = Json(offer.Endpoints);
  for (const json::value& element : endpoints.as_array())
    view.ExternalProxies.push_back(ExternalProxyToEndpoint(element.as_object()));
  Entry entry{.Client = offer.Account, .Endpoints = AdvertisedEndpoints(view, "example.org")};
  entry.Inbound = std::make_shared<const InboundView>(std::move(view));
  entry.Client.Email = "ann";
  return entry;
}

// All parameters of links in the form of a URL. A server may insist on what they say, or leave it to the app.
constexpr std::string_view judged[] = {"address",
                                       "allow_insecure",
                                       "allowInsecure",
                                       "alpn",
                                       "authority",
                                       "congestion_control",
                                       "cs",
                                       "dns",
                                       "ech",
                                       "encryption",
                                       "extra",
                                       "flow",
                                       "fm",
                                       "fp",
                                       "headerType",
                                       "host",
                                       "insecure",
                                       "keepalive",
                                       "maxPacketSize",
                                       "minPacketSize",
                                       "mode",
                                       "mport",
                                       "mtu",
                                       "obfs",
                                       "obfs-password",
                                       "path",
                                       "pbk",
                                       "pcs",
                                       "pinSHA256",
                                       "plugin",
                                       "port",
                                       "pqv",
                                       "presharedkey",
                                       "publickey",
                                       "secret",
                                       "security",
                                       "seed",
                                       "server",
                                       "serviceName",
                                       "sid",
                                       "sni",
                                       "spx",
                                       "support-x25519mlkem768",
                                       "tti",
                                       "type",
                                       "udp_relay_mode",
                                       "vcn",
                                       "x_padding_bytes"};

void expectJudged(const std::string& link) {
  const std::size_t question = link.find('?');
  if (question == link.npos) return;
  for (const std::string& piece : Split(link.substr(0, link.find('#')).substr(question + 1), '&'))
    EXPECT_TRUE(std::ranges::count(judged, piece.substr(0, piece.find('='))))
        << "A new parameter of links: " << piece
        << "\nDoes a change of it make earlier links void? Tell links/agreement.cpp first, and then add it "
           "here";
}

// Returns the links on lines of their own.
std::string linksOf(const Offer& offer) {
  Names names;
  const std::vector<std::string> links = GetLink(entryOf(offer), names);
  std::ranges::for_each(links, expectJudged);
  return Join(links, "\n");
}

void check(std::initializer_list<std::pair<Offer, std::string>> cases) {
  for (const auto& [offer, links] : cases) EXPECT_EQ(linksOf(offer), links) << offer.Stream;
}

// Returns the decoded value of a parameter, or "absent".
std::string parameter(const std::string& link, const std::string& name) {
  for (const std::string& piece : Split(link.substr(0, link.find('#')).substr(link.find('?') + 1), '&'))
    if (piece.starts_with(name + '=')) return UrlDecode(piece.substr(name.size() + 1));
  return "absent";
}

// The server's own secrets all contain "SECRET".
const std::string tls =
    R"("security": "tls", "tlsSettings": {"serverName": "s.example", "alpn": ["h2", 1, "h3"],
    "certificates": [{"certificate": ["SECRET"], "key": ["SECRET"], "keyFile": "/SECRET"}],
    "echServerKeys": "SECRET", "settings": {"fingerprint": "chrome", "echConfigList": ""}})";
const std::string reality = R"("security": "reality", "realitySettings": {"privateKey": "SECRET",
    "mldsa65Seed": "SECRET", "target": "SECRET:443", "serverNames": ["r.example"], "shortIds": ["ab"],
    "settings": {"publicKey": "pbk", "fingerprint": "safari", "mldsa65Verify": "pq", "spiderX": "/s?x=1"}})";
const Client vision{.ID = uuid, .Password = "pw", .Flow = "vision", .SubID = "sub"};
const std::string spider = "%2F" + Sha256Hex("/s?x=1|sub").substr(0, 15) + "%3Fx%3D1";

std::string over(const std::string& network, const std::string& members = R"("security": "none")") {
  return fmt::format(R"({{"network": "{}", {}}})", network, members);
}

TEST(ShareLinksTest, Vless) {
  const std::string start = fmt::format("vless://{}@example.org:443?", uuid);
  check({
      {{"vless"}, "vless://id@example.org:443?encryption=none&security=none&type=#in-ann"},
      {{"vless", over("tcp", reality), "{}", vision},
       start +
           "encryption=none&flow=vision&fp=safari&pbk=pbk&pqv=pq&security=reality&sid=ab&sni=r.example&spx=" +
           spider + "&support-x25519mlkem768=true&type=tcp#in-ann"},
      {{"vless", over("tcp", tls), "{}", vision, "[]", true},
       start + "alpn=h2%2Ch3&encryption=none&fp=chrome&security=tls&sni=s.example&type=tcp#in-ann"},
      {{"vless", over("ws", tls), "{}", vision},
       start +
           "alpn=http%2F1.1&encryption=none&fp=chrome&host=&path=&security=tls&sni=s.example&type=ws#in-ann"},
      {{"vless", over("xhttp"), R"({"encryption": "mlkem.a", "decryption": "SECRET"})", vision},
       start + "encryption=mlkem.a&flow=vision&security=none&type=xhttp#in-ann"},
      {{"vless", over("tcp"), "{}", {.ID = "a#b@c"}},
       "vless://a%23b%40c@example.org:443?encryption=none&security=none&type=tcp#in-ann"},
      {{"vless", over("tcp", R"("security": "tls", "tlsSettings": {"maxVersion": "1.2"})"), "{}", vision},
       start + "encryption=none&security=tls&type=tcp#in-ann"},
      {{"vless", over("ws", reality)}, ""},
      {{"vless", over("xdrive")}, ""},
      {{"masque"}, ""},
  });
}

TEST(ShareLinksTest, TrojanAndItsTransports) {
  const auto link = [](const char* query) {
    return fmt::format("trojan://pw@example.org:443?{}#in-ann", query);
  };
  check({
      {{"trojan", over("tcp", reality), "{}", vision},
       "trojan://"
       "pw@example.org:443?flow=vision&fp=safari&pbk=pbk&pqv=pq&security=reality&sid=ab&sni=r.example&"
       "spx=" +
           spider + "&type=tcp#in-ann"},
      {{"trojan", over("tcp", tls), "{}", vision},
       link("alpn=h2%2Ch3&fp=chrome&security=tls&sni=s.example&type=tcp")},
      {{"trojan", over("tcp", R"("security": "tls", "tlsSettings": {"serverName": "", "cipherSuites": "A:B",
           "settings": {"fingerprint": "", "verifyPeerCertByName": " v ", "echConfigList": "e",
                        "pinnedPeerCertSha256": ["", "AB:CD"]}})")},
       link("cs=A%3AB&ech=e&fp=unsafe&pcs=AB%3ACD&security=tls&sni=&type=tcp&vcn=v")},
      {{"trojan", over("tcp", R"("security": "tls", "tlsSettings": {
           "settings": {"fingerprint": "android", "echConfigList": "e"}})")},
       link("ech=e&fp=chrome&security=tls&type=tcp")},
      {{"trojan", over("ws", R"("wsSettings": {"path": "/a b", "headers": {"hOst": ["h", "i"]}})")},
       link("host=h&path=%2Fa%20b&security=none&type=ws")},
      {{"trojan", over("httpupgrade", R"("httpupgradeSettings": {"host": "h", "headers": {"Host": "i"}})")},
       link("host=h&path=&security=none&type=httpupgrade")},
      {{"trojan", over("tcp", R"("tcpSettings": {"header": {"type": "http",
           "request": {"path": ["/a", "/b"], "headers": {"Host": "q"}}, "response": {"headers": {"Host": "r"}}}})")},
       link("headerType=http&host=r&path=%2Fa&security=none&type=tcp")},
      {{"trojan", over("grpc", R"("grpcSettings": {"serviceName": "s", "multiMode": true})")},
       link("authority=&mode=multi&security=none&serviceName=s&type=grpc")},
      {{"trojan",
        over("kcp", R"("kcpSettings": {"header": {"type": "utp"}, "seed": "s", "mtu": 1350.5, "tti": 0})")},
       link("headerType=utp&mtu=1350&security=none&seed=s&type=kcp")},
  });
}

TEST(ShareLinksTest, Shadowsocks) {
  const std::string legacy = R"({"method": "aes-256-gcm", "password": "SECRET"})";
  const std::string start = "ss://YWVzLTI1Ni1nY206cHc@";
  check({
      {{"shadowsocks", over("tcp"), R"({"method": "2022-m", "password": "a+b="})", {.Password = "c/d e"}},
       "ss://2022-m:a%2Bb%3D:c%2Fd%20e@example.org:443?type=tcp#in-ann"},
      {{"shadowsocks", over("tcp", tls), legacy},
       start + "example.org:443?alpn=h2%2Ch3&fp=chrome&security=tls&sni=s.example&type=tcp#in-ann"},
      {{"shadowsocks",
        over("tcp", R"("tcpSettings": {"header": {"type": "http", "request": {"headers": {"Host": "h"}}}})"),
        legacy},
       start + "example.org:443?plugin=obfs-local%3Bobfs%3Dhttp%3Bobfs-host%3Dh#in-ann"},
      {{"shadowsocks",  // the plugin would ask for another path, and the server or a fallback refuse it
        over("tcp", R"("tcpSettings": {"header": {"type": "http", "request": {"path": ["/a"]}}})"), legacy},
       start + "example.org:443?headerType=http&host=&path=%2Fa&type=tcp#in-ann"},
      {{"shadowsocks",
        over("tcp"),
        legacy,
        {.Password = "pw"},
        R"([{"dest": "a", "port": 1, "forceTls": "same"}])"},
       start + "a:1?security=none&type=tcp#in-ann"},
  });
}

TEST(ShareLinksTest, Vmess) {
  const auto link = [](const std::string& members) {
    json::object object = Json(R"({"v": "2", "ps": "in-ann", "add": "example.org", "port": 443, "id": "id",
                                   "scy": "auto", "tls": "", "type": "none"})")
                              .as_object();
    const json::value more = Json("{" + members + "}");
    for (const auto& member : more.as_object()) object[member.key()] = member.value();
    return "vmess://" + Base64Encode(Written(object));
  };
  check({
      {{"vmess", over("ws", R"("wsSettings": {"path": "/<&>"})"), "{}", {.ID = "id", .Security = "zero"}},
       "vmess://" +
           Base64Encode("{\n  \"add\": \"example.org\",\n  \"host\": \"\",\n  \"id\": \"id\",\n"
                        "  \"net\": \"ws\",\n  \"path\": \"/\\u003c\\u0026\\u003e\",\n  \"port\": 443,\n"
                        "  \"ps\": \"in-ann\",\n  \"scy\": \"auto\",\n  \"tls\": \"\",\n"
                        "  \"type\": \"none\",\n  \"v\": \"2\"\n}")},
      {{"vmess", over("tcp", tls)},
       link(
           R"("net": "tcp", "type": "", "tls": "tls", "sni": "s.example", "alpn": "h2,h3", "fp": "chrome",
               "scy": "aes-128-gcm")")},
      {{"vmess", over("tcp", reality)}, ""},
      {{"vmess", over("grpc", R"("grpcSettings": {"serviceName": "s", "multiMode": true})")},
       link(R"("net": "grpc", "type": "multi", "path": "s", "authority": "")")},
      {{"vmess", over("kcp", R"("kcpSettings": {"seed": "s", "header": {"type": "none"}, "tti": 20})")},
       link(R"("net": "kcp", "path": "s", "tti": 20)")},
      {{"vmess",
        over("xhttp", R"("xhttpSettings": {"mode": "m", "xPaddingBytes": "1-2", "xmux": {"a": 1}})")},
       link(R"("net": "xhttp", "path": "", "host": "", "mode": "m", "x_padding_bytes": "1-2",
               "xPaddingBytes": "1-2", "xmux": {"a": 1})")},
      {{"vmess",
        over("ws", tls),
        "{}",
        {.ID = "id"},
        R"([{"dest": "[::1]", "port": 80, "forceTls": "none", "path": "/p", "serverDescription": "d", "remark": "x"},
            {"dest": "b", "port": 1, "forceTls": "same", "sni": "n", "hostHeader": "h"}])"},
       link(
           R"("net": "ws", "add": "::1", "port": 80, "tls": "none", "host": "", "path": "/p", "ps": "in-x-ann",
               "serverDescription": "d")") +
           "\n" +
           link(R"("net": "ws", "add": "b", "port": 1, "tls": "tls", "host": "h", "path": "", "sni": "n",
               "alpn": "http/1.1", "fp": "chrome", "scy": "aes-128-gcm")")},
  });
}

TEST(ShareLinksTest, EndpointsOverrideWithoutLeakingIntoTheNext) {
  const std::string pin = Base64Encode(std::string(32, '\xAB'));
  check({
      {{"trojan", over("ws", tls), "{}", vision,
        R"([{"dest": "[::1]", "port": 1, "forceTls": "same", "sni": "n", "alpn": ["h2"], "hostHeader": "h",
             "allowInsecure": true, "remark": "a b", "serverDescription": "~~~", "pinnedPeerCertSha256": [")" +
            pin +
            R"("]}, {"dest": "::2", "port": "2", "forceTls": "none", "sni": "n", "allowInsecure": true}])"},
       "trojan://pw@[::1]:1?allowInsecure=1&alpn=http%2F1.1&fp=chrome&host=h&path=&pcs=" +
           HexEncode(std::string(32, '\xAB')) +
           "&security=tls&sni=n&type=ws#in-a%20b-ann?serverDescription=fn5+\n"
           "trojan://pw@[::2]:0?host=&path=&security=none&type=ws#in-ann"},
      {{"vless", over("tcp", reality), "{}", vision,
        R"([{"dest": "a", "port": 1, "forceTls": "tls", "cipherSuites": "C", "path": "/p", "vlessRoute": " 256 "}])"},
       "vless://"
       "0a1b2c3d-0000-0100-8000-00000000000f@a:1?cs=C&encryption=none&flow=vision&fp=unsafe&security=tls&"
       "type=tcp#in-ann"},
  });

  const auto links = Split(linksOf({"vless", over("tcp", reality), "{}", vision, R"([
      {"dest": "a", "port": 1, "forceTls": "same", "isHost": true, "sni": "n", "fingerprint": "android",
       "mihomoX25519": true},
      {"dest": "b", "port": 1, "sni": "n", "vlessRoute": "65536"}])"}),
                           '\n');
  EXPECT_EQ(parameter(links.at(0), "sni"), "n");
  EXPECT_EQ(parameter(links.at(0), "fp"), "chrome") << "Android has no TLS 1.3";
  EXPECT_EQ(parameter(links.at(0), "support-x25519mlkem768"), "absent");
  EXPECT_EQ(parameter(links.at(1), "sni"), "r.example");
  EXPECT_EQ(parameter(links.at(1), "pbk"), "pbk") << "a missing forceTls changes nothing";
  EXPECT_THAT(links.at(1), testing::HasSubstr(uuid));
}

TEST(ShareLinksTest, NoAppIsSentToASecurityThatItDoesNotKnow) {
  for (const char* protocol : {"vless", "vmess", "trojan", "shadowsocks"})
    EXPECT_EQ(linksOf({protocol, R"({"network": "tcp", "security": "of a later core"})"}), "") << protocol;
}

TEST(ShareLinksTest, AppsThatKnowNoPinsAcceptACertificateThatSignsItself) {
  const std::string tls = R"("security": "tls")";
  const std::vector<net::ServedCertificate> own{{.Sha256 = std::string(64, 'a')}};
  const std::string pin = own.front().Sha256;
  check({
      {{"trojan", over("tcp", tls), "{}", vision, "[]", false, own},
       "trojan://pw@example.org:443?allowInsecure=1&pcs=" + pin + "&security=tls&type=tcp#in-ann"},
      {{"hysteria", over("hysteria", tls), "{}", {.Auth = "a"}, "[]", false, own},
       "hysteria2://a@example.org:443?insecure=1&pinSHA256=" + pin + "&security=tls#in-ann"},
  });
  const std::string vmess = linksOf({"vmess", over("ws", tls), "{}", vision, "[]", false, own});
  EXPECT_EQ(FindText(VmessLinkMembers(vmess).value(), "insecure"), "1");
  EXPECT_EQ(FindText(VmessLinkMembers(vmess).value(), "pcs"), pin);
}

TEST(ShareLinksTest, TheFlowThatSingBoxRefusesIsItsPlainForm) {
  const Client client{.ID = uuid, .Flow = "xtls-rprx-vision-udp443"};
  EXPECT_EQ(parameter(linksOf({"vless", over("tcp", reality), "{}", client}), "flow"), "xtls-rprx-vision");
}

TEST(ShareLinksTest, RealityDrawsItsServerNameForEachFetch) {
  const Offer offer{"vless",
                    over("tcp", R"("security": "reality", "realitySettings": {"serverNames": ["a", "b"]})")};
  std::set<std::string> names;
  for (int i = 0; i < 64; ++i) names.insert(parameter(linksOf(offer), "sni"));
  EXPECT_THAT(names, testing::ElementsAre("a", "b"));
  EXPECT_EQ(parameter(linksOf(offer), "spx"), "/" + Sha256Hex("|ann").substr(0, 15));
}

TEST(ShareLinksTest, ExtraHoldsTheXhttpOptionsThatClientsNeed) {
  const std::pair<std::string, const char*> cases[] = {
      {R"({"scMaxEachPostBytes": "1000000", "scMinPostsIntervalMs": 10, "uplinkChunkSize": 0, "xmux": {},
           "headers": {"Host": "h"}, "xPaddingKey": "k", "scMaxBufferedPosts": 5})",
       "absent"},
      {R"({"sessionPlacement": "old", "sessionIDPlacement": "new", "sessionKey": "k", "uplinkChunkSize": 1024.0})",
       R"({"sessionIDKey":"k","sessionIDPlacement":"new","sessionKey":"k","sessionPlacement":"new",)"
       R"("uplinkChunkSize":1024})"},
      {R"({"xPaddingObfsMode": true, "xPaddingKey": "<", "noGRPCHeader": true, "headers": {"host": "h", "X": "y"}})",
       R"({"headers":{"X":"y"},"noGRPCHeader":true,"xPaddingKey":"\u003c","xPaddingObfsMode":true})"},
      {R"({"downloadSettings": {"port": 1}})", R"({"downloadSettings":{"port":1}})"},
  };
  for (const auto& [settings, extra] : cases)
    EXPECT_EQ(parameter(linksOf({"vless", over("xhttp", R"("xhttpSettings": )" + settings)}), "extra"),
              extra);
}

TEST(ShareLinksTest, FmHoldsTheMasksThatClientsNeed) {
  const struct {
    std::string Own;
    std::string OfEndpoint;
    const char* Fm;
  } cases[] = {
      {R"({"tcp": [{"type": "filter"}], "udp": [], "quicParams": {"a": ""}})", "", "absent"},
      {R"({"tcp": [{"type": "fragment", "x": 1, "settings": {"lengths": ["1-2", "3-4"]}}], "other": 1})",
       "[]", R"({"tcp":[{"settings":{"length":"3-4","lengths":["1-2","3-4"]},"type":"fragment"}]})"},
      {R"({"udp": [{"type": "udphop", "settings": {"a": 1}}, {"type": "noise", "settings": {}}],
           "quicParams": {"own": 1}})",
       R"({"udp": [{"type": "udphop"}, {"type": "sudoku"}], "quicParams": {"added": 1}})",
       R"({"quicParams":{"own":1},"udp":[{"type":"noise"},{"type":"sudoku"},{"type":"udphop"}]})"},
      {R"({"quicParams": {"udpHop": {"ports": "1-2"}}})",
       R"({"quicParams": {"udpHop": {"ports": "3-4"}, "congestion": "bbr"}})",
       R"({"quicParams":{"congestion":"bbr","udpHop":{"ports":"1-2"}}})"},
  };
  for (const auto& [own, ofEndpoint, fm] : cases) {
    const json::array endpoints({json::object{{"dest", "a"}, {"finalMask", ofEndpoint}}});
    const Offer offer{"vless", over("tcp", R"("finalmask": )" + own), "{}", vision, CompactJson(endpoints)};
    EXPECT_EQ(parameter(linksOf(offer), "fm"), fm);
  }

  const std::string link =
      linksOf({"vless", over("kcp", R"("kcpSettings": {"seed": "old"}, "finalmask": {"udp": [
      {"type": "mkcp-legacy", "settings": {"value": "new"}}, {"type": "mkcp-legacy", "settings": {"header": "wechat"}},
      {"type": "mkcp-legacy", "settings": {"header": "xyz"}}]})")});
  EXPECT_EQ(parameter(link, "seed") + ' ' + parameter(link, "headerType"), "new wechat-video");
}

TEST(ShareLinksTest, Hysteria) {
  const auto masks = [](const std::string& salamander) {
    return over("hysteria",
                R"("finalmask": {"udp": [{"type": "salamander"}, {"type": "salamander", "settings": )" +
                    salamander + R"(}], "quicParams": {"udpHop": {"ports": " 1-9 "}}})");
  };
  const std::string hex = HexEncode(std::string(32, '\xAB'));
  check({
      {{"hysteria", over("hysteria", tls), "{}", {.Auth = "a b:c"}},
       "hysteria2://a%20b%3Ac@example.org:443?alpn=h2%2Ch3&fp=chrome&security=tls&sni=s.example#in-ann"},
      {{"hysteria", masks(R"({"password": "p", "packetSize": "0010-20"})"), R"({"version": 1})"},
       "hysteria://"
       "auth@example.org:443?maxPacketSize=20&minPacketSize=10&mport=1-9&obfs=gecko&obfs-password=p&"
       "security=tls#in-ann"},
      {{"hysteria", masks(R"({"password": "p", "packetSize": "1-2049"})")},
       "hysteria2://auth@example.org:443?mport=1-9&obfs=salamander&obfs-password=p&security=tls#in-ann"},
      {{"hysteria",
        over("hysteria", R"("tlsSettings": {"cipherSuites": "C", "settings": {"pinnedPeerCertSha256": [")" +
                             Base64Encode(std::string(32, '\xAB')) + R"("]}})"),
        "{}",
        {.Auth = "auth"},
        R"([{"dest": "a", "port": 1, "allowInsecure": true, "pinnedPeerCertSha256": [" x "]}, {"dest": "no port"},
            {"port": 3}, {"dest": "b", "port": 2, "sni": "cdn", "serverDescription": "d"}])"},
       "hysteria2://auth@a:1?insecure=1&pinSHA256=x&security=tls#in-ann\n"
       "hysteria2://auth@b:2?pinSHA256=" +
           hex + "&security=tls&sni=cdn#in-ann?serverDescription=ZA=="},
      {{"hysteria", over("hysteria", R"("finalmask": {"udp": [{"type": "sudoku"}]})")}, ""},
  });
}

TEST(ShareLinksTest, EveryProtocolWithClientsHasOneExceptMasque) {
  const Client ann{.ID = uuid,
                   .Password = "p",
                   .Auth = "a",
                   .PrivateKey = "k",
                   .AllowedIPs = {"10.0.0.2/32"},
                   .Secret = "ee00",
                   .Enable = true};
  const std::string settings = R"({"method": "aes-256-gcm", "server": {"publicKey": "P"}})";
  const json::value pages = Json(ReadFile(PROTOCOLS_OF_THE_PAGES).value());
  for (const std::string& protocol : ProtocolsWhere([](auto& one) { return one.HasClients(); })) {
    const std::string link = linksOf({protocol, "{}", settings, ann});
    EXPECT_EQ(link.empty(), protocol == "masque") << protocol;
    EXPECT_TRUE(link.empty() || FindMember(At(At(pages, protocol), "link"), link.substr(0, link.find(':'))))
        << PROTOCOLS_OF_THE_PAGES << " has no name for links of " << protocol;
  }
  for (const std::string& protocol :
       ProtocolsWhere([](auto& one) { return one.HasClients() && one.OwnServer.empty(); }))
    EXPECT_TRUE(protocol == "masque" || ParseLink(linksOf({protocol, "{}", settings, ann})))
        << "model/links/reader.cpp makes no outbound of its links: " << protocol;
}

TEST(ShareLinksTest, ObfuscationThatALinkCannotExpressIsLoggedOnce) {
  const Offer offer{"hysteria", over("hysteria", R"("finalmask": {"udp": [{"type": "salamander",
      "settings": {"z": 1, "password": "p", "packetSize": "1-2", "a": 1}}]})")};
  EXPECT_EQ(linksOf(offer), linksOf(offer));
  EXPECT_THAT(
      logger::GetLogs(100, "warning"),
      testing::Contains(testing::HasSubstr("inbound 0: salamander settings [a z] cannot be")).Times(1));
}

TEST(ShareLinksTest, TuicAndMtproto) {
  const Client client{.ID = " AB ", .Password = "p:w", .Secret = "ee00", .Enable = true};
  const std::string settings =
      R"({"private_key": "SECRET", "server": {"congestion_control": "cubic", "sni": "s"}})";
  const std::string endpoints =
      R"([{"dest": "[::1]", "port": 1, "sni": "n", "alpn": "h3", "allowInsecure": true}, {"dest": "b"}])";
  check({
      {{"tuic", "{}", settings, client},
       "tuic://ab:p%3Aw@example.org:443?allow_insecure=0&alpn=h3%2Cspdy%2F3.1&congestion_control=cubic&sni=s&"
       "udp_relay_mode=native#in-ann"},
      {{"tuic", "{}", "{}", client, endpoints},
       "tuic://"
       "ab:p%3Aw@[::1]:1?allow_insecure=1&alpn=h3&congestion_control=bbr&sni=n&udp_relay_mode=native#in-ann"},
      {{"tuic", "{}", "{}", client, "[]", false, {{.Sha256 = "pin"}}},
       "tuic://ab:p%3Aw@example.org:443?allow_insecure=1&alpn=h3%2Cspdy%2F3.1&congestion_control=bbr&"
       "udp_relay_mode=native#in-ann"},
      {{"tuic", "{}", "{}", {.ID = "a", .Password = "p", .Enable = false}},
       "tuic://a:p@example.org:443?allow_insecure=0&alpn=h3%2Cspdy%2F3.1&congestion_control=bbr&"
       "udp_relay_mode=native#in-ann"},
      {{"tuic", "{}", "{}", {.ID = "a", .Enable = true}}, ""},
      {{"tuic", "{}", R"({"alpn": 1})", client}, ""},
      {{"mtproto", "{}", "{}", client, endpoints},
       "tg://proxy?port=1&secret=ee00&server=%3A%3A1\ntg://proxy?port=0&secret=ee00&server=b"},
      {{"mtproto"}, ""},
  });
}

Client peer(const char* keepAlive) {
  return {.PrivateKey = "k+/=",
          .AllowedIPs = {"10.0.0.2/32", "fd00::2/128"},
          .PreSharedKey = "psk",
          .KeepAlive = KeepAliveValue{keepAlive}};
}

TEST(ShareLinksTest, Wireguard) {
  const std::string start =
      "wireguard://k%2B%2F%3D@example.org:443?address=10.0.0.2%2F32%2Cfd00%3A%3A2%2F128&";
  check({
      {{"wireguard", "{}", R"({"secretKey": "SECRET", "mtu": 1420, "dns": "1.1.1.1"})", peer("25")},
       start + "dns=1.1.1.1&keepalive=25&mtu=1420&presharedkey=psk&publickey=pub%2Fkey%3D#in-ann"},
      {{"wireguard", "{}", "{}", peer("20-30")}, start + "presharedkey=psk&publickey=pub%2Fkey%3D#in-ann"},
      {{"wireguard"}, ""},
      {{"wireguard", R"({"finalmask": {"udp": [{"type": "salamander"}]}})", "{}", peer("25")}, ""},
  });
}

TEST(ShareLinksTest, AmneziaWG) {
  const auto link = [](const char* file) { return "vpn://" + Base64Encode(file, Base64::UrlUnpadded); };
  const std::string full = R"({"server": {"privateKey": "SECRET", "publicKey": "P", "secondaryDns": "9.9.9.9",
      "jc": 3, "jmin": 4, "jmax": 5, "s1": 6, "s2": 7, "s3": 8, "s4": 60, "h1": " ", "h2": "10-20", "i2": "<r 2>",
      "headerProtectionKey": "K", "rekeyTimeout": "3-6", "maxHandshakeAttempts": "9", "disableCookies": true}})";
  check({
      {{"amneziawg", "{}", full, peer("20-30"),
        R"([{"dest": "a", "port": 1, "remark": "x\nPostUp = reboot"}, {"dest": "::1", "port": 2}])"},
       link(
           "[Interface]\nPrivateKey = k+/=\nAddress = 10.0.0.2/32, fd00::2/128\nDNS = 9.9.9.9\nMTU = 1360\n"
           "Jc = 3\nJmin = 4\nJmax = 5\nS1 = 6\nS2 = 7\nS3 = 8\nS4 = 60\nH1 = 1\nH2 = 10-20\nH3 = 3\nH4 = 4\n"
           "I2 = <r 2>\nHeaderProtectionKey = K\nRekeyTimeout = 3-6\nMaxHandshakeAttempts = "
           "9\nDisableCookies = on\n"
           "\n# in-ann\n[Peer]\nPublicKey = P\nPresharedKey = psk\nAllowedIPs = 0.0.0.0/0, ::/0\n"
           "Endpoint = [::1]:2\nPersistentKeepalive = 20-30")},
      {{"amneziawg",
        "{}",
        R"({"server": {"s4": -5}})",
        {.PrivateKey = "k", .KeepAlive = KeepAliveValue{"30-20"}}},
       link(
           "[Interface]\nPrivateKey = k\nAddress = \nMTU = 1420\nJc = 0\nJmin = 0\nJmax = 0\nS1 = 0\nS2 = 0\n"
           "H1 = 1\nH2 = 2\nH3 = 3\nH4 = 4\n\n# in-ann\n[Peer]\nPublicKey = \nAllowedIPs = 0.0.0.0/0, ::/0\n"
           "Endpoint = example.org:443")},
      {{"amneziawg",
        "{}",
        R"({"server": {"publicKey": "P", "primaryDns": "9.9.9.9", "mtu": 1300, "jmin": 4,
                                          "h2": "2", "rekeyTimeout": "5"}})",
        {.PrivateKey = "k", .AllowedIPs = {"10.0.0.2/32"}}},
       link(
           "[Interface]\nPrivateKey = k\nAddress = 10.0.0.2/32\nDNS = 9.9.9.9\nMTU = 1300\nJc = 0\nJmin = 4\n"
           "Jmax = 0\nS1 = 0\nS2 = 0\nH1 = 1\nH2 = 2\nH3 = 3\nH4 = 4\nRekeyTimeout = 5\n\n# in-ann\n[Peer]\n"
           "PublicKey = P\nAllowedIPs = 0.0.0.0/0, ::/0\nEndpoint = example.org:443") +
           "\nwireguard://k@example.org:443?address=10.0.0.2%2F32&dns=9.9.9.9&mtu=1300&publickey=P#in-ann"},
      {{"amneziawg", "{}", "{}", peer("1")}, ""},
      {{"amneziawg", "{}", full}, ""},
  });
}

// What apps on sing-box can speak at all, they must be able to read.
TEST(ShareLinksTest, AppsOnSingBoxReadAllThatTheyCanSpeak) {
  const std::string plain = R"({"method": "aes-256-gcm"})";
  for (const char* protocol : {"vless", "vmess", "trojan"})
    for (const char* network : {"tcp", "ws", "grpc", "httpupgrade"})
      for (const std::string& security : {std::string(R"("security": "none")"), tls}) {
        const std::string link = linksOf({protocol, over(network, security)});
        const auto read = test::ReadAsSingBox(link);
        EXPECT_TRUE(read) << link << ": " << read.error().Text;
      }
  for (const Offer& offer : std::vector<Offer>{
           {"vless", over("tcp", reality), "{}", {.ID = "id", .Flow = "xtls-rprx-vision"}},
           {"vless",
            over("tcp", R"("security": "tls", "tlsSettings": {"settings": {"fingerprint": "android"}})"),
            "{}",
            {.ID = "id", .Flow = "xtls-rprx-vision"}},
           {"trojan", over("grpc", reality)},
           {"shadowsocks", over("tcp"), plain},
           {"hysteria", over("hysteria", tls)},
           {"tuic"},
           {"wireguard", "{}", "{}", peer("25")}}) {
    const std::string link = linksOf(offer);
    const auto read = test::ReadAsSingBox(link);
    EXPECT_TRUE(read) << link << ": " << read.error().Text;
  }
}

TEST(ShareLinksTest, AwkwardValuesAreReadBackUnchanged) {
  const std::string odd = "a b+c%41&d=e;f#g?h@i:j/ü";
  const Client client{.ID = odd, .Password = odd, .Auth = odd, .PrivateKey = odd, .PreSharedKey = odd};
  const std::string ws = over("ws", fmt::format(R"({}, "wsSettings": {{"path": "{}"}})", tls, odd));
  const std::string xhttp =
      over("xhttp", fmt::format(R"({}, "xhttpSettings": {{"seqKey": "{}"}})", tls, odd));
  const std::string kcp = over("kcp", fmt::format(R"("kcpSettings": {{"seed": "{}"}})", odd));
  const std::string obfuscated = over(
      "hysteria",
      fmt::format(R"("finalmask": {{"udp": [{{"type": "salamander", "settings": {{"password": "{}"}}}}]}})",
                  odd));
  const char* path = "/streamSettings/wsSettings/path";
  const char* option = "/streamSettings/xhttpSettings/seqKey";
  const std::pair<Offer, std::vector<const char*>> cases[] = {
      {{"vless", ws}, {"/settings/id", path}},
      {{"vless", xhttp}, {option}},
      {{"vless", kcp}, {"/streamSettings/finalmask/udp/0/settings/value"}},
      {{"vmess", ws}, {"/settings/vnext/0/users/0/id", path}},
      {{"vmess", xhttp}, {option}},
      {{"trojan", ws}, {"/settings/servers/0/password", path}},
      {{"shadowsocks", ws, R"({"method": "aes-256-gcm"})"}, {"/settings/servers/0/password", path}},
      {{"hysteria", obfuscated},
       {"/streamSettings/hysteriaSettings/auth", "/streamSettings/finalmask/udp/0/settings/password"}},
      {{"wireguard"}, {"/settings/secretKey", "/settings/peers/0/preSharedKey"}},
  };
  for (auto [offer, pointers] : cases) {
    offer.Account = client;
    const json::value outbound = ParseLink(linksOf(offer)).value().Outbound;
    EXPECT_EQ(outbound.at("tag"), "in-ann");
    EXPECT_FALSE(CompactJson(outbound).contains("SECRET")) << outbound;
    for (const char* pointer : pointers) EXPECT_EQ(outbound.at_pointer(pointer), odd.c_str()) << outbound;
  }
}

TEST(ShareLinksTest, EveryTransportIsReadBack) {
  for (const StreamTransport& transport : StreamTransports()) {
    const std::string name(transport.Name);
    const std::string key = transport.SettingsKey();
    const std::string settings = fmt::format(R"("{}": {{"path": "/p", "host": "h.example"}})", key);
    for (const std::string protocol : {"vless", "vmess"}) {
      const std::string link = linksOf({protocol, over(name, settings)});
      if (link.empty() || name == "hysteria" || name == "masque" || name == "quic")
        continue;  // no such links
      const json::value stream = ParseLink(link).value().Outbound.at("streamSettings");
      ASSERT_TRUE(At(stream, key).is_object()) << "model/links/stream.cpp doesn't read " << name;
      if (!transport.HasPath) continue;
      EXPECT_EQ(FindText(At(stream, key), "path"), "/p") << "links/transport.cpp doesn't write " << name;
      EXPECT_EQ(FindText(At(stream, key), "host"), "h.example") << protocol << " over " << name;
    }
  }
}

TEST(ShareLinksTest, AListHasOneEmailForEachLink) {
  Offer twice{
      "mtproto", "{}", "{}", {.Secret = "s"}, R"([{"dest": "a", "port": 1}, {"dest": "b", "port": 2}])"};
  Content content{.Entries = {entryOf(twice), entryOf({"masque"})},
                  .External = {{"ss://x#old", "a b/c+d?serverDescription=fn5+", "bob"},
                               {"ss://x#own", "", "bob"},
                               {"ss://x", "?serverDescription=fn5+\n", "bob"},
                               {"vmess://" + Base64Encode(R"({"ps": "old", "port": 1})"), "new", "bob"},
                               {"vmess://!", "new", "bob"}},
                  .Info = {InfoEntry::Info, "1 GB"}};
  const std::vector<ShareLink> expected{{"socks://127.0.0.1:1080#1%20GB", ""},
                                        {"tg://proxy?port=1&secret=s&server=a", "ann"},
                                        {"tg://proxy?port=2&secret=s&server=b", "ann"},
                                        {"", "ann"},
                                        {"ss://x#a%20b%2Fc+d?serverDescription=fn5+", "bob"},
                                        {"ss://x#own", "bob"},
                                        {"ss://x#%3FserverDescription=fn5+%0A", "bob"},
                                        {"vmess://" + Base64Encode(R"({"port":1,"ps":"new"})"), "bob"},
                                        {"vmess://!", "bob"}};
  const auto links = ListLinks(content).value();
  EXPECT_EQ(PlainBody(links), PlainBody(expected));
  EXPECT_EQ(links, expected);
  EXPECT_EQ(SingleLinks(content).size(), expected.size() - 1);

  content.Info = {InfoEntry::Expired, "over"};
  const auto over = ListLinks(content).value();
  EXPECT_EQ(over.size(), links.size()) << "his servers work as soon as he has paid";
  EXPECT_EQ(over.front().Link, "socks://127.0.0.1:1080#over");
  Content nothing{.Info = content.Info};
  EXPECT_EQ(PlainBody(ListLinks(nothing).value()), "socks://127.0.0.1:1080#over\n");
}

TEST(ShareLinksTest, OnlyWithheldExternalLinksMakeAnEmptyList) {
  Content content{.Exists = true, .Info = {InfoEntry::Info, "1 GB"}, .HasHiddenClient = true};
  EXPECT_FALSE(ListLinks(content));
  content.HasInactiveLink = true;
  EXPECT_THAT(ListLinks(content), testing::Optional(testing::IsEmpty()));
}

}  // namespace
