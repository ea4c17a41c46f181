#include "model/links/reader.h"

#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "support/json.h"

namespace {

using test::Written;

std::string vmess(std::string_view members) { return "vmess://" + Base64Encode(members); }

// The part of the link's outbound at `Pointer` is `Value`.
struct Reading {
  std::string Link;
  const char* Pointer;
  const char* Value;  // null: there is no such part
};

void check(std::initializer_list<Reading> cases) {
  for (const auto& [link, pointer, expected] : cases) {
    const auto result = ParseLink(link);
    ASSERT_TRUE(result) << link << ": " << result.error().Text;
    const json::value outbound = result->Outbound;
    std::error_code ignored;
    const json::value* part = outbound.find_pointer(pointer, ignored);
    EXPECT_EQ(part ? Written(*part) : "nothing", expected ? Written(expected) : "nothing") << link;
  }
}

std::string identity(std::string_view link) { return ParseLink(link).value().Identity; }

TEST(LinkReaderTest, ReadsVlessAndTrojan) {
  check({
      {" vless://id@[2001:db8::1]:8443/?security=reality&pbk=K&sid=ab&sni=s&spx=%2F&pqv=Q&flow=f#a%20b\n", "",
       R"({"protocol": "vless", "tag": "a b",
           "settings": {"address": "2001:db8::1", "port": 8443, "id": "id", "flow": "f", "encryption": "none"},
           "streamSettings": {"network": "tcp", "security": "reality",
             "tcpSettings": {"header": {"type": "none"}},
             "realitySettings": {"publicKey": "K", "shortId": "ab", "serverName": "s", "spiderX": "/",
                                 "mldsa65Verify": "Q", "fingerprint": "chrome"}}})"},
      {"trojan://p%40+s:x@h?type=ws&sni=s&fp=f&alpn=h2,+,h3&ech=e&vcn=v&pcs=p&cs=c&allowInsecure=1", "",
       R"({"protocol": "trojan", "tag": "",
           "settings": {"servers": [{"address": "h", "port": 443, "password": "p@+s:x"}]},
           "streamSettings": {"network": "ws", "security": "tls",
             "wsSettings": {"path": "/", "host": "", "headers": {}, "heartbeatPeriod": 0},
             "tlsSettings": {"serverName": "s", "fingerprint": "f", "alpn": ["h2", "h3"], "echConfigList": "e",
                             "verifyPeerCertByName": "v", "pinnedPeerCertSha256": "p", "cipherSuites": "c"}}})"},
      {"trojan://p@h?security=none", "/streamSettings/tlsSettings", nullptr},
      {"trojan://p@h?peer=a", "/streamSettings/tlsSettings/serverName", R"("a")"},
      {"vless://id@192.0.2.1?type=ws&security=tls&host=a,b", "/streamSettings/tlsSettings/serverName",
       R"("a")"},
      {"vless://id@h:0", "/settings/port", "443"},
      {"vless://id@h:99999999999999999999", "/settings/port", "443"},
      {"vless://id@h#my+node", "/tag", R"("my node")"},
      {"vless://id@h#100%25", "/tag", R"("100%")"},
      {"vless://id@h#%2541", "/tag", R"("A")"},
      {"vless://id@h?flow=a;b&flow=%zz&flow=c&flow=d", "/settings/flow", R"("c")"},
      {"vless://id@h?flow=f" + std::string(9'999, '&'), "/settings/flow", R"("f")"},
      {"vless://id@h?flow=f" + std::string(10'000, '&'), "/settings/flow", R"("")"},
  });
}

TEST(LinkReaderTest, ReadsTransports) {
  const std::string link = "vless://id@h?";
  check({
      {link + "headerType=http&host=a,b", "/streamSettings/tcpSettings/header",
       R"({"type": "http", "request": {"version": "1.1", "method": "GET", "path": ["/"],
           "headers": {"Host": ["a", "b"]}}})"},
      {link + "headerType=http", "/streamSettings/tcpSettings/header/request/headers", R"({"Host": []})"},
      {link + "type=wss&headerType=http", "/streamSettings",
       R"({"network": "wss", "security": "none", "tcpSettings": {"header": {"type": "none"}}})"},
      {link + "type=grpc&path=p&mode=multi", "/streamSettings/grpcSettings",
       R"({"serviceName": "p", "authority": "", "multiMode": true})"},
      {link + "type=httpupgrade&path=/p&host=a", "/streamSettings/httpupgradeSettings",
       R"({"path": "/p", "host": "a", "headers": {}})"},
      {link +
           R"(type=xhttp&mode=a&x_padding_bytes=1&xPaddingBytes=3&extra={"mode":"b","xPaddingBytes":2,"x":4})",
       "/streamSettings/xhttpSettings",
       R"({"path": "/", "host": "", "headers": {}, "mode": "b", "xPaddingBytes": "3", "x": 4})"},
      {link + "type=splithttp&path=/p&host=a&mode=m", "/streamSettings",
       R"({"network": "xhttp", "security": "none", "xhttpSettings": {"path": "/p", "host": "a", "headers": {},
           "mode": "m", "xPaddingBytes": "100-1000"}})"},
      {link + "type=raw&headerType=http", "/streamSettings/tcpSettings/header/type", R"("http")"},
      {link + "type=xhttp&extra=[1]", "/streamSettings/xhttpSettings",
       R"({"path": "/", "host": "", "headers": {}, "mode": "auto", "xPaddingBytes": "100-1000"})"},
      {link + "type=kcp&mtu=20&tti=1000", "/streamSettings/kcpSettings",
       R"({"mtu": 1350, "tti": 1000, "uplinkCapacity": 5, "downlinkCapacity": 20, "cwndMultiplier": 1,
           "maxSendingWindow": 2097152})"},
  });
}

TEST(LinkReaderTest, ReadsMasks) {
  const std::string link = "vless://id@h?";
  const char* masks = "/streamSettings/finalmask";
  check({
      {link + "type=kcp&headerType=wechat-video&seed=s", masks,
       R"({"udp": [{"type": "mkcp-legacy", "settings": {"header": "", "value": "s"}},
                   {"type": "mkcp-legacy", "settings": {"header": "wechat", "value": ""}}]})"},
      {link + "type=kcp&headerType=none", masks, nullptr},
      {link + "type=kcp&headerType=other&seed=s", masks, nullptr},
      {link + "type=ws&headerType=srtp&seed=s", masks, nullptr},
      {link + R"(type=kcp&seed=s&fm={"udp":[{"type":"mkcp-legacy"}]})", masks,
       R"({"udp": [{"type": "mkcp-legacy"}]})"},
      {link + "fm={", masks, nullptr},
      {link + R"(fm={"quicParams":{"maxIdleTimeout":300,"keepAlivePeriod":"30s","maxIncomingStreams":3.9,)" +
           R"("initStreamReceiveWindow":"500ms","maxStreamReceiveWindow":-5,"initConnectionReceiveWindow":true,)" +
           R"("maxConnectionReceiveWindow":"1e3","other":"x"}})",
       masks,
       R"({"quicParams": {"maxIdleTimeout": 120, "keepAlivePeriod": 30, "maxIncomingStreams": 8,
           "initStreamReceiveWindow": 0, "maxConnectionReceiveWindow": 1000, "other": "x"}})"},
      {link + R"(fm={"quicParams":{"udpHop":{"ports":"1-2"}}})", masks,
       R"({"udp": [{"type": "udphop", "settings": {"mode": "intervalRemote", "remotePorts": "1-2"}}]})"},
  });
}

TEST(LinkReaderTest, ReadsShadowsocks) {
  const char* server = "/settings/servers/0";
  const char* usual = R"({"address": "h", "port": 8388, "method": "aes-256-gcm", "password": "p@:s?>"})";
  check({
      {"ss://" + Base64Encode("aes-256-gcm:p@:s?>", Base64::UrlUnpadded) + "@h:8388/?x#r", server, usual},
      {"ss://aes-256-gcm:p%40%3As%3F%3E@h:8388", server, usual},
      {"ss://" + Base64Encode("aes-256-gcm:p@:s?>@h:8388"), server, usual},
      {"ss://" + UrlEncode(Base64Encode("m:pw")) + "@h:1", "/settings/servers/0/password", R"("pw")"},
      {"ss://k%3D%3D@[::1]:1", server,
       R"({"address": "[::1]", "port": 1, "method": "2022-blake3-aes-128-gcm", "password": "k=="})"},
      {"ss://m:p@h:1#a+b%2541", "/tag", R"("a b%41")"},
      {"ss://m:p@h:1#100%", "/tag", R"("")"},
      {"ss://m:p@h:1?plugin=obfs-local;obfs=http;obfs-host=a",
       "/streamSettings/tcpSettings/header/request/headers", R"({"Host": ["a"]})"},
      {"ss://m:p@h:1?plugin=obfs-local%3Bobfs%3Dtls", "/streamSettings/tcpSettings/header",
       R"({"type": "none"})"},
      {"ss://m:p@h:1?headerType=none&plugin=obfs-local;obfs=http", "/streamSettings/tcpSettings/header",
       R"({"type": "none"})"},
  });
}

TEST(LinkReaderTest, ReadsVmess) {
  check({
      {vmess(R"({"ps": "r", "add": "h", "port": "443", "id": "i", "scy": "zero", "net": "grpc", "path": "s",
                 "type": "multi", "tls": "tls", "sni": "n", "alpn": "h2", "fp": 7})"),
       "", R"({"protocol": "vmess", "tag": "r",
           "settings": {"vnext": [{"address": "h", "port": 443, "users": [{"id": "i", "security": "auto"}]}]},
           "streamSettings": {"network": "grpc", "security": "tls",
             "grpcSettings": {"serviceName": "s", "authority": "", "multiMode": true},
             "tlsSettings": {"serverName": "n", "fingerprint": "", "alpn": ["h2"], "echConfigList": "",
                             "verifyPeerCertByName": "", "pinnedPeerCertSha256": "", "cipherSuites": ""}}})"},
      {"vmess://" + Base64Encode(R"({"ps":"???>"})", Base64::UrlUnpadded), "/tag", R"("???>")"},
      {vmess("null"), "/settings/vnext/0/port", "0"},
      {vmess(R"({"port": 443.9})"), "/settings/vnext/0/port", "443"},
      {vmess(R"({"port": 1e300})"), "/settings/vnext/0/port", "0"},
      {vmess(R"({"net": "ws", "host": "a", "tls": "tls"})"), "/streamSettings/tlsSettings/serverName",
       R"("a")"},
      {vmess(R"({"net": ""})"), "/streamSettings/network", R"("tcp")"},
      {vmess(R"({"tls": "reality"})"), "/streamSettings/security", R"("none")"},
      {vmess(R"({"net": "ws", "path": ""})"), "/streamSettings/wsSettings/path", R"("")"},
      {vmess(R"({"net": "ws", "path": 1})"), "/streamSettings/wsSettings/path", R"("/")"},
      {vmess(R"({"net": "kcp", "mtu": "1200"})"), "/streamSettings/kcpSettings/mtu", "1200"},
      {vmess(R"({"net": "kcp", "type": "srtp", "path": "s"})"), "/streamSettings/finalmask/udp",
       R"([{"type": "mkcp-legacy", "settings": {"header": "", "value": "s"}},
           {"type": "mkcp-legacy", "settings": {"header": "srtp", "value": ""}}])"},
      {vmess(R"({"net": "xhttp", "mode": "m", "xmux": {"a": 1}, "sessionKey": "k", "sessionPlacement": "old",
                 "sessionIDPlacement": "new", "other": 1})"),
       "/streamSettings/xhttpSettings",
       R"({"path": "/", "host": "", "headers": {}, "mode": "m", "xPaddingBytes": "100-1000", "xmux": {"a": 1},
           "sessionIDKey": "k", "sessionIDPlacement": "new"})"},
  });
}

TEST(LinkReaderTest, ReadsHysteria) {
  const std::string link = "hy2://a@h?";
  const char* masks = "/streamSettings/finalmask/udp";
  check({
      {"hysteria2://a%3Ab@h?sni=s&pinSHA256=p&insecure=1#r", "",
       R"({"protocol": "hysteria", "tag": "r", "settings": {"address": "h", "port": 443, "version": 2},
           "streamSettings": {"network": "hysteria", "security": "tls",
             "hysteriaSettings": {"version": 2, "auth": "a:b", "udpIdleTimeout": 60},
             "tlsSettings": {"serverName": "s", "alpn": ["h3"], "fingerprint": "", "echConfigList": "",
                             "verifyPeerCertByName": "", "pinnedPeerCertSha256": "p"}}})"},
      {link + "obfs=Gecko&obfsPassword=p&minPacketSize=100&maxPacketSize=1200&mport=1-9", masks,
       R"([{"type": "salamander", "settings": {"password": "p", "packetSize": "100-1200"}},
           {"type": "udphop", "settings": {"mode": "intervalremote", "interval": "5-10", "remotePorts": "1-9"}}])"},
      {link + "obfs=gecko&obfs-password=p&minPacketSize=1&maxPacketSize=2049", masks,
       R"([{"type": "salamander", "settings": {"password": "p"}}])"},
      {link + "obfs=gecko", masks, nullptr},
      {"hy2://name:p%40ss@h", "/streamSettings/hysteriaSettings/auth", R"("name:p@ss")"},
      {"hy2://a@[::1]:443,20000-30000/?sni=s", "/settings",
       R"({"address": "::1", "port": 443, "version": 2})"},
      {"hy2://a@h:443,20000-30000", masks,
       R"([{"type": "udphop", "settings": {"mode": "intervalremote", "interval": "5-10",
                                           "remotePorts": "443,20000-30000"}}])"},
      {"hy2://a@h:20000-30000?mport=1-9", masks,
       R"([{"type": "udphop", "settings": {"mode": "intervalremote", "interval": "5-10", "remotePorts": "1-9"}}])"},
      {link +
           R"(obfs=salamander&obfs-password=p&fm={"udp":[{"type":"salamander","settings":{"password":"q"}}]})",
       masks, R"([{"type": "salamander", "settings": {"password": "q"}}])"},
      {link +
           R"(obfs=salamander&obfs_password=p&mport=1&fm={"udp":[{"type":"udphop"},{"type":"salamander"}]})",
       masks, R"([{"type": "salamander", "settings": {"password": "p"}}, {"type": "udphop"}])"},
  });
}

TEST(LinkReaderTest, ReadsWireguard) {
  check({
      {"wireguard://a%2Bb+@[::1]:51820?public_key=P&ip=10.0.0.2/"
       "32&psk=S&keepalive=25&mtu=1280&reserved=1,x,3#r",
       "",
       R"({"protocol": "wireguard", "tag": "r", "settings": {"secretKey": "a+b+", "address": ["10.0.0.2/32"],
           "mtu": 1280, "reserved": [1, 3],
           "peers": [{"publicKey": "P", "endpoint": "[::1]:51820", "allowedIPs": ["0.0.0.0/0", "::/0"],
                      "preSharedKey": "S", "keepAlive": 25}]}})"},
      {"wg://k@h?mtu=abc&reserved=x&allowed_ips=10.0.0.0/8", "/settings",
       R"({"secretKey": "k", "address": ["0.0.0.0/0", "::/0"],
           "peers": [{"publicKey": "", "endpoint": "h", "allowedIPs": ["10.0.0.0/8"]}]})"},
  });
}

TEST(LinkReaderTest, AnOutboundNamesNothingOfThisMachine) {
  const std::string download = R"({"address": "env:SECRET", "port": 1,
      "tlsSettings": {"masterKeyLog": "/a", "MASTERKEYLOG": "/b", "ma\u017fter\u212aeyLog": "/c",
                      "certificates": [{"certificateFile": "/d", "\u212aeyFile": "/e", "usage": "verify"}]},
      "sockopt": {"dialerProxy": "self"}, "xdriveSettings": {"service": "local", "remoteFolder": "/f"}})";
  const char* pointer = "/streamSettings/xhttpSettings/downloadSettings";
  const char* left = R"({"port": 1, "tlsSettings": {"certificates": [{"usage": "verify"}]},
                         "sockopt": {}, "xdriveSettings": {"service": "local"}})";
  check({
      {"vless://id@h?type=xhttp&extra=" + UrlEncode(R"({"downloadSettings": )" + download + "}"), pointer,
       left},
      {vmess(R"({"net": "xhttp", "downloadSettings": )" + download + "}"), pointer, left},
      {R"(hy2://a@h?fm={"udp":[{"type":"noise","settings":{"%C5%BFcript":"/g"}}]})",
       "/streamSettings/finalmask/udp", R"([{"type": "noise", "settings": {}}])"},
      {"hy2://a@h?mport=1,env:SECRET", "/streamSettings/finalmask/udp/0/settings/remotePorts", nullptr},
      {"trojan://p@env:SECRET:443", "/settings/servers/0/address", nullptr},
  });
}

TEST(LinkReaderTest, RefusesWhatIsNoLink) {
  const std::pair<std::string, const char*> cases[] = {
      {"junk://a@h", "unsupported link scheme"},
      {"VLESS://a@h", "unsupported link scheme"},
      {"vless://a@h?fm=" + std::string(400, '[') + std::string(400, ']'), "link is nested too deeply"},
      {"vless://a%zz@h", R"(invalid URL escape "%zz")"},
      {"vless://a@h#100%", R"(invalid URL escape "%")"},
      {"trojan://a@h:44x", R"(invalid port ":44x" after host)"},
      {"hy2://a@h h", R"(invalid character in host "h h")"},
      {"wg://a@[::1", "missing ']' in host"},
      {"vless://a@h?a=\nb", "invalid control character in URL"},
      {"vmess://e30-_===", "vmess decode: illegal base64 data"},
      {vmess("[]"), "vmess json: "},
      {vmess(std::string(40'000, '[')), "vmess json: "},
      {"ss://m:p@h:1#" + std::string(70'000, 'x'), "link is too long"},
      {"ss://!", "base64 decode failed"},
      {"ss://" + Base64Encode("m:p"), "bad legacy ss"},
      {"ss://" + Base64Encode("m:p@h"), "bad legacy ss hp"},
      {"ss://" + Base64Encode("m:p@h:x"), R"(bad legacy ss port "x": )"},
      {"ss://m:p@h", "bad ss host:port"},
      {"ss://m:p@h:x", R"(bad ss port "x": )"},
  };
  for (const auto& [link, error] : cases) {
    const auto result = ParseLink(link);
    EXPECT_THAT(result ? "read" : result.error().Text, testing::StartsWith(error)) << link;
  }
}

TEST(LinkReaderTest, IdentitiesKeepTheirStoredForm) {
  EXPECT_EQ(identity("vless://i@[::1]?z=%20&sni=s&a=2&a=1#r"), "vless:vless://i@::1:443?a=2&a=1&sni=s&z= ");
  EXPECT_EQ(identity("trojan://p@h:1?security=reality&sni=s&sid=1&spx=x"),
            "trojan:trojan://p@h:1?security=reality");
  EXPECT_EQ(identity("ss://m:p@h:1?type=ws#r"), "ss:m:p@h:1");
  EXPECT_EQ(identity("hy2://a@h#r"), "hysteria2:a@h:443?");
  EXPECT_EQ(identity("wg://k@h:1?mtu=2#r"), "wireguard:k@h:1?mtu=2");
  EXPECT_EQ(identity(vmess(R"({"ps": "r", "port": 4.43e2, "b": {"y": 1, "x": 2}})")),
            R"(vmess:{"b":{"x":2,"y":1},"port":443})");
}

TEST(LinkReaderTest, ReadsSubscriptionBodies) {
  const auto read = [](const std::string& body) {
    std::vector<std::string> identities;
    for (const ParseResult& result : ParseSubscriptionBody(body)) identities.push_back(result.Identity);
    return Join(identities, " ");
  };
  const std::string two = "ss://m:p@a:1#~~~~~~\nss://m:p@b:1", mark = "\xef\xbb\xbf";
  for (const std::string& body :
       {two, Base64Encode(two).insert(8, "\r\n "), Base64Encode(two, Base64::UrlUnpadded), mark + two,
        mark + Base64Encode(two), Base64Encode(mark + two),
        std::string("# note\r\n\njunk://x\r ss://m:p@a:1\\nss://m:p@b:1\n")})
    EXPECT_EQ(read(body), "ss:m:p@a:1 ss:m:p@b:1") << body;
  EXPECT_EQ(read("ss://m:p@a:1#x\nss://m:p@a:1#y\nss://m:p@a:1"), "ss:m:p@a:1 ss:m:p@a:1#1 ss:m:p@a:1#2");
  EXPECT_EQ(read("word"), "");
  EXPECT_EQ(read(" "), "");
}

std::string mutated(std::string text, std::mt19937& random) {
  static const std::vector<std::string> pieces =
      Split("% @ : / ? # & = ; , [ ] { } \" \\ null 1e999 - \xFF \n", ' ');
  for (unsigned edits = 1 + random() % 3; edits > 0; --edits) {
    const std::size_t at = random() % (text.size() + 1);
    if (random() % 8 == 0) text.resize(at);
    else text.replace(at, random() % 4, random() % 3 ? pieces[random() % pieces.size()] : "");
  }
  return text;
}

TEST(LinkReaderTest, MutatedLinksAreRefusedOrYieldAHarmlessOutbound) {
  const std::string masks =
      R"({"udp":[{"type":"salamander","settings":{}},{"type":"xdns","settings":)"
      R"({"domains":["a:txt"]}}],"quicParams":{"maxIdleTimeout":"3s","udpHop":{"ports":1}}})";
  const std::string download = R"("downloadSettings":{"tlsSettings":{"masterKeyLog":"/x"}})";
  const std::string links[] = {
      "vless://id@[::1]:443/?type=xhttp&security=tls&alpn=h2,h3&extra={" + download + "}#a%20b",
      "trojan://p@h:1?type=kcp&headerType=srtp&seed=s&mtu=100&fm=" + masks,
      "ss://bTpw@h:1/?plugin=obfs-local;obfs=http;obfs-host=a#r",
      "ss://" + Base64Encode("m:p@h:1"),
      "hy2://a@h?obfs=gecko&obfs-password=p&minPacketSize=1&maxPacketSize=2&mport=1&fm=" + masks,
      "wg://k@h:1?ip=a,b&reserved=1,2&keepalive=1"};
  const std::string members = R"({"net":"xhttp","port":1,"path":"","sessionKey":"k",)" + download + "}";

  std::mt19937 random(1);
  int read = 0;
  const auto tryLink = [&](const std::string& link) {
    const auto result = ParseLink(link);
    if (!result) return;
    ++read;
    const std::string written = CompactJson(result->Outbound);
    EXPECT_TRUE(CheckJson(written) && FindObject(result->Outbound, "settings")) << link;
    EXPECT_FALSE(written.contains(R"("masterKeyLog":)")) << link;
  };
  for (int round = 0; round < 1000; ++round) {
    for (const std::string& link : links) tryLink(mutated(link, random));
    tryLink(vmess(mutated(members, random)));
  }
  EXPECT_GT(read, 2000);
}

TEST(LinkTagsTest, KeepLettersAndNumbersOfAnyScript) {
  EXPECT_EQ(SuggestTag("sub3-", " My -- Node (2) ", 7), "sub3-my-node-2");
  EXPECT_EQ(SuggestTag("sub", "🇩🇪 ÜBER|Москва_東京²\xFF", 7), "sub-über-москва-東京²");
  EXPECT_EQ(SuggestTag("", "🚀", 7), "7");
  EXPECT_EQ(SuggestTag("-", "a", 7), "a");
}

}  // namespace
