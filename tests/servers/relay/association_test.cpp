#include "servers/relay/association.h"

#include <gmock/gmock.h>

#include "net/wireguard/device_fixture.h"
#include "servers/relay_core_fixture.h"

namespace servers {
namespace {

const Address target{.Ip = net::Ip::Parse("127.0.0.1").Take(), .Port = 9};

class RelayAssociationTest : public testing::Test {
 protected:
  ~RelayAssociationTest() override {
    loop->Call([this] { association.reset(); });
  }

  void open(const Relay& relay, const std::string& email = "anna") {
    loop->Call([&] {
      association = std::make_unique<RelayAssociation>(
          *loop, relay, RelayId(relay.Secret, 0, email), pending,
          RelayAssociation::Hooks{
              .Opened = [] {},
              .Sent = [this](std::size_t size) { sent += size; },
              .Received = [this](
                              const Address& from,
                              std::string_view text) { replies.Push(fmt::format("{}:{}", from.Port, text)); },
              .Ended = [this](const Result<void>& reason) { replies.Push(reason ? "ended" : "reset"); }});
    });
  }

  // Returns "" unless it fails.
  std::string send(std::uint16_t port, const std::string& text) {
    Result<void> done;
    loop->Call([&] { done = association->Send({.Ip = target.Ip, .Port = port}, text); });
    return done ? "" : done.error().Text;
  }

  const std::unique_ptr<net::Loop> loop = net::Loop::Start("associations").Take();
  ByteBudget pending{100'000};
  test::Inbox replies;
  std::atomic<std::size_t> sent = 0;
  std::unique_ptr<RelayAssociation> association;
};

TEST_F(RelayAssociationTest, OnePortReachesManyTargets) {
  const RelayCore core;
  open(core.Relay);
  test::RunningSocket first("127.0.0.1:0"), second("127.0.0.1:0");
  const auto portOf = [](const test::RunningSocket& socket) { return socket.Local().Port; };
  const std::string large(LargestRelayedDatagram, 'x');
  EXPECT_EQ(send(portOf(first), "to the first"), "");
  EXPECT_EQ(send(portOf(second), large), "");
  EXPECT_EQ(send(portOf(second), large + 'x'), "a datagram of 8193 bytes is too large");
  EXPECT_EQ(send(portOf(second), "goes on"), "");
  EXPECT_EQ(first.Next(), "to the first");
  EXPECT_EQ(second.Next(), large);
  EXPECT_EQ(second.Next(), "goes on");
  EXPECT_EQ(sent, large.size() + std::string("to the firstgoes on").size());
}

// Calls and games need that.
TEST_F(RelayAssociationTest, WhomeverItHasReachedMayPassItsPortOn) {
  const RelayCore core;
  open(core.Relay);
  std::unique_ptr<net::UdpSocket> known, stranger;
  const auto passOn = [&](const net::Path& path, std::span<char> datagram) {
    stranger->Send({.Remote = path.Remote}, {datagram.data(), datagram.size()});
  };
  loop->Call([&] {
    known = net::UdpSocket::Open(*loop, {target.Ip}, {passOn}).Take();
    stranger = net::UdpSocket::Open(*loop, {target.Ip}, {}).Take();
  });
  EXPECT_EQ(send(known->Local().Port, "hello"), "");
  EXPECT_THAT(replies.Next(), testing::EndsWith(":hello"));
  loop->Call([&] { known.reset(), stranger.reset(); });
}

TEST_F(RelayAssociationTest, WhoIsUnknownToTheCoreIsTold) {
  const RelayCore core;
  open(core.Relay, "carl");
  EXPECT_EQ(send(9, "hello"), "");
  EXPECT_THAT(replies.Next(), testing::AnyOf("ended", "reset"));
}

// A core that takes nothing must not use up the memory.
TEST_F(RelayAssociationTest, WhatCannotLeaveIsLostAtSomePoint) {
  open(RelayOn(1, "secret"));  // nothing listens there
  const std::string text(1000, 'x');
  int taken = 0;
  while (taken < 1000 && send(9, text).empty()) ++taken;
  EXPECT_GT(taken, 10);
  EXPECT_LT(taken, 100);
  EXPECT_EQ(sent, 0);
}

}  // namespace
}  // namespace servers
