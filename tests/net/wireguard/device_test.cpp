/*
 * Runs whole devices over real UDP sockets on the loopback interface, each on a loop of its own. A
 * packet given to one device's Send is awaited with the other's Next, which gives up with an empty
 * string, so a lost packet fails a comparison and does not hang the test. The server is configured
 * first, because its port goes into the client's endpoint.
 */
#include <gmock/gmock.h>

#include "net/wireguard/device_fixture.h"

namespace {

using net::wireguard::Device;
using test::PeerLines;
using test::RunningDevice;
using test::UdpPacket;

const std::string up = UdpPacket("10.0.0.2", "10.0.0.1");
const std::string down = UdpPacket("10.0.0.1", "10.0.0.2");

TEST(WireguardDevice, CarriesBurstsAndAnswersFromTheAddressThatWasAsked) {
  const std::string settings = "jc=3\njmin=300\njmax=300\ni1=<d>\ni2=<r 4096>\ns4=5\n";
  RunningDevice server(1), client(2);
  ASSERT_TRUE(server.Configure(settings + PeerLines(2)));
  const std::string asked = fmt::format("127.0.0.9:{}", server.Port());
  ASSERT_TRUE(client.Configure(settings + PeerLines(1, asked)));
  client.Send(up);
  ASSERT_EQ(server.Next(), up);

  std::vector<std::string> burst(70, down);
  // Sizes both fall and rise, so runs of equal packets end in either way. The 28 bytes are bare
  // IPv4 and UDP headers, 20 and 8.
  for (const int size : {1420, 1420, 600, 600, 1420, 28})
    burst.push_back(UdpPacket("10.0.0.1", "10.0.0.2", size));
  server.With([&](Device& device) {
    for (const std::string& packet : burst) device.Send(packet);
  });
  for (const std::string& packet : burst) ASSERT_EQ(client.Next(), packet);
  EXPECT_EQ(client.FirstPeer().Endpoint->Text(), asked);
}

TEST(WireguardDevice, KeepsItsSocketUnlessThePortChanges) {
  RunningDevice server(1), client(2);
  ASSERT_TRUE(server.Configure(PeerLines(2)));
  const std::uint16_t port = server.Port();
  ASSERT_TRUE(server.Configure(PeerLines(2)));
  EXPECT_THAT(server.With(&Device::Status), testing::StartsWith(fmt::format("listen_port={}\n", port)));
  ASSERT_TRUE(server.Configure(fmt::format("listen_port={}\n{}", port, PeerLines(2))));
  ASSERT_TRUE(client.Configure(PeerLines(1, fmt::format("127.0.0.1:{}", port))));

  // The client holds this port, so the server cannot bind it and must keep the socket it has.
  const std::string taken = fmt::format("listen_port={}\n", client.Port());
  EXPECT_FALSE(server.Configure(taken + PeerLines(2)));
  client.Send(up);
  EXPECT_EQ(server.Next(), up) << "it stays on its port";

  // The port was named before and no longer is, which counts as a change. The earlier repeat
  // without a port changed nothing.
  ASSERT_TRUE(server.Configure(PeerLines(2)));
  EXPECT_NE(server.Port(), port);
  server.Send(down);
  EXPECT_EQ(client.Next(), down);

  EXPECT_FALSE(server.Configure(taken));
  EXPECT_EQ(server.With(&Device::Peers).size(), 0) << "all but the port is applied";
}

TEST(WireguardDevice, RunsTheEnginesTimers) {
  test::RunningSocket silent("127.0.0.1:0");
  RunningDevice client(2);
  ASSERT_TRUE(client.Configure("rekey_timeout=1\n" + PeerLines(1, silent.Local().Text())));
  // Only one packet is sent, so the second initiation can come only from a timer.
  client.Send(up);
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_EQ(silent.Next().size(), sizeof(net::wireguard::Initiation));
}

}  // namespace
