#include <random>

#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "model/links/reader.h"
#include "model/stream/client_values.h"
#include "subscription/clash/profile_fixture.h"

namespace {

const std::string key = "-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_s";
const std::string standardKey = "+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/s=";

const std::string hex(64, 'a');
const std::string pin =
    "AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA:AA";

const std::pair<std::string, std::string> readable[] = {
    {"vless://id@example.org:443?security=reality&sni=a.org&sid=0123&flow=xtls-rprx-vision&fp=unsafe&pbk=" +
         key,
     R"([{type: vless, udp: true, uuid: id, flow: xtls-rprx-vision, network: tcp, tls: true, servername: a.org,
         client-fingerprint: chrome,
         reality-opts: {short-id: '0123', support-x25519mlkem768: true, public-key: ')" +
         key + "'}}]"},
    {R"(vless://id@example.org?type=xhttp&extra={"headers":{"A":"a","B":[1]},"xmux":{"hKeepAlivePeriod":"x"}})",
     R"([{type: vless, udp: true, uuid: id, tls: false, network: xhttp,
         xhttp-opts: {path: /, mode: auto, x-padding-bytes: 100-1000, headers: {A: a}}}])"},
    {"vmess://" +
         Base64Encode(R"({"add": "a.org", "port": "80", "id": "id", "scy": "AES-128-GCM", "net": "ws",
                                   "host": "h", "path": "/p"})"),
     R"([{type: vmess, udp: true, server: a.org, port: 80, uuid: id, alterId: 0, cipher: aes-128-gcm, tls: false,
         network: ws, ws-opts: {path: /p, headers: {Host: h}}}])"},
    {"vless://id@example.org?encryption=mlkem768x25519plus.native.0rtt.100-1-2." + key,
     "[{type: vless, udp: true, uuid: id, tls: false, network: tcp, encryption: "
     "mlkem768x25519plus.native.0rtt.100-1-2." +
         key + "}]"},
    {"trojan://yes@example.org:443?sni=a.org&alpn=h2,http/1.1&type=grpc&serviceName=s",
     R"([{type: trojan, udp: true, password: 'yes', tls: true, servername: a.org, sni: a.org, alpn: [h2, http/1.1],
         network: grpc, grpc-opts: {grpc-service-name: s}}])"},
    {"ss://plain:pw@[2001:db8::1]:443?plugin=obfs-local;obfs=http;obfs-host=h",
     R"([{type: ss, udp: true, server: '2001:db8::1', cipher: none, password: pw, network: tcp, tls: false,
         plugin: obfs, plugin-opts: {mode: http, host: h}}])"},
    {"ss://2022-blake3-aes-256-gcm:" + key + "@example.org:443",
     "[{type: ss, udp: true, cipher: 2022-blake3-aes-256-gcm, network: tcp, tls: false, password: '" +
         standardKey + "'}]"},
    {"hy2://auth@example.org:443?sni=a.org",
     "[{type: hysteria2, udp: true, password: auth, sni: a.org, alpn: [h3]}]"},
    {"hysteria2://auth@example.org:443?sni=a.org&pinSHA256=" + hex +
         "&insecure=1&obfs=salamander&obfs-password=mask&"
         "mport=2000-3000",
     "[{type: hysteria2, udp: true, password: auth, sni: a.org, alpn: [h3], skip-cert-verify: true, "
     "fingerprint: '" +
         pin + "', obfs: salamander, obfs-password: mask, ports: 2000-3000}]"},
    {"trojan://pw@example.org:443?sni=a.org&type=httpupgrade&path=/"
     "p%3Fed%3D2048&allowInsecure=1&fp=unsafe&pcs=" +
         hex,
     "[{type: trojan, udp: true, password: pw, tls: true, servername: a.org, sni: a.org, skip-cert-verify: "
     "true, "
     "pin-sha256: [" +
         hex + "], fingerprint: '" + pin +
         "', network: ws, ws-opts: {path: /p, "
         "v2ray-http-upgrade: true}}]"},
    {"vmess://" +
         Base64Encode(R"({"add": "example.org", "port": 443, "id": "id", "tls": "tls", "insecure": "1"})"),
     "[{type: vmess, udp: true, uuid: id, alterId: 0, cipher: aes-128-gcm, tls: true, network: tcp, "
     "skip-cert-verify: true}]"},
    {"wireguard://" + key + "@[2001:db8::1]:51820?address=10.0.0.2/32,junk&publickey=" + key,
     fmt::format("[{{type: wireguard, udp: true, server: '2001:db8::1', port: 51820, ip: 10.0.0.2, "
                 "private-key: '{0}', public-key: '{0}'}}]",
                 standardKey)},
    {"wg://" + key + "@example.org:51820?address=10.0.0.2/32&publickey=" + key + "&presharedkey=" + key,
     fmt::format("[{{type: wireguard, udp: true, ip: 10.0.0.2, port: 51820, private-key: '{0}', public-key: "
                 "'{0}', pre-shared-key: '{0}'}}]",
                 standardKey)},
};

class ClashExternalTest : public test::ClashProfileTest {};

TEST_P(ClashExternalTest, WritesTheProxyOfALink) {
  for (const auto& [link, proxies] : readable) {
    SCOPED_TRACE(link);
    ExpectProxies(Profile({.External = {{.Link = link}}}), proxies);
  }
}

TEST_P(ClashExternalTest, KnowsAllLinksThatOutboundsAreMadeOf) {
  for (const std::string_view beginning : ReadableLinks())
    EXPECT_TRUE(std::ranges::any_of(readable, [&](auto& one) { return one.first.starts_with(beginning); }))
        << "Teach clash/external.cpp the links that begin with " << beginning << ", and then add one above";
}

TEST_P(ClashExternalTest, NamesNoFingerprintThatMihomoDoesNotKnow) {
  for (const Fingerprint& browser : Fingerprints()) {
    const std::string link =
        fmt::format("vless://id@example.org:443?security=tls&type=ws&fp={}", browser.Name);
    const json::value profile = Profile({.External = {{.Link = link}}});
    const auto proxies = Elements(profile, "proxies");
    ASSERT_EQ(proxies.size(), 1) << link;
    EXPECT_EQ(FindText(proxies[0], "client-fingerprint"), browser.IsCommon ? browser.Name : "") << link;
  }
}

TEST_P(ClashExternalTest, LeavesOutWhatIsUnreadableOrUnusable) {
  for (const std::string& link : std::vector<std::string>{
           "junk://x",
           "vless://id@example.org?type=kcp",
           "vless://id@example.org?security=tls&flow=xtls-rprx-direct",
           "vless://id@example.org?security=tls&flow=any-other-long-name",
           "vless://id@example.org?encryption=auto",
           "vless://id@example.org?encryption=mlkem768x25519plus.native.0rtt.100-1-2",
           "vless://id@example.org?encryption=mlkem768x25519plus.native.0rtt." + key + "cut",
           "vless://example.org",
           "vmess://" + Base64Encode(R"({"add": "a.org", "id": "id"})"),
           "ss://unknown:pw@example.org:443",
           "hy2://example.org:443",
           R"(hy2://auth@example.org?fm={"udp":[{"type":"sudoku"}]})",
           "vless://id@example.org?type=ws&security=reality&pbk=" + key,
           "wireguard://" + key + "@example.org",
           "wireguard://" + key + "@[2001:db8::1]",
       })
    EXPECT_EQ(Profile({.External = {{.Link = link}}}), nullptr) << link;
}

TEST_P(ClashExternalTest, NoMutatedLinkSpoilsTheProfile) {
  std::mt19937 random(1);
  constexpr std::string_view special = "&=%:@[]#/?,'\" 0aZ-\xC3";
  subscription::Content content;
  for (int round = 0; round < 3000; ++round) {
    std::string link = readable[round % std::size(readable)].first;
    for (int count = 1 + random() % 3; count > 0 && !link.empty(); --count) {
      const std::size_t at = random() % link.size();
      if (random() % 2) link[at] = special[random() % special.size()];
      else link.erase(at, random() % 4);
    }
    content.External.push_back({.Link = link, .Name = link.substr(link.size() / 2, 2)});
  }
  const json::value profile = Profile(std::move(content));
  EXPECT_GT(Elements(profile, "proxies").size(), 500);
}

TEST_ON_SQLITE(ClashExternalTest);

}  // namespace
