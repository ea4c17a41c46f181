#include "net/io/tcp_socket.h"

#include <future>

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace net {
namespace {

std::string congestionControlOf(const Descriptor& socket) {
  char name[16]{};
  socklen_t size = sizeof name;
  getsockopt(socket.Get(), IPPROTO_TCP, TCP_CONGESTION, name, &size);
  return name;
}

TEST(TcpSocketTest, OnlyConnectionsInsideTheMachineLeaveTheSystemsCongestionControl) {
  const std::string usual = congestionControlOf(Descriptor(socket(AF_INET, SOCK_STREAM, 0)));
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"127.0.0.1", "reno"}, {"127.45.6.7", "reno"}, {"192.0.2.1", usual}, {"0.0.0.0", usual}};
  for (const auto& [address, expected] : cases) {
    const Descriptor socket(::socket(AF_INET, SOCK_STREAM, 0));
    AvoidPacing(socket, Ip::Parse(address).Take());
    EXPECT_EQ(congestionControlOf(socket), expected) << address;
  }
}

// Otherwise what it left unread would be overwritten by what the next stream receives.
TEST(TcpSocketTest, AStreamOutlivesACallbackThatThrows) {
  const auto loop = Loop::Start("test").Take();
  Descriptor peers[2];
  std::unique_ptr<TcpSocket> streams[2];
  std::promise<void> thrown, received;
  loop->Call([&] {
    for (int i = 0; i < 2; ++i) {
      int ends[2];
      ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
      peers[i] = Descriptor(ends[0]);
      streams[i] = TcpSocket::Take(*loop, Descriptor(ends[1])).Take();
    }
    streams[0]->OnChange([&] {
      if (streams[0]->Peek().empty()) return;
      thrown.set_value();
      throw std::runtime_error("thrown on purpose");
    });
    streams[1]->OnChange([&] {
      if (!streams[1]->Peek().empty()) received.set_value();
    });
  });
  ASSERT_EQ(write(peers[0].Get(), "first", 5), 5);
  thrown.get_future().wait();
  ASSERT_EQ(write(peers[1].Get(), "other", 5), 5);
  received.get_future().wait();
  loop->Call([&] {
    EXPECT_EQ(streams[0]->Peek(), "first");
    for (auto& stream : streams) stream.reset();
  });
}

}  // namespace
}  // namespace net
