#include "net/wireguard/arrivals.h"

#include <gtest/gtest.h>

#include "net/wireguard/tunnel_fixture.h"

namespace net::wireguard {
namespace {

TEST(WireguardArrivals, EachPacketIsDeliveredOnceAndInItsOrderWhoeverOpensIt) {
  test::Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  Partner partner;
  Arrivals arrivals(tunnel.Server.Engine, partner);
  const Path path{tunnel.Server.Address, tunnel.Client.Address};
  for (std::size_t round = 0; round < 600; ++round) {
    std::vector<std::string> packets;
    for (std::size_t i = 0; i < round % 90; ++i) {
      packets.push_back(test::UdpPacket("10.0.0.2", "10.0.0.1", i % 7 ? 1400 : 40 + i));
      tunnel.Client.Engine.Send(packets.back());
    }
    auto datagrams = tunnel.Client.TakeSent();
    if (round % 3 == 0 && !datagrams.empty()) {
      datagrams.back().Bytes.back() ^= 1;
      packets.pop_back();
    }
    for (test::Datagram& datagram : datagrams)
      arrivals.Add(path,
                   Buffer(reinterpret_cast<std::uint8_t*>(datagram.Bytes.data()), datagram.Bytes.size()));
    tunnel.Server.Delivered.clear();
    arrivals.Deliver(round % 4 > 0);
    ASSERT_TRUE(tunnel.Server.Delivered == packets) << round;
  }
}

}  // namespace
}  // namespace net::wireguard
