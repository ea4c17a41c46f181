/*
 * Feeds fragments of datagrams to the reassembler and checks what comes out: whole datagrams, or
 * nothing when pieces are missing, contradictory, too large or too old. The fixture supplies the
 * clock, so a test moves time by changing now and never waits.
 */
#include "servers/tuic/reassembler.h"

#include <gtest/gtest.h>

namespace servers::tuic {
namespace {

using namespace std::chrono_literals;

class ReassemblerTest : public testing::Test {
 protected:
  // Feeds a fragment, and returns the datagram that it completes, or "".
  std::string feed(int total, int id, std::string_view data, std::uint16_t packetId = 1) {
    Packet packet{.AssocID = 1,
                  .PktID = packetId,
                  .FragTotal = static_cast<std::uint8_t>(total),
                  .FragID = static_cast<std::uint8_t>(id),
                  .Data = data};
    if (id == 0) packet.Address = Address{.Name = "a.example", .Port = 53};
    EXPECT_TRUE(IsValid(packet));
    const auto datagram = reassembler.Feed(packet, now);
    if (!datagram) return "";
    EXPECT_EQ(datagram->Target.Name, "a.example");
    return std::string(datagram->Data);
  }

  Reassembler reassembler{20};
  net::Moment now = std::chrono::steady_clock::now();
};

TEST_F(ReassemblerTest, FragmentsMayArriveInAnyOrderAndTwice) {
  EXPECT_EQ(feed(1, 0, "whole"), "whole");
  EXPECT_EQ(feed(3, 2, "c"), "");
  EXPECT_EQ(feed(3, 0, "a"), "");
  // The repeated fragment is ignored; had it been counted, this would be the third of three.
  EXPECT_EQ(feed(3, 0, "a"), "");
  EXPECT_EQ(feed(3, 1, "b"), "abc");
  // An empty fragment counts as arrived.
  EXPECT_EQ(feed(2, 1, ""), "");
  EXPECT_EQ(feed(2, 0, "only"), "only");
}

TEST_F(ReassemblerTest, ContradictionsAndTooLargeDatagramsAreDropped) {
  feed(2, 0, "a");
  feed(2, 0, "b");  // drops both
  EXPECT_EQ(feed(2, 1, "c"), "");
  // Packet 2 is announced with 3 fragments and then with 2, so its first fragment is dropped and
  // the last two cannot complete it.
  feed(3, 0, "a", 2);
  feed(2, 1, "b", 2);
  EXPECT_EQ(feed(3, 1, "b", 2), "");
  EXPECT_EQ(feed(3, 2, "c", 2), "");
  // 11 + 10 = 21 bytes, one more than the fixture's limit of 20.
  feed(2, 0, "eleven byte", 3);
  EXPECT_EQ(feed(2, 1, "and ten by", 3), "");
}

TEST_F(ReassemblerTest, WhatIsIncompleteIsBoundedInNumberAndTime) {
  // Ids run from 100 down to 68, one millisecond apart. With room for 32, the 33rd pushes out the
  // oldest, 100, while 99 and 68 remain.
  for (std::uint16_t packet = 0; packet < 33; ++packet, now += 1ms) feed(2, 0, "a", 100 - packet);
  EXPECT_EQ(feed(2, 1, "b", 68), "ab") << "lost fragments kept out a new datagram";
  EXPECT_EQ(feed(2, 1, "b", 99), "ab");
  EXPECT_EQ(feed(2, 1, "b", 100), "") << "a 33rd partial datagram was kept";
  now += 11s;
  EXPECT_EQ(feed(2, 1, "b", 80), "") << "a partial datagram was kept for too long";
  // The old first half is gone, but the second half fed just before has begun a new datagram.
  EXPECT_EQ(feed(2, 0, "a", 80), "ab");
  feed(2, 0, "a", 5);
  reassembler.Forget(1);
  EXPECT_EQ(feed(2, 1, "b", 5), "");
}

TEST(Reassembler, OnlyTheFirstFragmentHasAnAddress) {
  const Address address{.Name = "a.example", .Port = 53};
  EXPECT_FALSE(IsValid({.FragTotal = 0, .Address = address}));
  EXPECT_FALSE(IsValid({.FragTotal = 2, .FragID = 2}));
  EXPECT_FALSE(IsValid({.FragTotal = 2, .FragID = 0}));
  EXPECT_FALSE(IsValid({.FragTotal = 2, .FragID = 1, .Address = address}));
}

}  // namespace
}  // namespace servers::tuic
