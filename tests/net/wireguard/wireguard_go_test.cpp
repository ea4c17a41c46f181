// A device against Debian's wireguard-go, in a network namespace of the test's own.
#include <set>

#include "net/own_network_fixture.h"
#include "net/wireguard/wireguard_go_fixture.h"

namespace {

using namespace std::chrono_literals;

// Both ends must hold this same key: peerAt gives it to wireguard-go, and the tests add it to the
// device's configuration. With different keys no handshake would succeed.
const std::string presharedKey = test::TunnelKeys(3).Private;

test::WireguardGo::Options peerAt(const std::string& endpoint) {
  return {.PrivateKey = test::TunnelKeys(2).Private,
          .Address = "10.0.0.2/24",
          .PeerKey = test::TunnelKeys(1).Public,
          .PresharedKey = presharedKey,
          .AllowedIPs = "10.0.0.1/32",
          .Endpoint = endpoint};
}

void withTunnels(const std::function<void()>& test) {
  if (!test::HasTunnels()) GTEST_SKIP() << "needs /dev/net/tun";
  test::WithOwnNetwork(test);
}

constexpr std::size_t headers = 28;  // of IPv4 and UDP

// The socket inside gets just the UDP payload, so the headers are cut off before comparing. The
// size counts them: 29 bytes leave a payload of one.
bool arrivesThere(test::RunningDevice& device, test::RunningSocket& inside, std::size_t size) {
  const std::string packet = test::UdpPacket("10.0.0.1", "10.0.0.2", size);
  device.Send(packet);
  return inside.Next() == packet.substr(headers);
}

// The headers are not compared, because the sending side writes them itself; the whole size and
// the payload at the end must fit.
bool arrivesHere(test::RunningDevice& device, test::RunningSocket& inside, std::size_t size) {
  const std::string payload = test::UdpPacket("10.0.0.2", "10.0.0.1", size).substr(headers);
  inside.Send("10.0.0.1:7", payload);
  const std::string packet = device.Next();
  return packet.size() == size && packet.ends_with(payload);
}

TEST(WireguardGo, ConnectsToADevice) {
  withTunnels([] {
    test::RunningDevice device(1);
    // The device is told no endpoint for its peer, so wireguard-go has to make contact. That is
    // why arrivesHere comes first in the loop below.
    ASSERT_TRUE(
        device.Configure("listen_port=2000\n" + test::PeerLines(2) + "preshared_key=" + presharedKey));
    const test::WireguardGo peer(peerAt("127.0.0.1:2000"));
    test::RunningSocket inside("10.0.0.2:7");
    for (const std::size_t size : {29, 100, 1024, 1419, 1420}) {
      ASSERT_TRUE(arrivesHere(device, inside, size)) << size;
      ASSERT_TRUE(arrivesThere(device, inside, size)) << size;
    }
  });
}

TEST(WireguardGo, AcceptsADeviceAndLosesNothingWhenItRekeys) {
  withTunnels([] {
    // Here the peer knows no endpoint, so the device must send first, and the order of the two
    // checks is the other way round.
    const test::WireguardGo peer(peerAt(""));
    test::RunningSocket inside("10.0.0.2:7");
    test::RunningDevice device(1);
    ASSERT_TRUE(device.Configure("rekey_after_time=1\nrekey_timeout=1\n" +
                                 test::PeerLines(2, "127.0.0.1:1000") + "preshared_key=" + presharedKey));
    const Context patience = Context().WithTimeout(30s);
    std::set<UnixMs> handshakes;
    // Goes on until three different handshake times were seen, at most for the 30 seconds above.
    // Sizes run from 29 to 1420, the tunnel's MTU: round 1391 sends 1420 bytes, and round 1392
    // starts again at 29.
    for (std::size_t round = 0; handshakes.size() < 3; ++round) {
      ASSERT_FALSE(patience.Ended());
      ASSERT_TRUE(arrivesThere(device, inside, 29 + round % 1392)) << round;
      ASSERT_TRUE(arrivesHere(device, inside, 29 + round % 1392)) << round;
      handshakes.insert(device.FirstPeer().LastHandshake);
    }
  });
}

}  // namespace
