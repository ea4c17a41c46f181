// A device against Debian's wireguard-go, in a network namespace of the test's own.
#include <set>

#include <gmock/gmock.h>
#include <sched.h>
#include <signal.h>
#include <unistd.h>

#include "base/child_process.h"
#include "base/encoding.h"
#include "base/text.h"
#include "net/wireguard/device_fixture.h"

namespace {

using namespace std::chrono_literals;

const std::string presharedKey = test::TunnelKeys(3).Private;

std::string base64Of(std::string_view hex) { return Base64Encode(HexDecode(hex).value()); }

// Children are forked by another thread, so they must be led into this thread's namespace.
Command inOwnNetwork(const std::string& words, std::string input = "") {
  const std::string enter = fmt::format("--net=/proc/{}/task/{}/ns/net ", getpid(), gettid());
  return {.Program = "nsenter", .Arguments = Split(enter + words, ' '), .Input = std::move(input)};
}

void run(const std::string& words, std::string input = "") {
  const auto finished = RunCommand(Context().WithTimeout(30s), inOwnNetwork(words, std::move(input)));
  ASSERT_TRUE(finished) << finished.error().Text;
  ASSERT_EQ(finished->Status, 0) << words << ": " << finished->Errors;
}

// It listens on port 1000 and is 10.0.0.2 inside the tunnel.
class WireguardGo {
 public:
  explicit WireguardGo(std::string_view peerLines) {
    Command command = inOwnNetwork("wireguard-go -f " + name_);
    command.Environment = {{"LOG_LEVEL", "verbose"}};
    const auto watch = [this](std::string_view line) {
      if (line.contains("UAPI listener started") || line.contains("now Up")) ready_.Push(line);
    };
    child_ =
        ChildProcess::Start(command, {.Line = watch, .Ended = [this](const Finished&) { ready_.Push(""); }})
            .value();
    EXPECT_TRUE(ready_.Next() != "" && ready_.Next() != "") << "wireguard-go didn't start";
    run(fmt::format("wg setconf {} /dev/stdin", name_),
        fmt::format("[Interface]\nPrivateKey={}\nListenPort=1000\n"
                    "[Peer]\nPublicKey={}\nPresharedKey={}\nAllowedIPs=10.0.0.1/32\n{}",
                    base64Of(test::TunnelKeys(2).Private), base64Of(test::TunnelKeys(1).Public),
                    base64Of(presharedKey), peerLines));
    run("ip -batch -",
        fmt::format("link set lo up\naddress add 10.0.0.2/24 dev {0}\nlink set {0} up\n", name_));
  }

  // Only an orderly end removes its control socket, which lies outside the namespace.
  ~WireguardGo() {
    child_->Signal(SIGTERM);
    child_->WaitFor(5s);
  }

 private:
  const std::string name_ = fmt::format("wg{}", gettid());
  test::Inbox ready_;
  std::unique_ptr<ChildProcess> child_;
};

// Runs the test on a thread whose network is empty; the loops that it starts inherit that network.
void withOwnNetwork(void (*test)()) {
  bool entered = false;
  std::thread([&] {
    entered = access("/dev/net/tun", W_OK) == 0 && unshare(CLONE_NEWNET) == 0;
    if (entered) test();
  }).join();
  if (!entered) GTEST_SKIP() << "needs root and /dev/net/tun, to make a network with a tunnel in it";
}

constexpr std::size_t headers = 28;  // of IPv4 and UDP

bool arrivesThere(test::RunningDevice& device, test::RunningSocket& inside, std::size_t size) {
  const std::string packet = test::UdpPacket("10.0.0.1", "10.0.0.2", size);
  device.Send(packet);
  return inside.Next() == packet.substr(headers);
}

bool arrivesHere(test::RunningDevice& device, test::RunningSocket& inside, std::size_t size) {
  const std::string payload = test::UdpPacket("10.0.0.2", "10.0.0.1", size).substr(headers);
  inside.Send("10.0.0.1:7", payload);
  const std::string packet = device.Next();
  return packet.size() == size && packet.ends_with(payload);
}

TEST(WireguardGo, ConnectsToADevice) {
  withOwnNetwork([] {
    test::RunningDevice device(1);
    ASSERT_TRUE(
        device.Configure("listen_port=2000\n" + test::PeerLines(2) + "preshared_key=" + presharedKey));
    const WireguardGo peer("Endpoint=127.0.0.1:2000\n");
    test::RunningSocket inside("10.0.0.2:7");
    for (const std::size_t size : {29, 100, 1024, 1419, 1420}) {
      ASSERT_TRUE(arrivesHere(device, inside, size)) << size;
      ASSERT_TRUE(arrivesThere(device, inside, size)) << size;
    }
  });
}

TEST(WireguardGo, AcceptsADeviceAndLosesNothingWhenItRekeys) {
  withOwnNetwork([] {
    const WireguardGo peer("");
    test::RunningSocket inside("10.0.0.2:7");
    test::RunningDevice device(1);
    ASSERT_TRUE(device.Configure("rekey_after_time=1\nrekey_timeout=1\n" +
                                 test::PeerLines(2, "127.0.0.1:1000") + "preshared_key=" + presharedKey));
    const Context patience = Context().WithTimeout(30s);
    std::set<UnixMs> handshakes;
    for (std::size_t round = 0; handshakes.size() < 3; ++round) {
      ASSERT_FALSE(patience.Ended());
      ASSERT_TRUE(arrivesThere(device, inside, 29 + round % 1392)) << round;
      ASSERT_TRUE(arrivesHere(device, inside, 29 + round % 1392)) << round;
      handshakes.insert(device.FirstPeer().LastHandshake);
    }
  });
}

}  // namespace
