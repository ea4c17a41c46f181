/*
 * Checks which proxies of a Clash profile an inbound of a proxy server turns into. A case pairs
 * the inbound, written as YAML flow text, with the list of proxies it has to become, and "[]"
 * means that it's left out. Small functions build the parts of the inbound text, the long keys are
 * put in last, and the fixture makes an entry of the text, builds a profile from that entry alone
 * and compares its proxies. The word SECRET fills server-side fields, and no expected proxy has
 * it. Expect tests the full form of the profile and ExpectLegacy the reduced one.
 */
#include "base/json/json_members.h"
#include "subscription/clash/profile_fixture.h"
#include "subscription/clash/stream.h"

namespace {

// Names for long values in the cases. They are replaced as text, so they can be part of a string.
const std::pair<std::string_view, std::string_view> macros[] = {
    {"$KEY16", "AAECAwQFBgcICQoLDA0ODw=="},
    {"$KEY_HEX", "fbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfbfb"},
    {"$KEY_URL", "-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_v7-_s"},
    {"$KEY", "+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/v7+/s="},
    {"$PIN",
     "FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB:FB"},
    {"$OTHER_HEX", "abababababababababababababababababababababababababababababababab"},
    {"$OTHER_PIN",
     "AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB:AB"},
    {"$SERVER_SECRET", "dwfdEzIKpN08UxAdMmUyMz8GB5lxoQdroFr5aF10XLh="},
    {"$SERVER_PUBLIC", "hSDwCYkwp1R0i33ctD73Wg2/Og0mOBr066SpjqqbTmo="},
};

// Takes the text by value and edits that copy, so a case keeps its short names for the trace.
std::string expanded(std::string text) {
  // The order of the array matters: a name that begins with another one has to come first. If $KEY
  // were handled before $KEY_URL, the text '$KEY_URL' would become the value of $KEY followed by
  // _URL. The search restarts at the front after each replacement, so a name can occur many times,
  // but a value that contained its own name would keep the loop running forever.
  for (const auto& [name, value] : macros)
    for (std::size_t at; (at = text.find(name)) != text.npos;) text.replace(at, name.size(), value);
  return text;
}

// Both texts may use the names from macros, since they are expanded just before use.
struct Case {
  std::string Inbound;  // see EntryOf
  std::string Proxies;  // see ExpectProxies
};

class ClashInboundsTest : public test::ClashProfileTest {
 protected:
  // Every case gets a profile of its own, so the proxies of one can't mix with those of another.
  // The trace holds the inbound before expansion, which tells the cases of one test apart and
  // stays short.
  void Expect(std::initializer_list<Case> cases) {
    for (const Case& one : cases) {
      SCOPED_TRACE(one.Inbound);
      ExpectProxies(Profile({.Entries = {EntryOf(expanded(one.Inbound))}}), expanded(one.Proxies));
    }
  }

  // Differs from Expect only in calling LegacyProfile, so the same inbound text can be run through
  // both forms.
  void ExpectLegacy(std::initializer_list<Case> cases) {
    for (const Case& one : cases) {
      SCOPED_TRACE(one.Inbound);
      ExpectProxies(LegacyProfile({.Entries = {EntryOf(expanded(one.Inbound))}}), expanded(one.Proxies));
    }
  }
};

// An inbound with a client that has the id "id" and the password "pw".
std::string over(std::string_view protocol, std::string_view stream, std::string_view more = "") {
  // Doubled braces are literal ones in fmt. The stream text is put in braces here, so callers pass
  // only its members, while more lands at the top level beside protocol and client. An empty more
  // leaves a comma before the closing brace, which a YAML flow mapping permits.
  return fmt::format("{{protocol: {}, client: {{id: id, password: pw}}, stream: {{{}}}, {}}}", protocol,
                     stream, more);
}

// SECRET is the server's password, and the client's is pw from over. With older ciphers the proxy
// gets pw alone. A 2022 cipher needs base64 keys of a fixed size, which neither text is, so that
// method is expected to be refused. The quotes keep an empty method, or one that ends in a space,
// as it is.
std::string shadowsocks(std::string_view method, std::string_view stream = "") {
  return over("shadowsocks", stream, fmt::format("settings: {{method: '{}', password: SECRET}}", method));
}

// Proxies are expected to get the first of serverNames, a.org, and the first of shortIds, the
// argument. The key may be given in standard base64: $KEY comes out as $KEY_URL, the unpadded URL
// form. The text has to go on starting with "network: tcp, ", because
// LeavesOutWhatMihomoWouldRefuseOrMisread cuts off exactly those 14 characters to put another
// network in their place.
std::string reality(std::string_view shortId, std::string_view fingerprint = "firefox",
                    std::string_view key = "$KEY_URL") {
  return fmt::format(R"(network: tcp, security: reality, sockopt: {{mark: 1}}, realitySettings: {{
      privateKey: SECRET, mldsa65Seed: SECRET, serverNames: [a.org, b.org], shortIds: ['{}', ff],
      settings: {{publicKey: '{}', fingerprint: {}}}}})",
                     shortId, key, fingerprint);
}

// The empty alpn entry has to vanish: legacy trojan expects [h2]. Of the pins, junk is no hash and
// $KEY is 32 bytes in base64. The vmess case expects both in pin-sha256, with $KEY turned into
// hex, but only the real hash in fingerprint.
const std::string tls = R"(security: tls, tlsSettings: {serverName: a.org, alpn: [h2, ''],
    certificates: [{key: [SECRET]}], echServerKeys: SECRET,
    settings: {fingerprint: safari, allowInsecure: true, pinnedPeerCertSha256: [junk, '$KEY']}})";

// The path goes into the list unquoted, so "/a, /" makes two paths. The capitals of HOST and the
// space before a.org check that the header is found in any case and its value trimmed, as the
// expected obfs host is a.org. Shadowsocks is written when / is among the paths and left out for
// /a alone.
std::string httpHeader(std::string_view path) {
  return fmt::format(
      "tcpSettings: {{header: {{type: http, request: {{path: [{}], headers: {{HOST: [' a.org']}}}}}}}}",
      path);
}

// The security cases check conversions as well as copies. WebSocket replaces alpn h2 with
// http/1.1, the protocol its upgrade request is made in. A pin is expected twice, as plain hex in
// pin-sha256 and as pairs with colons in fingerprint. The name hellochrome_131 is reduced to
// chrome, while unsafe has no counterpart and is dropped without losing the proxy. Trojan gets the
// server name under both servername and sni.
TEST_P(ClashInboundsTest, WritesAccountsTransportsAndSecurity) {
  // This client always asks for the flow, so the rest of the inbound decides. The flow stays for
  // TCP with REALITY and for gRPC with an encryption. It goes for plain WebSocket, for disableFlow
  // and for TLS that ends at version 1.2.
  const std::string vision = "client: {id: id, flow: xtls-rprx-vision}";
  // Some values are rewritten for the reader of the profile. The gRPC name /a/b/Tun|Multi is cut
  // to the service a/b. An httpupgrade path loses its ed parameter but keeps the others, so
  // '/p?ed=2048&a=b' becomes '/p?a=b'. The vmess security zero comes out as the cipher
  // aes-128-gcm. A 2022 cipher joins the server's key and the client's with a colon, in that
  // order.
  Expect({
      {"{protocol: vless, settings: {encryption: none}, " + vision + ", stream: {" + reality("0b101f") + "}}",
       R"([{type: vless, udp: true, uuid: id, flow: xtls-rprx-vision, network: tcp, tls: true, servername: a.org,
           client-fingerprint: firefox,
           reality-opts: {public-key: '$KEY_URL', short-id: '0b101f', support-x25519mlkem768: true}}])"},
      {"{protocol: vless, " + vision + ", stream: {network: ws}}",
       "[{type: vless, udp: true, uuid: id, network: ws, tls: false}]"},
      {"{protocol: vless, disableFlow: true, " + vision + ", stream: {network: tcp, security: tls}}",
       "[{type: vless, udp: true, uuid: id, network: tcp, tls: true}]"},
      {"{protocol: vless, settings: {encryption: ' public', decryption: SECRET}, " + vision +
           ", stream: {network: grpc, grpcSettings: {serviceName: s}}}",
       R"([{type: vless, udp: true, uuid: id, flow: xtls-rprx-vision, encryption: public, network: grpc, tls: false,
           grpc-opts: {grpc-service-name: s}}])"},
      {over("vless", "network: grpc, grpcSettings: {serviceName: /a/b/Tun|Multi}"),
       "[{type: vless, udp: true, uuid: id, network: grpc, tls: false, grpc-opts: {grpc-service-name: "
       "a/b}}]"},
      {"{protocol: vmess, client: {id: id, security: zero}, stream: {network: ws, wsSettings: {path: /p, "
       "headers: {host: h}}, " +
           tls + "}}",
       R"([{type: vmess, udp: true, uuid: id, alterId: 0, cipher: aes-128-gcm, network: ws,
           ws-opts: {path: /p, headers: {Host: h}}, tls: true, servername: a.org, alpn: [http/1.1],
           client-fingerprint: safari, pin-sha256: [junk, $KEY_HEX], fingerprint: '$PIN'}])"},
      {over("vless", "network: httpupgrade, httpupgradeSettings: {path: /p, host: h}"),
       R"([{type: vless, udp: true, uuid: id, tls: false, network: ws,
           ws-opts: {path: /p, headers: {Host: h}, v2ray-http-upgrade: true}}])"},
      {over("vless", "network: httpupgrade, httpupgradeSettings: {path: '/p?ed=2048&a=b'}"),
       R"([{type: vless, udp: true, uuid: id, tls: false, network: ws,
           ws-opts: {path: '/p?a=b', v2ray-http-upgrade: true}}])"},
      {over("vless", "network: ws, security: tls, tlsSettings: {settings: {fingerprint: unsafe}}"),
       "[{type: vless, udp: true, uuid: id, tls: true, network: ws}]"},
      {"{protocol: vless, " + vision +
           ", stream: {network: tcp, security: tls, tlsSettings: {maxVersion: '1.2'}}}",
       "[{type: vless, udp: true, uuid: id, network: tcp, tls: true}]"},
      {over("trojan", reality("", "hellochrome_131", "$KEY")),
       R"([{type: trojan, udp: true, password: pw, network: tcp, tls: true, servername: a.org, sni: a.org,
           client-fingerprint: chrome, reality-opts: {public-key: '$KEY_URL', support-x25519mlkem768: true}}])"},
      {R"({protocol: shadowsocks, settings: {method: 2022-blake3-aes-256-gcm, password: '$SERVER_PUBLIC'},
           client: {password: '$KEY'}})",
       R"([{type: ss, udp: true, cipher: 2022-blake3-aes-256-gcm, password: '$SERVER_PUBLIC:$KEY', network: tcp,
           tls: false}])"},
      {shadowsocks("AEAD_CHACHA20_POLY1305", httpHeader("/a, /")),
       R"([{type: ss, udp: true, cipher: chacha20-ietf-poly1305, password: pw, network: tcp, tls: false,
           plugin: obfs, plugin-opts: {mode: http, host: a.org}}])"},
  });
}

// A few options depend on others. xPaddingKey is written only in the second case, where
// xPaddingObfsMode is on. An empty xmux gives no reuse-settings, and a maxConnections of 0 is left
// out of them.
TEST_P(ClashInboundsTest, WritesXhttpOptions) {
  // Host moves from the headers to host, and X-B is dropped because its value is a boolean. Where
  // both spellings are given, sessionIDPlacement wins over sessionPlacement, so query is expected
  // and not old. Each session option is written under its new and its old key, such as
  // session-id-key and session-key. A scMaxEachPostBytes of 1000000 and scMaxBufferedPosts leave
  // no trace. Note the types: a maxConcurrency of 16 becomes the string '16', while
  // h-keep-alive-period stays a number.
  Expect({
      {over(
           "vless",
           R"(network: xhttp, xhttpSettings: {path: /x, mode: packet-up, headers: {Host: h, X-A: a, X-B: true},
           xPaddingBytes: 100-200, sessionPlacement: old, sessionIDPlacement: query, sessionKey: k, sessionIDLength: '8',
           scMaxEachPostBytes: '1000000', scMinPostsIntervalMs: '10', noGRPCHeader: true, xPaddingKey: unused,
           uplinkChunkSize: 4096, scMaxBufferedPosts: 30,
           xmux: {maxConcurrency: 16, maxConnections: 0, hMaxRequestTimes: 600-900, hKeepAlivePeriod: 45}})"),
       R"([{type: vless, udp: true, uuid: id, tls: false, network: xhttp, xhttp-opts: {path: /x, mode: packet-up,
           host: h, headers: {X-A: a}, x-padding-bytes: 100-200, session-id-placement: query, session-placement: query,
           session-id-key: k, session-key: k, session-id-length: '8', session-length: '8',
           sc-min-posts-interval-ms: '10', no-grpc-header: true, uplink-chunk-size: 4096,
           reuse-settings: {max-concurrency: '16', h-max-request-times: 600-900, h-keep-alive-period: 45}}}])"},
      {over("vless", "network: xhttp, xhttpSettings: {xPaddingObfsMode: true, xPaddingKey: k, xmux: {}}"),
       R"([{type: vless, udp: true, uuid: id, tls: false, network: xhttp,
           xhttp-opts: {x-padding-obfs-mode: true, x-padding-key: k}}])"},
  });
}

TEST_P(ClashInboundsTest, AppsThatCheckNoPinsAcceptACertificateThatSignsItself) {
  // A SHA-256 hash is 32 bytes, hence 64 hex digits.
  const std::string hash(64, 'a');
  subscription::Entry entry = EntryOf(over("trojan", "network: ws, security: tls"));
  // Entries share their inbound as a const object, so the test changes a copy and then points the
  // entry to it.
  subscription::InboundView inbound = *entry.Inbound;
  inbound.Certificates = {{.Sha256 = hash}};
  entry.Inbound = std::make_shared<const subscription::InboundView>(std::move(inbound));
  // Both forms get the same entry. The full one has to carry the certificate's hash beside
  // skip-cert-verify, so that an app which does check pins still has something to compare.
  const json::value proxy = Profile({.Entries = {entry}}).at("proxies").at(0);
  EXPECT_EQ(FindText(proxy, "fingerprint"), subscription::clash::MihomoCertFingerprint({hash}));
  EXPECT_EQ(At(proxy, "skip-cert-verify"), true);
  EXPECT_EQ(At(LegacyProfile({.Entries = {entry}}).at("proxies").at(0), "skip-cert-verify"), true);
}

// An endpoint changes a copy of the inbound's values, so the third one still has the path /p and
// the server name a.org after the first has replaced them. Five endpoints give three proxies: the
// last two are skipped, one for its empty dest and one for port 65536, which is above the highest
// port, 65535.
TEST_P(ClashInboundsTest, EachEndpointOverridesOnlyItsOwnProxy) {
  // The vlessRoute 258 is 0x0102 and replaces the third group of the UUID, 0000, with 0102. The
  // brackets around the IPv6 address are removed. The alpn 'h3, h2' still becomes http/1.1 because
  // the network is WebSocket. forceTls none removes the TLS keys along with tls, and forceTls tls
  // on a REALITY inbound leaves a bare tls: true without the REALITY names and keys. mihomoX25519
  // turns support-x25519mlkem768 off.
  Expect({
      {R"({protocol: vless, client: {id: 00000000-0000-4000-8000-000000000000},
           stream: {network: ws, wsSettings: {path: /p}, )" +
           tls + R"(}, endpoints: [
             {dest: '[2001:db8::1]', port: 8443, sni: cdn.org, alpn: 'h3, h2', fingerprint: ios, allowInsecure: true,
              pinnedPeerCertSha256: [other], path: /cdn, hostHeader: h, vlessRoute: '258', mihomoIpVersion: ipv6},
             {dest: example.org, forceTls: none},
             {dest: example.org, pinnedPeerCertSha256: [$OTHER_HEX]},
             {dest: '', port: 1}, {dest: a.org, port: 65536}]})",
       R"([{type: vless, udp: true, uuid: 00000000-0000-0102-8000-000000000000, server: '2001:db8::1', port: 8443,
           network: ws, ws-opts: {path: /cdn, headers: {Host: h}}, tls: true, servername: cdn.org, alpn: [http/1.1],
           client-fingerprint: ios, skip-cert-verify: true, pin-sha256: [other], ip-version: ipv6},
          {type: vless, udp: true, uuid: 00000000-0000-4000-8000-000000000000, network: ws, ws-opts: {path: /p},
           tls: false},
          {type: vless, udp: true, uuid: 00000000-0000-4000-8000-000000000000, network: ws, ws-opts: {path: /p},
           tls: true, servername: a.org, alpn: [http/1.1], client-fingerprint: safari, pin-sha256: [$OTHER_HEX],
           fingerprint: '$OTHER_PIN'}])"},
      {over("vless", reality("ab"),
            R"(endpoints: [{dest: example.org, isHost: true, sni: b.org, mihomoX25519: true},
                                                   {dest: example.org, forceTls: tls}])"),
       R"([{type: vless, udp: true, uuid: id, network: tcp, tls: true, servername: b.org, client-fingerprint: firefox,
           reality-opts: {public-key: '$KEY_URL', short-id: ab, support-x25519mlkem768: false}},
          {type: vless, udp: true, uuid: id, network: tcp, tls: true}])"},
  });
}

// For hysteria, bad optional parts are dropped and the proxy stays: a salamander mask without a
// password is passed over for the next one, and the ports "1-2-70000" give no ports key. A good
// range changes its separator, from 2000:3000 to 2000-3000.
TEST_P(ClashInboundsTest, WritesHysteriaAndTuic) {
  // A packetSize turns salamander into gecko, and 100-1200 is split into the two packet size keys.
  // The auth 123456 is quoted to stay a string. Pins go only to fingerprint here. Tuic without an
  // alpn gets h3 and spdy/3.1, and an endpoint's own list replaces both.
  Expect({
      {"{protocol: hysteria, client: {auth: '123456'}, stream: {" + tls + R"(, finalmask: {udp: [
           {type: salamander, settings: {}}, {type: salamander, settings: {password: mask}},
           {type: udphop, settings: {remotePorts: '2000:3000'}}]}}})",
       R"([{type: hysteria2, udp: true, password: '123456', sni: a.org, alpn: [h2], skip-cert-verify: true,
           client-fingerprint: safari, fingerprint: '$PIN', obfs: salamander, obfs-password: mask, ports: 2000-3000}])"},
      {"{protocol: hysteria, client: {auth: a}, stream: {finalmask: {quicParams: {udpHop: {ports: "
       "1-2-70000}}}}}",
       "[{type: hysteria2, udp: true, password: a}]"},
      {R"({protocol: hysteria, settings: {version: 2}, client: {auth: a},
           stream: {finalmask: {udp: [{type: salamander, settings: {password: mask, packetSize: 100-1200}}]}},
           endpoints: [{dest: example.org, sni: b.org, allowInsecure: true, pinnedPeerCertSha256: [$KEY_HEX]}]})",
       R"([{type: hysteria2, udp: true, password: a, sni: b.org, skip-cert-verify: true, fingerprint: '$PIN', obfs: gecko,
           obfs-password: mask, obfs-min-packet-size: 100, obfs-max-packet-size: 1200}])"},
      {over("tuic", "", R"(settings: {server: {private_key: SECRET, sni: a.org, congestion_control: cubic}},
           endpoints: [{dest: 0.0.0.0}, {dest: b.org, sni: b.org, alpn: [h3], allowInsecure: true}])"),
       R"([{type: tuic, uuid: id, password: pw, congestion-controller: cubic, udp-relay-mode: native, reduce-rtt: true,
           alpn: [h3, spdy/3.1], sni: a.org},
          {type: tuic, uuid: id, password: pw, congestion-controller: cubic, udp-relay-mode: native, reduce-rtt: true,
           alpn: [h3], sni: b.org, server: b.org, skip-cert-verify: true}])"},
  });
}

// Keys in URL base64 or hex are all expected in standard base64. Plain WireGuard has no public key
// in its settings, so it's derived from secretKey: $SERVER_SECRET and $SERVER_PUBLIC are a pair
// and have to be changed together.
TEST_P(ClashInboundsTest, WritesTunnels) {
  const std::string client = "client: {privateKey: '$KEY', allowedIPs: [10.0.0.2/32]}";
  Expect({
      {R"({protocol: wireguard, settings: {secretKey: '$SERVER_SECRET', mtu: 1400, dns: '1.1.1.1, ,dns.org'},
           client: {privateKey: '$KEY_URL', preSharedKey: $KEY_HEX, keepAlive: 20-30,
                    allowedIPs: [10.0.0.1/32, 'fd00::2/128', 10.0.0.2/32, '']}})",
       R"([{type: wireguard, udp: true, private-key: '$KEY', public-key: '$SERVER_PUBLIC', pre-shared-key: '$KEY',
           persistent-keepalive: 20, ip: 10.0.0.2, ipv6: 'fd00::2', mtu: 1400, dns: [1.1.1.1, dns.org]}])"},
      {"{protocol: amneziawg, " + client +
           R"(, settings: {server: {privateKey: SECRET, publicKey: '$SERVER_PUBLIC',
           jc: 4, s4: 50, h1: 5-10, i1: '<r 8>', primaryDns: 1.1.1.1, secondaryDns: dns.org}}})",
       R"([{type: wireguard, udp: true, private-key: '$KEY', public-key: '$SERVER_PUBLIC', ip: 10.0.0.2, mtu: 1370,
           dns: [1.1.1.1, dns.org], amnezia-wg-option: {jc: 4, s4: 50, h1: 5-10, i1: '<r 8>'}}])"},
      {"{protocol: amneziawg, " + client + R"(, settings: {server: {publicKey: '$SERVER_PUBLIC', mtu: 1300,
           secondaryDns: '2001:db8::53', rekeyTimeout: '5', disableCookies: true}}})",
       R"([{type: wireguard, udp: true, private-key: '$KEY', public-key: '$SERVER_PUBLIC', ip: 10.0.0.2, mtu: 1300,
           dns: ['2001:db8::53'], remote-dns-resolve: true,
           amnezia-wg-option: {rekey-timeout: '5', disable-cookies: true, version: 3}}])"},
  });
}

// Leaving a proxy out is preferred to writing one that can't connect. Examples are the short id
// abc, which has an odd number of hex digits, WebSocket over REALITY, trojan without TLS, a
// 16-byte key for a cipher that takes 32 bytes, two keys for the 2022 ChaCha20 cipher, and masks
// of an unknown type. Other inbounds lack a needed value, such as a client, a password or a tunnel
// address.
TEST_P(ClashInboundsTest, LeavesOutWhatMihomoWouldRefuseOrMisread) {
  // Each inbound goes through Expect by itself, which also expands the key names in it. To add a
  // case, change one thing in an inbound that is otherwise accepted, or it may be refused for
  // another reason.
  for (const std::string& inbound : std::vector<std::string>{
           over("mtproto", ""),
           over("vless", "network: kcp"),
           over("vless", "network: grpc"),
           over("vless", "network: grpc, grpcSettings: {serviceName: /a/b|Tun}"),
           over("vless", "security: xtls"),
           over("vless", "network: tcp, finalmask: {tcp: [{type: sudoku}]}"),
           over("vless",
                "network: xhttp, security: tls, tlsSettings: {alpn: [h3]}, "
                "finalmask: {udp: [{type: salamander, settings: {password: mask}}]}"),
           over("vless", "security: reality"),
           over("vless", "network: ws, " + reality("ab").substr(14)),
           over("vless", reality("abc")),
           over("vless", reality("ab", "chrome", "short")),
           over("vmess", httpHeader("/")),
           over("vmess", "network: xhttp"),
           over("trojan", "security: none"),
           over("trojan", "network: xhttp, security: tls"),
           shadowsocks(""),
           shadowsocks("2022-blake3-aes-128-gcm"),
           shadowsocks("aes-128-gcm", "network: ws"),
           shadowsocks("aes-128-gcm", "security: tls"),
           shadowsocks("aes-128-gcm", httpHeader("/a")),
           "{protocol: shadowsocks, settings: {method: 2022-blake3-aes-256-gcm}, client: {password: "
           "'$KEY16'}}",
           "{protocol: shadowsocks, settings: {method: 2022-blake3-chacha20-poly1305, password: '$KEY'}, "
           "client: {password: '$KEY'}}",
           "{protocol: vless}",
           "{protocol: hysteria, settings: {version: 1}, client: {auth: a}}",
           "{protocol: hysteria, client: {auth: a}, stream: {finalmask: {udp: [{type: sudoku}]}}}",
           "{protocol: tuic, client: {id: id}}",
           "{protocol: wireguard, client: {allowedIPs: [10.0.0.2/32]}}",
           "{protocol: wireguard, settings: {secretKey: '$SERVER_SECRET'}, stream: {finalmask: {udp: [{type: "
           "sudoku}]}}, client: {privateKey: '$KEY', allowedIPs: [10.0.0.2/32]}}",
           "{protocol: wireguard, client: {privateKey: '$KEY'}}",
           "{protocol: wireguard, client: {privateKey: junk, allowedIPs: [10.0.0.2/32]}}",
           "{protocol: amneziawg, client: {privateKey: '$KEY', allowedIPs: [10.0.0.2/32]}}",
       })
    Expect({{inbound, "[]"}});
}

// Legacy vmess keeps the server name but loses alpn, client-fingerprint and the pins, and trojan
// keeps alpn. Inbounds that the full form can write, such as vless, REALITY, httpupgrade, the obfs
// plugin and the 2022 ciphers, are expected to vanish here.
TEST_P(ClashInboundsTest, TheLegacyFormKeepsOnlyWhatItsAppCanUse) {
  // The cipher name is trimmed and matched in any case before it's mapped, so 'CHACHA20-POLY1305 '
  // gives chacha20-ietf-poly1305.
  ExpectLegacy({
      {shadowsocks("CHACHA20-POLY1305 "),
       "[{type: ss, udp: true, cipher: chacha20-ietf-poly1305, password: pw}]"},
      {over("vmess", "network: ws, wsSettings: {path: /p}, " + tls),
       R"([{type: vmess, udp: true, uuid: id, alterId: 0, cipher: aes-128-gcm, network: ws, ws-opts: {path: /p},
           tls: true, servername: a.org}])"},
      {over("trojan", tls),
       "[{type: trojan, udp: true, password: pw, network: tcp, sni: a.org, alpn: [h2]}]"},
      {over("vless", tls), "[]"},
      {over("trojan", reality("ab")), "[]"},
      {over("vmess", "network: httpupgrade"), "[]"},
      {"{protocol: vmess, client: {id: id, security: aes-128-cfb}}", "[]"},
      {shadowsocks("none"), "[]"},
      {shadowsocks("aes-128-gcm", httpHeader("/")), "[]"},
      {"{protocol: shadowsocks, settings: {method: 2022-blake3-aes-128-gcm}, client: {password: '$KEY16'}}",
       "[]"},
  });
}

// GoogleTest runs a TEST_P only for a suite that is instantiated with parameters, so the tests
// above depend on that.
TEST_ON_SQLITE(ClashInboundsTest);

}  // namespace
