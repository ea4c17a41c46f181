/*
 * Passes stored inbounds through GenXrayInboundConfig and compares the JSON texts that come out
 * with the form meant for the core. One call handles the settings, stream settings, sniffing and
 * listen address together, and some results depend on two of them, such as the Shadowsocks network
 * on the transport. Written is applied to both sides, so line breaks and indents in the literals
 * don't count.
 */
#include "core/assembly/inbound_config.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

using test::Json;
using test::Written;

TEST(InboundConfigTest, TakesOutWhatTheCoreDoesNotKnow) {
  // Fields can be dropped, renamed or added. A vless client without an id goes, while the 5 in the
  // vmess list isn't an object and stays. WireGuard clients turn into peers: keepAlive "25"
  // becomes the number 25, 0 is left out, and the disabled client disappears. A list already
  // called "peers" isn't touched. Shadowsocks "none" is replaced both in the settings and in each
  // client, but with a 2022 method the client's own method is removed. An empty text counts as an
  // empty object.
  const struct {
    const char* Protocol;
    const char* Settings;
    const char* CoreSettings;
  } cases[] = {
      {"vless", R"({"encryption": "x", "decryption": "none"})", R"({"decryption": "none"})"},
      {"vless",
       R"({"clients": [{"id": "a", "flow": "xtls-rprx-vision", "level": 1, "limitIp": 2}, {"email": "b"}]})",
       R"({"clients": [{"id": "a"}]})"},
      {"vmess", R"({"clients": [{"id": "a", "security": "auto"}, 5]})", R"({"clients": [{"id": "a"}, 5]})"},
      {"masque", R"({"clients": [{"email": "a", "password": "p"}]})",
       R"({"clients": [{"email": "a", "pass": "p"}]})"},
      {"hysteria", "{}", R"({"version": 2})"},
      {"wireguard",
       R"({"mtu": 1420, "clients": [
           {"email": "a", "publicKey": "a2tra2tra2tra2tra2tra2tra2tra2tra2tra2tra2s=", "allowedIPs": ["10.0.0.2/32"],
            "preSharedKey": "c3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3M=",
            "keepAlive": "25", "privateKey": "never", "enable": true},
           {"email": "b", "publicKey": "bGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGw=", "keepAlive": 0},
           {"email": "off", "publicKey": "a2tra2tra2tra2tra2tra2tra2tra2tra2tra2tra2s=", "enable": false}]})",
       R"({"mtu": 1420, "peers": [
           {"email": "a", "level": 0, "publicKey": "a2tra2tra2tra2tra2tra2tra2tra2tra2tra2tra2s=", "allowedIPs": ["10.0.0.2/32"],
            "preSharedKey": "c3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3Nzc3M=",
            "keepAlive": 25},
           {"email": "b", "level": 0, "publicKey": "bGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGw="}]})"},
      {"wireguard", R"({"peers": [1]})", R"({"peers": [1]})"},
      {"shadowsocks", R"({"method": "none", "clients": [{"password": "a"}]})",
       R"({"method": "chacha20-ietf-poly1305",
           "clients": [{"password": "a", "method": "chacha20-ietf-poly1305"}]})"},
      {"shadowsocks",
       R"({"method": "2022-blake3-aes-128-gcm", "clients": [{"password": "MDEyMzQ1Njc4OWFiY2RlZg==", "method": "x"}]})",
       R"({"method": "2022-blake3-aes-128-gcm", "clients": [{"password": "MDEyMzQ1Njc4OWFiY2RlZg=="}]})"},
      {"trojan", "", "{}"},
  };
  // No stream settings are given here, and the vless client's flow is dropped along with the
  // fields that are not for the core.
  for (const auto& [protocol, settings, coreSettings] : cases) {
    const Inbound inbound{.Protocol = protocol, .Settings = {settings}};
    EXPECT_EQ(Written(core::GenXrayInboundConfig(inbound).Settings.Text), Written(coreSettings)) << settings;
  }
}

// These clients have one password, so a connection can't tell them apart and just one may be
// served. The choice must not depend on the order of the list, or the same password could count
// for another client after a reordering.
TEST(InboundConfigTest, TheSameOfSeveralNamesakesIsServedInAnyOrder) {
  const auto served = [](const char* clients) {
    // The doubled braces are how fmt writes a literal brace; the single pair takes the clients.
    const Inbound inbound{.Protocol = "trojan", .Settings = {fmt::format(R"({{"clients": [{}]}})", clients)}};
    return Written(Json(core::GenXrayInboundConfig(inbound).Settings.Text).at("clients"));
  };
  const char* ann = R"({"email": "ann", "password": "p"})";
  const char* bob = R"({"email": "bob", "password": "p"})";
  const char* away = R"({"email": "aaron", "password": "p", "enable": false})";
  // "aaron" would sort first but is disabled and drops out before the choice. Of the other two
  // "ann" sorts before "bob" and wins, though it is listed last.
  EXPECT_EQ(served(fmt::format("{}, {}, {}", away, bob, ann).c_str()), Written(fmt::format("[{}]", ann)));
  EXPECT_EQ(served(fmt::format("{}, {}", ann, bob).c_str()), Written(fmt::format("[{}]", ann)));
  // With "ann" gone, "bob" is served: a disabled namesake doesn't hold the password back from an
  // enabled one.
  EXPECT_EQ(served(fmt::format("{}, {}", away, bob).c_str()), Written(fmt::format("[{}]", bob)));
}

// WireGuard identifies a peer by its public key, so two peers with one key can't stand side by
// side. They are joined rather than dropped, which keeps both tunnel addresses reachable.
TEST(InboundConfigTest, TunnelsWithOneKeyGoOnAsOnePeer) {
  const std::string key = R"("publicKey": "a2tra2tra2tra2tra2tra2tra2tra2tra2tra2tra2s=")";
  const std::string settings = R"({"clients": [{"email": "b", "allowedIPs": ["10.0.0.3/32"], )" + key +
                               R"(}, {"email": "a", "allowedIPs": ["10.0.0.2/32"], )" + key + "}]}";
  EXPECT_EQ(
      Written(core::GenXrayInboundConfig({.Protocol = "wireguard", .Settings = {settings}}).Settings.Text),
      Written(R"({"peers": [{"email": "a", "level": 0, "allowedIPs": ["10.0.0.2/32", "10.0.0.3/32"], )" +
              key + "}]}"));
}

TEST(InboundConfigTest, KeepsWhatOnlyClientsReadToItself) {
  // The stored hysteria version 1 must be overwritten with 2. In the xhttp settings the empty
  // headers and the nested xmux go, while the unknown "x" beside xmux has to stay.
  const Inbound inbound{.Listen = "::1",
                        .Port = 443,
                        .Protocol = "hysteria",
                        .StreamSettings = {R"({"network": "xhttp", "hysteriaSettings": {"version": 1},
                            "xhttpSettings": {"path": "/", "headers": {}, "extra": {"xmux": {}, "x": 1}}})"},
                        .Tag = "in",
                        .Sniffing = {R"({"enabled": true})"}};
  const core::InboundConfig config = core::GenXrayInboundConfig(inbound);
  EXPECT_EQ(Written(config.StreamSettings.Text),
            Written(R"({"network": "xhttp", "hysteriaSettings": {"version": 2},
                        "xhttpSettings": {"path": "/", "extra": {"x": 1}}})"));
  // Listen holds JSON text and not a bare address, hence the quotes inside the literal.
  EXPECT_EQ(config.Listen.Text, R"("::1")");
  EXPECT_EQ(config.Sniffing, inbound.Sniffing);
  // std::tie builds tuples of references, so port and tag are compared in one step.
  EXPECT_EQ(std::tie(config.Port, config.Tag), std::tie(inbound.Port, inbound.Tag));
}

// A WebSocket connection normally starts with an HTTP/1.1 upgrade request. If TLS settled on h2 or
// h3 through ALPN, that request would not be understood.
TEST(InboundConfigTest, WebSocketOffersOnlyHttp1) {
  const auto stream = [](const char* network, const char* alpn) {
    // Input and expected text come from the same template, so the ALPN list is the one thing that
    // may differ.
    return fmt::format(R"({{"network": "{}", "security": "tls", "tlsSettings": {{"alpn": {}}}}})", network,
                       alpn);
  };
  // The second list has no http/1.1 to keep and still ends up with it, so the list is replaced and
  // not just filtered. Another transport such as grpc keeps its own list.
  const std::array<const char*, 3> cases[] = {{"ws", R"(["h2", "http/1.1"])", R"(["http/1.1"])"},
                                              {"ws", R"(["h3", "h2"])", R"(["http/1.1"])"},
                                              {"grpc", R"(["h2"])", R"(["h2"])"}};
  for (const auto& [network, stored, built] : cases) {
    const auto config =
        core::GenXrayInboundConfig({.Protocol = "vless", .StreamSettings = {stream(network, stored)}});
    EXPECT_EQ(Written(config.StreamSettings.Text), Written(stream(network, built)));
  }
}

// mKCP runs over UDP on the inbound's port, so Shadowsocks can't listen for UDP there too.
TEST(InboundConfigTest, MkcpHasItsUdpPortToItself) {
  // The network may be stored as a comma-separated text or as a list, and both give the text
  // "tcp". "udp" alone stays, since removing it would leave no network at all. Over a tcp
  // transport nothing collides and both remain.
  const std::array<const char*, 3> cases[] = {{"kcp", R"("tcp,udp")", R"("tcp")"},
                                              {"kcp", R"(["tcp", "udp"])", R"("tcp")"},
                                              {"kcp", R"("udp")", R"("udp")"},
                                              {"tcp", R"("tcp,udp")", R"("tcp,udp")"}};
  for (const auto& [transport, stored, built] : cases) {
    const auto config =
        core::GenXrayInboundConfig({.Protocol = "shadowsocks",
                                    .Settings = {fmt::format(R"({{"network": {}}})", stored)},
                                    .StreamSettings = {fmt::format(R"({{"network": "{}"}})", transport)}});
    EXPECT_EQ(Written(Json(config.Settings.Text).at("network")), Written(built));
  }
}

TEST(InboundConfigTest, NoInboundIsOpenForLackOfUsers) {
  // Gives the number of entries in the named list. at() throws when the list is absent, so the
  // first check below also proves that a missing "clients" list is created.
  const auto usersOf = [](const char* protocol, const char* settings, const char* list) {
    const Inbound inbound{.Protocol = protocol, .Settings = {settings}};
    return Json(core::GenXrayInboundConfig(inbound).Settings.Text).at(list).as_array().size();
  };
  // An entry is put in where the list would otherwise be missing or empty. With "noauth" the
  // inbound is open by choice, and its empty list stays empty.
  EXPECT_EQ(usersOf("shadowsocks", R"({"method": "2022-blake3-aes-128-gcm"})", "clients"), 1u);
  EXPECT_EQ(usersOf("mixed", R"({"auth": "password", "accounts": []})", "accounts"), 1u);
  EXPECT_EQ(usersOf("mixed", R"({"auth": "noauth", "accounts": []})", "accounts"), 0u);
}

TEST(InboundConfigTest, BrokenTextsNeverOpenAnInbound) {
  // "[]" is valid JSON but not an object, and the stream text breaks off in the middle. Both are
  // passed on as quoted JSON strings instead of being replaced by defaults, which could drop the
  // security setting.
  const core::InboundConfig config = core::GenXrayInboundConfig(
      {.Protocol = "trojan", .Settings = {"[]"}, .StreamSettings = {"{\"security\""}, .Sniffing = {"{"}});
  EXPECT_EQ(config.Settings.Text, R"("[]")");  // the core refuses a text in place of an object
  EXPECT_EQ(config.StreamSettings.Text, R"("{\"security\"")");
  // Unreadable sniffing is simply left empty, unlike the other two texts.
  EXPECT_EQ(config.Sniffing.Text, "");
  // An inbound without a listen address gets one that covers all IPv4 interfaces.
  EXPECT_EQ(config.Listen.Text, R"("0.0.0.0")");
}

}  // namespace
