/*
 * Checks with two tables how listening sockets are judged. The first derives the transports of an
 * inbound from its protocol, stream settings and protocol settings; the second decides whether two
 * listen addresses get in each other's way. Both compare plain results, so a new rule needs only a
 * new row.
 */
#include "model/ports.h"

#include <gtest/gtest.h>

#include "model/protocols.h"
#include "support/json.h"

namespace {

TEST(PortsTest, KnowsTheTransportsOfAnInbound) {
  // For xhttp under TLS, h3 must be the only ALPN entry to mean UDP; with h2 beside it the answer
  // is TCP, and on network tcp the entry changes nothing. For masque the same pair means both
  // transports. A "udp" setting counts only as a boolean, not as the text "true", and JSON null in
  // place of an object has to be survived.
  const struct {
    const char* Protocol;
    const char* Stream;
    const char* Settings;
    const char* Transports;
  } cases[] = {
      {"hysteria", "{}", "{}", "udp"},
      {"mtproto", "{}", "{}", "tcp"},
      {"vless", R"({"network": "kcp"})", "{}", "udp"},
      {"vless", R"({"network": "xhttp", "security": "tls", "tlsSettings": {"alpn": ["h3"]}})", "{}", "udp"},
      {"vless", R"({"network": "xhttp", "security": "tls", "tlsSettings": {"alpn": ["h3", "h2"]}})", "{}",
       "tcp"},
      {"vless", R"({"network": "tcp", "security": "tls", "tlsSettings": {"alpn": ["h3"]}})", "{}", "tcp"},
      {"vless", "null", "null", "tcp"},
      {"mixed", "{}", R"({"udp": true})", "tcpudp"},
      {"mixed", "{}", R"({"udp": "true"})", "tcp"},
      {"shadowsocks", R"({"network": "tcp"})", R"({"network": "tcp, udp"})", "tcpudp"},
      {"shadowsocks", R"({"network": "kcp"})", R"({"network": "UDP"})", "tcp"},
      {"tunnel", "{}", R"({"allowedNetwork": "udp"})", "udp"},
      {"tunnel", "{}", R"({"network": "tcp,udp", "allowedNetwork": "udp"})", "tcpudp"},
      {"masque", R"({"tlsSettings": {"alpn": ["h2"]}})", "{}", "tcp"},
      {"masque", R"({"tlsSettings": {"alpn": ["h3", "h2"]}})", "{}", "tcpudp"},
      {"masque", "{}", "{}", "udp"},
      {"vmess", "{}", "{}", "tcp"},
      {"trojan", "{}", "{}", "tcp"},
      {"http", "{}", "{}", "tcp"},
      {"tun", "{}", "{}", "tcp"},
  };
  // A protocol that doesn't listen on plain TCP or plain UDP needs at least one row above, so one
  // whose transports depend on settings can't be added untested.
  for (const ProtocolInfo& protocol : Protocols())
    EXPECT_TRUE(protocol.ListensOn == Tcp || protocol.ListensOn == Udp ||
                std::ranges::count(cases, protocol.Name, [](auto& one) { return one.Protocol; }))
        << "On what does " << protocol.Name << " listen? Tell ListensOn, or InboundTransports and here";
  for (const auto& [protocol, stream, settings, transports] : cases)
    EXPECT_EQ(TransportTagSuffix(InboundTransports(protocol, test::Json(stream), test::Json(settings))),
              transports)
        << protocol << stream << settings;
}

TEST(PortsTest, KnowsWhichAddressesOverlap) {
  const struct {
    Bind A, B;
    bool Overlap;
  } cases[] = {
      {{""}, {"127.0.0.1"}, true},
      {{"127.0.0.1"}, {"127.0.0.2"}, false},
      {{"::", true}, {"0.0.0.0", true}, true},
      {{"::", true}, {"127.0.0.1"}, false},
      {{"::", true}, {"::ffff:127.0.0.1"}, false},
      {{"::"}, {"127.0.0.1"}, true},
      {{"localhost"}, {"127.0.0.1"}, false},
      {{"localhost"}, {"localhost"}, true},
      {{"localhost"}, {"::", true}, true},
  };
  // Overlap has no direction, so every pair is asked in both orders.
  for (const auto& [a, b, overlap] : cases) {
    EXPECT_EQ(ListenOverlaps(a, b), overlap) << a.Listen << " " << b.Listen;
    EXPECT_EQ(ListenOverlaps(b, a), overlap) << b.Listen << " " << a.Listen;
  }
}

}  // namespace
