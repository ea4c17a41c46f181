#include "servers/relay/association.h"

#include <future>

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "servers/amneziawg/log.h"
#include "support/small_server.h"

namespace servers {
namespace {

using namespace std::string_literals;

// Returns when the client has asked for an association.
void admit(test::Peer& peer) {
  peer.Read(SocksRequest::Greeting().size());
  peer.Write("\x05\x02"s);
  peer.Read(SocksLogin("anna", "secret").size());
  peer.Write("\x01\x00"s);
  peer.Read(10);
}

// Gives the client a port for his datagrams.
void grant(test::Peer& peer, std::uint16_t port) {
  admit(peer);
  peer.Write("\x05\x00\x00\x01\x7f\x00\x00\x01"s + static_cast<char>(port >> 8) + static_cast<char>(port));
  peer.Read(1);  // until the client leaves
}

TEST(RelayAssociationTest, NoneSharesItsPortWithAnother) {
  std::atomic<std::size_t> grants = 0;
  std::uint16_t relayPort = 0;
  test::SmallServer core([&](test::Peer& peer) {
    const std::uint16_t ports[] = {7001, 7001, 7002, relayPort, relayPort};
    grant(peer, ports[grants++]);
  });
  relayPort = core.Port();

  RelayGate gate;
  gate.BeginUpdate(std::chrono::steady_clock::now()).Take().Finish(1, {"anna"});
  const Relay relay{
      &gate, 1, {net::Ip::Parse("127.0.0.1").Take(), core.Port()}, "secret", amneziawg::relayTexts};
  ByteBudget pending(1000);
  const auto loop = net::Loop::Start("associations").Take();
  std::vector<std::unique_ptr<RelayAssociation>> associations;
  for (const std::size_t used : {1, 3, 4, 5}) {  // an earlier core has the same port for all
    std::promise<void> opened;
    const auto ended = [](const Result<void>&) { ADD_FAILURE(); };
    loop->Call([&] {
      associations.push_back(std::make_unique<RelayAssociation>(
          *loop, relay, "anna", pending,
          RelayAssociation::Hooks{[&] { opened.set_value(); }, [](std::size_t) {},
                                  [](const Address&, std::string_view) {}, ended}));
    });
    ASSERT_EQ(opened.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
    EXPECT_EQ(grants, used);
  }
  loop->Call([&] { associations.clear(); });
}

// Xray 26.7 crashes if it can't send the answer.
TEST(RelayAssociationTest, WhoLeavesBeforeTheCoreHasAnsweredLetsItAnswer) {
  std::promise<void> asked, left;
  std::promise<bool> answered;
  test::SmallServer core([&](test::Peer& peer) {
    admit(peer);
    asked.set_value();
    left.get_future().wait();
    answered.set_value(::send(peer.Descriptor(), "\x05", 1, MSG_NOSIGNAL) == 1);
  });
  const Relay relay{
      nullptr, 1, {net::Ip::Parse("127.0.0.1").Take(), core.Port()}, "secret", amneziawg::relayTexts};
  ByteBudget pending(1000);
  const auto loop = net::Loop::Start("associations").Take();
  std::unique_ptr<RelayAssociation> association;
  loop->Call([&] {
    association = std::make_unique<RelayAssociation>(
        *loop, relay, "anna", pending,
        RelayAssociation::Hooks{[] {}, [](std::size_t) {}, [](const Address&, std::string_view) {},
                                [](const Result<void>&) {}});
  });
  asked.get_future().wait();
  loop->Call([&] { association.reset(); });
  left.set_value();
  EXPECT_TRUE(answered.get_future().get());
}

}  // namespace
}  // namespace servers
