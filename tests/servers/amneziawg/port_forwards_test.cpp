#include "servers/amneziawg/port_forwards.h"

#include <sys/resource.h>

#include "base/logging/logger.h"
#include "servers/amneziawg/amneziawg_fixture.h"
#include "support/ports.h"
#include "support/warnings.h"

namespace servers::amneziawg {
namespace {

using testing::HasSubstr;

const net::Ip loopback = net::Ip::Parse("127.0.0.1").Take();

std::uint16_t freePort() { return static_cast<std::uint16_t>(test::FreePort()); }

TEST_F(AmneziaWGTest, ForwardedPortsLeadToTheClient) {
  const std::uint16_t port = freePort();
  instance.Peers[0].ForwardedPorts = std::to_string(port);
  instance.Peers[0].TrafficID = 7;
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());  // so that the server knows where anna is
  EXPECT_EQ(anna.Say("hello"), "hello");

  App outsider({loopback, port});
  EXPECT_TRUE(outsider.Say(std::string(300'000, 'x')) == std::string(300'000, 'x'));
  test::RunningSocket socket("127.0.0.1:0");
  for (const char* datagram : {"one", "two"}) {
    socket.Send(fmt::format("127.0.0.1:{}", port), datagram);
    EXPECT_EQ(socket.Next(), datagram);
  }

  // She has said hello herself, too.
  constexpr std::int64_t moved = 300'011;
  std::int64_t up = 0, down = 0;
  for (const auto deadline = std::chrono::steady_clock::now() + 30s;
       (up < moved || down < moved) && std::chrono::steady_clock::now() < deadline;
       std::this_thread::sleep_for(10ms)) {
    for (const ClientTrafficDelta& delta : server->CollectTraffic()) {
      EXPECT_EQ(delta.TrafficID, 7);
      EXPECT_EQ(delta.Email, "anna");
      up += delta.Up;
      down += delta.Down;
    }
  }
  EXPECT_EQ(up, moved);
  EXPECT_EQ(down, moved);

  instance.Peers[0].ForwardedPorts.clear();
  ASSERT_TRUE(server->Update(instance));
  EXPECT_EQ(App({loopback, port}).Say("hello"), "") << "the port is closed";
  EXPECT_EQ(outsider.Say("hello"), "hello") << "the connection goes on";
}

TEST_F(AmneziaWGTest, APortThatWasTakenIsForwardedOnceItIsFree) {
  const std::uint16_t port = freePort();
  instance.Peers[0].ForwardedPorts = std::to_string(port);
  {
    const test::RunningSocket taken(fmt::format("127.0.0.1:{}", port));
    Start();
    ASSERT_TRUE(server->Update(instance));
    const auto isWarning = [&](const std::string& line) {
      return line.contains(fmt::format("port-forward: inbound 1 peer \"anna\": listen udp :{}", port));
    };
    EXPECT_EQ(std::ranges::count_if(test::NewWarnings(), isWarning), 1);
  }
  ASSERT_TRUE(server->Update(instance));
  EXPECT_THAT(logger::GetLogs(1, "info").at(0), HasSubstr(fmt::format("listening udp :{}", port)));
}

TEST_F(AmneziaWGTest, StrangersTakeNothingFromTheClient) {
  rlimit descriptors{};  // 1024 in most shells, which the strangers alone exceed
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &descriptors), 0);
  descriptors.rlim_cur = descriptors.rlim_max;
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &descriptors), 0);

  const std::uint16_t port = freePort();
  instance.Peers[0].ForwardedPorts = std::to_string(port);
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");

  // Answers with the port that it was asked from.
  const auto loop = net::Loop::Start("target").Take();
  std::unique_ptr<net::UdpSocket> target;
  const auto answer = [&](const net::Path& path, std::span<char>) {
    target->Send(path, std::to_string(path.Remote.Port));
  };
  loop->Call([&] { target = net::UdpSocket::Open(*loop, {loopback}, {answer}).Take(); });
  const std::string before = anna.Ask(target->Local().Port, "a");

  test::Inbox heard;
  std::vector<std::unique_ptr<net::UdpSocket>> strangers;
  for (int burst = 0; burst < 22; ++burst) {
    constexpr int size = 50;  // which fits into the buffers on the way
    loop->Call([&] {
      for (int i = 0; i < size; ++i) {
        const auto hear = [&](const net::Path&, std::span<char>) { heard.Push("x"); };
        strangers.push_back(net::UdpSocket::Open(*loop, {loopback}, {hear}).Take());
        strangers.back()->Send({.Remote = {loopback, port}}, "x");
      }
    });
    for (int i = 0; i < size; ++i) ASSERT_EQ(heard.Next(), "x");
  }
  EXPECT_EQ(anna.Ask(target->Local().Port, "b"), before);
  loop->Call([&] {
    strangers.clear();
    target.reset();
  });
}

TEST(AmneziaWGFlowLimitsTest, TheFlowThatWasIdleLongestMakesRoom) {
  constexpr int most = 1024;
  FlowLimits limits({.OfClient = most, .OfAll = 10'000});
  std::map<int, std::unique_ptr<FlowLimits::Place>> places;
  std::vector<int> ended;
  const int clients[12] = {};
  const auto enter = [&](int client, int flow) {
    places[flow] = limits.Enter(&clients[client], [&, flow] {
      ended.push_back(flow);
      places.erase(flow);
    });
  };
  for (int flow = 0; flow < most; ++flow) enter(0, flow);
  places[0]->Touch();
  enter(1, most);
  EXPECT_TRUE(ended.empty());
  enter(0, most + 1);
  EXPECT_EQ(ended, std::vector{1});

  for (int client = 2; client < 12; ++client)
    for (int flow = 0; flow < 900; ++flow) enter(client, client * 10'000 + flow);
  EXPECT_EQ(places.size(), 10'000);
  EXPECT_EQ(ended[1], 2);
}

}  // namespace
}  // namespace servers::amneziawg
