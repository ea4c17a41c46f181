#include <set>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "net/wireguard/tunnel_fixture.h"

namespace {

using namespace net::wireguard;
using test::Tunnel;
using testing::ElementsAre;
using testing::MatchesRegex;

TEST(WireguardFramer, ChainPacketsAndJunkGoBeforeTheInitiation) {
  Tunnel tunnel(
      "jc=100\njmin=5\njmax=8\ni1=<b 0xc7><r 8><b 00><rc 4><rd 3><t>\ni2=no tag\n"
      "i3=ignored <b 0A0b> text < dz  3 ><d><ds><rd 1 more>\ni4=<r -1>\ni5=<d>\n");
  ASSERT_TRUE(tunnel.Upload());
  const auto hexOf = [&](std::size_t i) { return HexEncode(tunnel.FromClient.at(i).Bytes); };
  EXPECT_THAT(hexOf(0), MatchesRegex("c7.{16}00([4-7].){4}(3[0-9]){3}6b49e010"));
  EXPECT_THAT(hexOf(0), testing::Not(MatchesRegex("c70{16}.*")));
  EXPECT_THAT(hexOf(1), MatchesRegex("0a0b0000003[0-9]"));
  EXPECT_EQ(hexOf(2), "");
  std::set<std::size_t> junkSizes;
  for (std::size_t i = 3; i < 103; ++i) junkSizes.insert(tunnel.FromClient.at(i).Bytes.size());
  EXPECT_THAT(junkSizes, ElementsAre(5, 6, 7));
  EXPECT_EQ(tunnel.FromClient.at(103).Bytes.size(), sizeof(Initiation));
  EXPECT_EQ(tunnel.FromServer.size(), 1) << "a response has none";
}

TEST(WireguardFramer, TransportThatLooksLikeAHandshakeIsNotLost) {
  Tunnel tunnel(
      "s1=30\ns2=50\ns3=70\ns4=15\nrandom_trailers=true\nh1=0-1399999999\nh2=1400000000-2799999999\n"
      "h3=2800000000-4199999999\nh4=4200000000-4294967295\n");
  for (int i = 0; i < 200; ++i) ASSERT_TRUE(tunnel.Upload(400)) << i;
}

std::size_t longestOfManySmall(Tunnel& tunnel) {
  std::size_t longest = 0;
  for (int i = 0; i < 200; ++i) {
    EXPECT_TRUE(tunnel.Download(40));
    longest = std::max(longest, tunnel.FromServer.back().Bytes.size());
  }
  return longest;
}

TEST(WireguardFramer, RandomTrailersGrowWithTheTrafficUpToTheMtu) {
  const auto justBelow = [](std::size_t limit) {
    return testing::AllOf(testing::Lt(limit), testing::Gt(limit * 0.8));
  };
  Tunnel tunnel("random_trailers=true\n");
  ASSERT_TRUE(tunnel.Upload());
  EXPECT_THAT(longestOfManySmall(tunnel), justBelow(500));
  ASSERT_TRUE(tunnel.Upload(1000));
  EXPECT_THAT(longestOfManySmall(tunnel), justBelow(1016));
  ASSERT_TRUE(tunnel.Upload(60'000));
  EXPECT_THAT(longestOfManySmall(tunnel), justBelow(1452));

  tunnel.Client.Configure("random_trailers=true\ncontent_padding_addition=1\n" + tunnel.ServerAsPeer());
  ++tunnel.Client.Address.Port;
  ASSERT_TRUE(tunnel.Upload());
  EXPECT_THAT(longestOfManySmall(tunnel), justBelow(500));
}

TEST(WireguardFramer, NoDatagramExceedsWhatUdpCarries) {
  const struct {
    const char* settings;
    std::size_t largestPacket;
  } cases[] = {
      {"", 65'475},
      {"s1=65359\ns2=65415\ns4=65400\nrandom_trailers=true\n", 75},
      {"s4=65000\ncontent_padding_addition=4294967295\n", 475},
  };
  for (const auto& [settings, largestPacket] : cases) {
    Tunnel tunnel(settings);
    EXPECT_TRUE(tunnel.Upload(40) && tunnel.Upload(largestPacket)) << settings;
    EXPECT_FALSE(tunnel.Upload(largestPacket + 1)) << settings;
    for (const auto& datagram : tunnel.FromClient) EXPECT_LE(datagram.Bytes.size(), largestDatagram);
  }
}

}  // namespace
