/*
 * Checks how the address of a client is derived from the connection's peer and the proxy headers,
 * and how addresses are grouped into networks. Both are tables of input and expected result, and
 * the failing row is named in the message.
 */
#include "web/client_address.h"

#include <gtest/gtest.h>

namespace {

TEST(ClientAddressTest, BelievesOnlyTrustedProxies) {
  const std::string loopback = "127.0.0.1/32,::1/128";
  // The blank and the unreadable entry must not keep the range behind them from being used.
  const std::string wider = "127.0.0.1/32, ,nonsense, 10.0.0.0/8";
  // Where X-Real-IP contradicts the last forwarded address, or comes twice with different values,
  // the peer's own address is expected.
  const struct {
    std::string trusted;
    std::string peer;
    std::vector<web::Header> headers;
    std::string client;
  } cases[] = {
      {loopback, "203.0.113.5", {{"X-Forwarded-For", "198.51.100.7"}}, "203.0.113.5"},
      {loopback, "127.0.0.1", {}, "127.0.0.1"},
      {loopback, "127.0.0.1", {{"X-Forwarded-For", "198.51.100.7, 10.0.0.1"}}, "10.0.0.1"},
      {wider, "127.0.0.1", {{"X-Forwarded-For", "198.51.100.7, 10.0.0.1"}}, "198.51.100.7"},
      {wider, "127.0.0.1", {{"X-Forwarded-For", "10.0.0.2, 10.0.0.1"}}, "10.0.0.2"},
      // A proxy that adds a line of its own below the caller's.
      {wider,
       "127.0.0.1",
       {{"X-Forwarded-For", "1.2.3.4"}, {"x-forwarded-for", "198.51.100.7"}},
       "198.51.100.7"},
      {loopback, "::1", {{"X-Real-IP", "198.51.100.7"}, {"X-Forwarded-For", "198.51.100.8"}}, "::1"},
      // A CDN in front of nginx, and a visitor who has sent a false address through it.
      {wider,
       "::ffff:127.0.0.1",
       {{"X-Real-IP", "10.0.0.1"}, {"X-Forwarded-For", "1.2.3.4, 198.51.100.7, 10.0.0.1"}},
       "198.51.100.7"},
      {loopback,
       "::1",
       {{"X-Real-IP", "198.51.100.7"}, {"X-Forwarded-For", "198.51.100.7:80"}},
       "198.51.100.7"},
      {loopback, "::1", {{"X-Real-IP", "198.51.100.7"}, {"X-Real-IP", "198.51.100.8"}}, "::1"},
      {loopback, "::1", {{"X-Real-IP", "[2001:DB8:0::1]:80"}}, "2001:db8::1"},
      {loopback, "::ffff:127.0.0.1", {{"X-Real-IP", "::ffff:198.51.100.7"}}, "198.51.100.7"},
      {wider, "127.0.0.1", {{"X-Forwarded-For", "198.51.100.7, name, 10.0.0.1"}}, "10.0.0.1"},
      {loopback, "127.0.0.1", {{"X-Forwarded-For", "name"}}, "127.0.0.1"},
      {loopback, "", {{"X-Real-IP", "198.51.100.7"}}, "unknown"},
  };
  for (const auto& [trusted, peer, headers, client] : cases) {
    web::Request request{.Headers = headers, .RemoteAddress = peer};
    EXPECT_EQ(web::ClientAddress(request, trusted), client)
        << peer << " " << request.JoinedHeader("X-Forwarded-For") << " / " << trusted;
  }
}

// An IPv6 address is cut to its first four groups, which is a /64, while IPv4 stays whole. The
// mapped form must give the same result as plain IPv4, or one client would count as two.
TEST(ClientAddressTest, WhoeverHasAnIPv6NetworkIsOneClient) {
  for (const auto& [address, network] :
       std::map<std::string, std::string>{{"2001:db8:1:2:3::4", "2001:db8:1:2::"},
                                          {"198.51.100.7", "198.51.100.7"},
                                          {"::ffff:198.51.100.7", "198.51.100.7"},
                                          {"fe80::1%eth0", "fe80::1%eth0"},
                                          {"unknown", "unknown"}})
    EXPECT_EQ(web::NetworkOf(address), network) << address;

  // The /56 keeps the upper half of the fourth group, so 02ff becomes 0200, and the /48 drops that
  // group.
  for (const auto& [address, networks] : std::map<std::string, std::vector<std::string>>{
           {"2001:db8:1:2ff:3::4", {"2001:db8:1:200::/56", "2001:db8:1::/48"}},
           {"198.51.100.7", {"198.51.100.0/24"}},
           {"::ffff:198.51.100.7", {"198.51.100.0/24"}},
           {"unknown", {}}})
    EXPECT_EQ(web::NetworksAround(address), networks) << address;
}

}  // namespace
