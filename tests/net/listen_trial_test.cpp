#include "net/listen_trial.h"

#include <fstream>
#include <set>
#include <thread>

#include <gmock/gmock.h>
#include <sys/socket.h>

#include "net/io/socket_address.h"
#include "support/own_network.h"

namespace {

Descriptor boundSocket(int type, std::int64_t port, std::initializer_list<int> options) {
  Descriptor socket(::socket(AF_INET, type, 0));
  const int on = 1;
  for (const int option : options) setsockopt(socket.Get(), SOL_SOCKET, option, &on, sizeof on);
  const auto place = net::SocketAddress::Of(net::Endpoint::Parse(fmt::format("127.0.0.1:{}", port)).value());
  return bind(socket.Get(), &place.Any, place.Size()) == 0 ? std::move(socket) : Descriptor();
}

// In a network that has hardly any ports.
TEST(ReservedPort, IsGivenToNobodyButAServerThatSharesIt) {
  bool entered = false;
  std::thread([&] {
    entered = test::EnterOwnNetwork();
    if (!entered) return;
    std::ofstream("/proc/sys/net/ipv4/ip_local_port_range") << "40001 40006";
    const Descriptor other = boundSocket(SOCK_DGRAM, 40003, {});
    std::vector<net::ReservedPort> ports;
    std::set<std::int64_t> numbers;
    while (auto port = net::ReservedPort::Take()) {
      numbers.insert(port->Number());
      ports.push_back(*std::move(port));
    }
    EXPECT_THAT(numbers, testing::ElementsAre(40001, 40002, 40004, 40005, 40006));

    const Descriptor core = boundSocket(SOCK_STREAM, 40001, {SO_REUSEADDR, SO_REUSEPORT});
    EXPECT_EQ(listen(core.Get(), 1), 0);
    EXPECT_TRUE(boundSocket(SOCK_DGRAM, 40001, {SO_REUSEPORT}));
    EXPECT_FALSE(boundSocket(SOCK_STREAM, 40001, {}));
    ports.clear();
    EXPECT_TRUE(boundSocket(SOCK_STREAM, 40002, {}));
  }).join();
  if (!entered) GTEST_SKIP() << "needs root, for a network namespace";
}

}  // namespace
