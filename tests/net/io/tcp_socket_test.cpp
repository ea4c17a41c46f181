#include "net/io/tcp_socket.h"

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

}  // namespace
}  // namespace net
