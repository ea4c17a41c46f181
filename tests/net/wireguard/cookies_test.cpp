/*
 * Checks how handshakes are treated when too many arrive at once, and that cookies let honest
 * peers through. A flood repeats one stranger's initiation until the server counts as loaded; from
 * then on it answers an initiation without a valid cookie with a cookie reply, and the sender's
 * next attempt carries that cookie. Load fades within a second of the tunnel's clock, so a test
 * that has moved the time floods again just before the datagram it is about. The last test drives
 * the limiter alone, without a tunnel.
 */
#include <gmock/gmock.h>

#include "net/wireguard/tunnel_fixture.h"

namespace {

using namespace net::wireguard;
using namespace std::chrono_literals;
using test::Tunnel;
using testing::IsEmpty;
using testing::SizeIs;

const net::Endpoint attacker = net::Endpoint::Parse("198.51.100.7:7777").value();

// An initiation for the tunnel's server with a valid mac1, from a key that it doesn't know.
std::string strangersInitiation(Tunnel& tunnel) {
  test::TunnelEnd stranger(tunnel.Time, 3, attacker.Text());
  stranger.Configure(tunnel.ServerAsPeer());
  stranger.Engine.Send(test::UdpPacket("10.0.0.2", "10.0.0.1"));
  return stranger.Sent.at(0).Bytes;
}

// Returns the server's answers.
std::vector<test::Datagram> flood(Tunnel& tunnel, const std::string& datagram) {
  // Exceeds the calm burst by ten, so at least the last ten meet a loaded server when no time
  // passes between them.
  for (int i = 0; i < handshakeRates.Calm.Burst + 10; ++i) tunnel.Server.Receive(attacker, datagram);
  return tunnel.Server.TakeSent();
}

// Drops the answers to the stranger, so that what the server sends next is first in its list.
void flood(Tunnel& tunnel) { flood(tunnel, strangersInitiation(tunnel)); }

// Returns the client's next initiation, and keeps it from the server.
std::string retryOf(Tunnel& tunnel) {
  // Six seconds exceed the protocol's retry timeout of five seconds and its jitter, so the timers
  // send a new initiation.
  tunnel.Time.Now += 6s;
  tunnel.Client.Engine.RunTimers();
  return tunnel.Client.TakeSent().at(0).Bytes;
}

TEST(WireguardCookies, UnderLoadOnlyACookieForTheSendersOwnAddressIsAccepted) {
  // A cookie is bound to address and port and lasts two minutes. Only the first case keeps to all
  // of that; the others change the port, the address or the age, and get another cookie instead of
  // a response.
  const struct {
    const char* source;
    Duration delay;
    std::size_t answer;
  } cases[] = {
      {"192.0.2.2:40000", 0s, sizeof(Response)},
      {"192.0.2.2:40001", 0s, sizeof(CookieReply)},
      {"192.0.2.3:40000", 0s, sizeof(CookieReply)},
      {"192.0.2.2:40000", 120s, sizeof(CookieReply)},
  };
  for (const auto& [source, delay, answer] : cases) {
    Tunnel tunnel;
    flood(tunnel);
    EXPECT_FALSE(tunnel.Upload());
    EXPECT_THAT(tunnel.FromServer.at(0).Bytes, SizeIs(sizeof(CookieReply)));
    // A cookie reply is not charged to the peer, as nobody has been authenticated yet.
    EXPECT_EQ(tunnel.Server.FirstPeer().SentBytes, 0);

    const std::string withCookie = retryOf(tunnel);
    tunnel.Time.Now += delay;
    flood(tunnel);
    tunnel.Server.Receive(net::Endpoint::Parse(source).value(), withCookie);
    EXPECT_THAT(tunnel.Server.Sent.at(0).Bytes, SizeIs(answer)) << source;
  }
}

TEST(WireguardCookies, AResponderUsesACookieToo) {
  Tunnel tunnel;
  // With an endpoint the server can start the handshake, which makes the client the responder.
  tunnel.Server.Configure(tunnel.ClientAsPeer() + "endpoint=192.0.2.2:40000\n");
  flood(tunnel);
  // The loaded server meets the client's response with a cookie reply. Its own retry six seconds
  // later draws a second response, which carries the cookie.
  EXPECT_FALSE(tunnel.Download());
  tunnel.Time.Now += 6s;
  flood(tunnel);
  tunnel.Pass(0s);
  EXPECT_THAT(tunnel.Client.Delivered, SizeIs(1));
}

TEST(WireguardCookies, AForgedReplyDoesNotReplaceTheCookie) {
  Tunnel tunnel;
  flood(tunnel);
  tunnel.Upload();
  const std::string withCookie = retryOf(tunnel);
  std::string forged = tunnel.FromServer.at(0).Bytes;
  forged.replace(4, 4, withCookie, 4, 4);  // the index of the new initiation
  // This byte lies in the encrypted cookie, so the reply fits the pending handshake but fails
  // authentication. The attempt after it must still carry the genuine cookie.
  forged[40] ^= 1;
  tunnel.Client.Receive(tunnel.Server.Address, forged);
  tunnel.Time.Now += 6s;
  flood(tunnel);
  tunnel.Pass(0s);
  EXPECT_THAT(tunnel.Server.Delivered, SizeIs(1));
}

TEST(WireguardCookies, AFloodDisturbsNoSessionAndEndsAfterASecond) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  const std::string initiation = strangersInitiation(tunnel);
  EXPECT_THAT(flood(tunnel, initiation), SizeIs(testing::Ge(10)));
  EXPECT_TRUE(tunnel.Upload() && tunnel.Download());
  tunnel.Pass(1s);
  tunnel.Server.Receive(attacker, initiation);
  // Under load this would draw a cookie reply. Once calm, the server reads the initiation, finds
  // no such peer and stays silent.
  EXPECT_THAT(tunnel.Server.Sent, IsEmpty());
}

TEST(WireguardCookies, WithoutThePublicKeyAFloodIsNoLoad) {
  Tunnel tunnel;
  std::string initiation = strangersInitiation(tunnel);
  // Changes the ephemeral key, so mac1 no longer matches and the datagrams do not count towards
  // the load.
  initiation[10] ^= 1;
  EXPECT_THAT(flood(tunnel, initiation), IsEmpty());
  EXPECT_TRUE(tunnel.Upload());
}

TEST(WireguardCookies, WithCookiesDisabledAFloodGetsSilenceAndOthersConnect) {
  Tunnel tunnel("disable_cookies=true\n");
  // Too few to empty the bucket of their source, which may by chance be the client's too.
  const std::string initiation = strangersInitiation(tunnel);
  for (int i = 0; i < handshakeRates.Calm.Burst + 2; ++i) tunnel.Server.Receive(attacker, initiation);
  EXPECT_THAT(tunnel.Server.Sent, IsEmpty());
  EXPECT_TRUE(tunnel.Upload());
}

TEST(WireguardCookies, UnderLoadEachSourceAndAllTogetherAreLimited) {
  // The first pattern has no placeholders and gives one address. The second varies only the low
  // end of an IPv6 address, inside one /64, which counts as one source. The third gives a new IPv4
  // address each time, so only the common limit can hold it back.
  const struct {
    const char* addresses;
    net::Rate rate;
  } cases[] = {{"198.51.100.7", handshakeRates.Source},
               {"2001:db8::{}:{}", handshakeRates.Source},
               {"10.0.{}.{}", handshakeRates.Total}};
  for (const auto& [addresses, rate] : cases) {
    net::HandshakeLimiter limiter(handshakeRates);
    int admitted = 0;
    for (int i = 0; i <= 10'000; ++i) {
      const net::Ip source = net::Ip::Parse(fmt::format(fmt::runtime(addresses), i / 256, i % 256)).value();
      admitted += limiter.Admit(source, net::Moment(i * 100us));
    }
    // The attempts are spread over one second, so at most the burst and one second's refill may
    // pass. The lower bound catches a limiter that shuts everyone out.
    EXPECT_LE(admitted, rate.Burst + rate.PerSecond) << addresses;
    EXPECT_GE(admitted, rate.PerSecond / 10) << addresses;
  }
}

}  // namespace
