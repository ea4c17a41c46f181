#include "net/io/udp_socket.h"

#include <future>

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "base/random.h"
#include "net/io/socket_address.h"

namespace net {
namespace {

using namespace std::chrono_literals;

Endpoint at(std::string_view text) { return Endpoint::Parse(text).Take(); }

// The kernel refuses to split datagrams for a socket that sends no checksums, as it does for some devices.
void refuseSplitting(const UdpSocket& socket) {
  for (int descriptor = 0; descriptor < 1024; ++descriptor) {
    SocketAddress address;
    socklen_t size = sizeof address;
    if (getsockname(descriptor, &address.Any, &size) != 0 || EndpointOf(address.Any) != socket.Local())
      continue;
    const int on = 1;
    if (setsockopt(descriptor, SOL_SOCKET, SO_NO_CHECK, &on, sizeof on) == 0) return;
  }
  ADD_FAILURE() << "the socket's descriptor was not found";
}

// Sends the datagrams to an echo socket and returns the replies, which must come from the address asked.
std::vector<std::string> echoed(std::string_view bound, std::string_view asked, const std::string& datagrams,
                                std::size_t size, void (*prepareSender)(const UdpSocket&) = nullptr) {
  const auto loop = Loop::Start("test").Take();
  std::unique_ptr<UdpSocket> server, client;
  std::vector<std::string> replies;
  std::promise<void> done;
  Endpoint target{Ip::Parse(asked).Take()};
  const auto echo = [&](const Path& path, std::span<char> bytes) {
    server->Send(path, {bytes.data(), bytes.size()});
  };
  const auto collect = [&](const Path& path, std::span<char> bytes) {
    EXPECT_EQ(path.Remote.Text(), target.Text());
    replies.emplace_back(bytes.data(), bytes.size());
    if (replies.size() * size >= datagrams.size()) done.set_value();
  };
  loop->Call([&] {
    server = UdpSocket::Open(*loop, at(bound), {echo}).Take();
    client = UdpSocket::Open(*loop, {}, {collect}).Take();
    if (prepareSender) prepareSender(*client);
    target.Port = server->Local().Port;
    if (datagrams.empty()) client->Send({.Remote = target}, "");
    else client->SendSegments({.Remote = target}, datagrams, size);
  });
  done.get_future().wait_for(10s);
  loop->Call([&] { server = nullptr, client = nullptr; });
  return replies;
}

TEST(UdpSocketTest, RepliesFromTheAddressThatWasAsked) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"[::]:0", "127.0.0.7"}, {"0.0.0.0:0", "127.0.0.7"}, {"127.0.0.7:0", "127.0.0.7"}, {"[::]:0", "::1"}};
  const auto loop = Loop::Start("test").Take();
  bool hasV6 = false;
  loop->Call([&] { hasV6 = UdpSocket::Open(*loop, at("[::1]:0"), {}).has_value(); });
  for (const auto& [bound, asked] : cases) {
    if (asked == "::1" && !hasV6) continue;
    EXPECT_EQ(echoed(bound, asked, "", 1), std::vector<std::string>{""}) << bound << " " << asked;
  }
}

TEST(UdpSocketTest, SegmentsArriveAsTheDatagramsThatWereMeant) {
  const std::pair<std::size_t, std::size_t> cases[] = {{100, 1200}, {2400, 1200}, {70001, 1400}, {1001, 10}};
  for (const auto& [total, size] : cases) {
    const std::string bytes = RandomBytes(total);
    std::vector<std::string> expected;
    for (std::size_t from = 0; from < total; from += size) expected.push_back(bytes.substr(from, size));
    EXPECT_TRUE(echoed("[::]:0", "127.0.0.7", bytes, size) == expected) << total << " by " << size;
    EXPECT_TRUE(echoed("[::]:0", "127.0.0.7", bytes, size, refuseSplitting) == expected)
        << total << " by " << size;
  }
}

TEST(UdpSocketTest, ReportsATakenPort) {
  const auto loop = Loop::Start("test").Take();
  loop->Call([&] {
    const auto first = UdpSocket::Open(*loop, at("127.0.0.1:0"), {}).Take();
    const auto second = UdpSocket::Open(*loop, first->Local(), {});
    ASSERT_FALSE(second);
    EXPECT_EQ(second.error().Text, "listen udp " + first->Local().Text() + ": Address already in use");
  });
}

}  // namespace
}  // namespace net
