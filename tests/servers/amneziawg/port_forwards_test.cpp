#include "servers/amneziawg/port_forwards.h"

#include "base/logger.h"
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

TEST(AmneziaWGUdpLimitsTest, TheFlowThatWasIdleLongestMakesRoom) {
  UdpLimits limits;
  std::map<int, std::unique_ptr<UdpLimits::Place>> places;
  std::vector<int> ended;
  const int clients[12] = {};
  const auto enter = [&](int client, int flow) {
    places[flow] = limits.Enter(&clients[client], [&, flow] {
      ended.push_back(flow);
      places.erase(flow);
    });
  };
  constexpr int most = UdpLimits::ForClient;
  for (int flow = 0; flow < most; ++flow) enter(0, flow);
  places[0]->Touch();
  enter(1, most);
  EXPECT_TRUE(ended.empty());
  enter(0, most + 1);
  EXPECT_EQ(ended, std::vector{1});

  for (int client = 2; client < 12; ++client)
    for (int flow = 0; flow < 900; ++flow) enter(client, client * 10'000 + flow);
  EXPECT_EQ(places.size(), UdpLimits::ForAll);
  EXPECT_EQ(ended[1], 2);
}

}  // namespace
}  // namespace servers::amneziawg
