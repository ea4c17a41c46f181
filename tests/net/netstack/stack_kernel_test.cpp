// The stack against Linux's own, through a TUN device in a network namespace that only the test sees.
#include <fstream>
#include <future>

#include <fcntl.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "net/netstack/netstack_fixture.h"

// These must follow the C library's headers.
#include <linux/if_tun.h>
#include <linux/ipv6.h>

namespace net::netstack {
namespace {

constexpr const char* deviceName = "tun0";

// The kernel's address of an endpoint, for sockets of IPv6 that also speak IPv4.
struct SocketAddress : sockaddr_in6 {
  explicit SocketAddress(std::string_view text) : sockaddr_in6{.sin6_family = AF_INET6} {
    const Endpoint endpoint = EndpointOf(text);
    sin6_port = htons(endpoint.Port);
    std::ranges::copy(endpoint.Ip.Bytes, sin6_addr.s6_addr);
  }
  const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(this); }
};

Descriptor openSocket(int family, int type, int protocol = 0) {
  Descriptor made(socket(family, type | SOCK_CLOEXEC, protocol));
  const timeval patience{.tv_sec = 20};
  for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
    setsockopt(made.Get(), SOL_SOCKET, option, &patience, sizeof patience);
  return made;
}

Descriptor connectTo(int type, std::string_view remote) {
  Descriptor made = openSocket(AF_INET6, type);
  EXPECT_EQ(connect(made.Get(), SocketAddress(remote).Get(), sizeof(SocketAddress)), 0) << strerror(errno);
  return made;
}

std::string receive(const Descriptor& socket) {
  std::string bytes(1 << 16, '\0');
  bytes.resize(std::max<ssize_t>(recv(socket.Get(), bytes.data(), bytes.size(), 0), 0));
  return bytes;
}

void sendAndClose(const Descriptor& socket, std::string_view text) {
  EXPECT_EQ(send(socket.Get(), text.data(), text.size(), MSG_NOSIGNAL), text.size());
  shutdown(socket.Get(), SHUT_WR);
}

std::string receiveAll(const Descriptor& socket) {
  std::string all;
  for (std::string part; !(part = receive(socket)).empty();) all += part;
  return all;
}

// The kernel has 10.8.1.2/24 and fd00::2/64; the stack plays all other addresses of these networks.
class StackKernelTest : public testing::Test, public Site {
 protected:
  void SetUp() override {
    if (unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "needs root, for a network namespace";
    device_ = Descriptor(open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
    if (!device_) GTEST_SKIP() << "needs /dev/net/tun";
    configureDevice();
    On([&] {
      host = &Add(1);
      Wire({});
      watch_.emplace(*Loop, device_.Get(), [this] { readPackets(); });
      EXPECT_TRUE(watch_->Wait(Watch::For::Reading));
    });
  }

  void TearDown() override {
    On([&] {
      watch_.reset();
      if (host) host->Stack.reset();
    });
    setns(home_.Get(), CLONE_NEWNET);
  }

  void Wire(Faults faults) {
    On([&] {
      host->Wire = FaultyWire(faults, [this](std::string_view packet) {
        EXPECT_EQ(write(device_.Get(), packet.data(), packet.size()), packet.size());
      });
      faults.Seed += 1000;
      toStack_ = FaultyWire(faults, [this](std::string_view packet) { host->Stack->Input(packet); });
    });
  }

  // Sends and receives at the same time, and compares both directions.
  void ExpectExchange(const Descriptor& socket, const std::deque<Talker>& talkers) {
    const auto sending = std::async(std::launch::async, [&] { sendAndClose(socket, up); });
    EXPECT_TRUE(receiveAll(socket) == down);
    EXPECT_TRUE(Until([&] { return talkers.back().IsDone(); }));
    On([&] { EXPECT_TRUE(talkers.back().Heard == up && !talkers.back().Stream->Failure()); });
  }

  const std::string up = Noise(2 << 20, 1);
  const std::string down = Noise(2 << 20, 2);
  Host* host = nullptr;

 private:
  void configureDevice() {
    const Descriptor v4 = openSocket(AF_INET, SOCK_DGRAM), v6 = openSocket(AF_INET6, SOCK_DGRAM);
    const auto set = [&](const Descriptor& target, unsigned long what, ifreq request) {
      std::strcpy(request.ifr_name, deviceName);
      EXPECT_EQ(ioctl(target.Get(), what, &request), 0) << strerror(errno);
    };
    set(device_, TUNSETIFF, {.ifr_ifru = {.ifru_flags = IFF_TUN | IFF_NO_PI}});
    set(v4, SIOCSIFMTU, {.ifr_ifru = {.ifru_mtu = 1420}});
    set(v4, SIOCSIFADDR, {.ifr_ifru = {.ifru_addr = {AF_INET, {0, 0, 10, 8, 1, 2}}}});
    set(v4, SIOCSIFNETMASK, {.ifr_ifru = {.ifru_addr = {AF_INET, {0, 0, '\xff', '\xff', '\xff', 0}}}});
    set(v4, SIOCSIFFLAGS, {.ifr_ifru = {.ifru_flags = IFF_UP}});
    const in6_ifreq address{SocketAddress("[fd00::2]:0").sin6_addr, 64, int(if_nametoindex(deviceName))};
    EXPECT_EQ(ioctl(v6.Get(), SIOCSIFADDR, &address), 0) << strerror(errno);
    // The kernel finishes an IPv6 address in the background.
    EXPECT_TRUE(Until(
        [&] { return bind(v6.Get(), SocketAddress("[fd00::2]:0").Get(), sizeof(SocketAddress)) == 0; }));
  }

  void readPackets() {
    char packet[2000];
    for (ssize_t size, count = 0; count < 64 && (size = read(device_.Get(), packet, sizeof packet)) > 0;
         ++count)
      toStack_({packet, static_cast<std::size_t>(size)});
  }

  const Descriptor home_{open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)};
  Descriptor device_;
  std::optional<Watch> watch_;
  std::function<void(std::string_view)> toStack_;
};

TEST_F(StackKernelTest, TheKernelConnectsAndBothDirectionsSurviveLoss) {
  Wire({.Lost = 0.01});
  On([&] { host->Answer = [&] { return Talker{.Text = down}; }; });
  for (const auto remote : {"10.8.1.77:443", "[fd00::77]:443"})
    ExpectExchange(connectTo(SOCK_STREAM, remote), host->Accepted);
}

TEST_F(StackKernelTest, TheStackConnectsAndBothDirectionsSurviveLoss) {
  Wire({.Lost = 0.01, .Delayed = 0.01});
  const Descriptor listener = openSocket(AF_INET6, SOCK_STREAM);
  ASSERT_EQ(bind(listener.Get(), SocketAddress("[::]:80").Get(), sizeof(SocketAddress)), 0);
  listen(listener.Get(), 1);
  for (const auto remote : {"10.8.1.2:80", "[fd00::2]:80"}) {
    On([&] { host->Connect(remote, {.Text = down}); });
    ExpectExchange(Descriptor(accept(listener.Get(), nullptr, nullptr)), host->Connected);
  }
  Wire({});
  On([&] { host->Connect("10.8.1.2:81"); });
  EXPECT_TRUE(Until([&] { return host->Connected.back().FailedWith(Refused); }));
}

// At first they are thought lost.
TEST_F(StackKernelTest, SegmentsThatAreOnlyLateAreSoonNoLongerSentAgain) {
  std::map<std::uint32_t, int> copies;
  std::multimap<Moment, std::string> late;
  std::optional<Timer> timer;
  std::vector<std::uint32_t> lateSegments;
  On([&] {
    host->Answer = [] { return Talker{.Text = Noise(8 << 20, 1)}; };
    timer.emplace(*Loop, [&, wire = host->Wire] {
      while (!late.empty() && late.begin()->first <= std::chrono::steady_clock::now())
        wire(late.extract(late.begin()).mapped());
      if (!late.empty()) timer->SetAt(late.begin()->first);
    });
    host->Wire = [&, wire = host->Wire](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      if (segment.Payload.empty() || ++copies[segment.Sequence] > 1 || copies.size() % 20)
        return wire(packet);
      lateSegments.push_back(segment.Sequence);
      late.emplace(std::chrono::steady_clock::now() + 5ms, packet);
      timer->SetAt(late.begin()->first);
    };
  });
  const Descriptor socket = connectTo(SOCK_STREAM, "10.8.1.77:443");
  shutdown(socket.Get(), SHUT_WR);
  EXPECT_EQ(receiveAll(socket).size(), 8 << 20);
  On([&] {
    const std::span later = std::span(lateSegments).subspan(lateSegments.size() / 2);
    const auto isResent = [&](std::uint32_t sequence) { return copies[sequence] > 1; };
    EXPECT_LT(std::ranges::count_if(later, isResent), later.size() / 2);
    host->Wire = nullptr;
    timer.reset();
  });
}

TEST_F(StackKernelTest, AKernelWithoutSackAndWindowScalingIsServedToo) {
  for (const std::string setting : {"tcp_sack", "tcp_window_scaling"})
    if (!(std::ofstream("/proc/sys/net/ipv4/" + setting) << 0 << std::flush))
      GTEST_SKIP() << "can't set " << setting;
  Wire({.Lost = 0.002});
  On([&] { host->Answer = [&] { return Talker{.Text = down}; }; });
  ExpectExchange(connectTo(SOCK_STREAM, "10.8.1.77:443"), host->Accepted);
}

TEST_F(StackKernelTest, AnUploadGoesOnWhileTheKernelsWindowIsClosedAndProbed) {
  int probes = 0;
  On([&] {
    host->Answer = [&] { return Talker{.Text = down}; };
    host->Wire = [&, wire = host->Wire](std::string_view packet) {
      probes += ParseSegment(*ParsePacket(packet))->Payload.size() == 1;
      wire(packet);
    };
  });
  const Descriptor socket = connectTo(SOCK_STREAM, "10.8.1.77:443");
  EXPECT_TRUE(Until([&] { return probes > 0; }));
  sendAndClose(socket, up);
  EXPECT_TRUE(Until([&] { return host->Accepted.at(0).Heard == up; }));
  EXPECT_TRUE(receiveAll(socket) == down);
  Wire({});
}

TEST_F(StackKernelTest, DatagramsAndPingsTravelInFragmentsBothWays) {
  const std::string text = Noise(20'001, 1);
  for (const auto remote : {"10.8.1.77:53", "[fd00::77]:53"}) {
    const Descriptor socket = connectTo(SOCK_DGRAM, remote);
    send(socket.Get(), text.data(), text.size(), 0);
    ASSERT_TRUE(Until([&] { return !host->Datagrams.empty(); }));
    On([&] {
      const auto [path, bytes] = std::exchange(host->Datagrams, {})[0];
      EXPECT_TRUE(host->Stack->SendUdp(path, bytes));
    });
    EXPECT_TRUE(receive(socket) == text);
  }

  // The kernel writes and verifies the checksums of ICMPv6 by itself.
  const Descriptor ping6 = openSocket(AF_INET6, SOCK_RAW, IPPROTO_ICMPV6);
  ASSERT_EQ(connect(ping6.Get(), SocketAddress("[fd00::77]:0").Get(), sizeof(SocketAddress)), 0);
  send(ping6.Get(), (std::string("\x80\0\0\0", 4) + text).data(), 4 + text.size(), 0);
  const std::string reply6 = receive(ping6);
  EXPECT_TRUE(reply6.starts_with('\x81') && reply6.ends_with(text));

  const Descriptor ping4 = openSocket(AF_INET, SOCK_RAW, IPPROTO_ICMP);
  const sockaddr target{AF_INET, {0, 0, 10, 8, 1, 77}};
  sendto(ping4.Get(), "\x08\0\xf7\xfd\0\1\0\1", 8, 0, &target, sizeof target);
  EXPECT_TRUE(receive(ping4).ends_with(std::string_view("\0\0\xff\xfd\0\1\0\1", 8)));
}

}  // namespace
}  // namespace net::netstack
