/*
 * Checks which visits are kept, and whose they are, with hand-picked times in place of a clock.
 * Visits go in through Add with a source and a time. Forget then drops old ones, given the
 * connections still open, a time and a predicate on tags, and Of, Flows or Size shows what is
 * left. The peers share one address, so the port alone tells them apart.
 */
#include "core/connections/visits.h"

#include <gtest/gtest.h>

namespace {

constexpr UnixMs hour = 3'600'000;

net::Endpoint peer(std::uint16_t port) { return {net::Ip::Parse("192.0.2.1").value(), port}; }

using Which = core::Visits::Which;

std::vector<int> portsOf(const core::Visits& visits, const std::string& name, const std::string& tag,
                         Which which = Which::Latest) {
  std::vector<int> ports;
  for (const auto& [source, latest] : visits.Of(name, tag, which)) ports.push_back(source.From.Port);
  return ports;
}

TEST(Visits, AreKeptForAsLongAsTheirConnection) {
  core::Visits visits;
  visits.Add({"ann", "in", peer(1)}, 100);
  visits.Add({"ann", "in", peer(2)}, 100);
  visits.Add({"ann", "in", peer(3)}, 200);  // while the sockets were looked at
  visits.Add({"ann", "other", peer(4)}, 100);
  visits.Add({"anna", "in", peer(5)}, 100);
  // Peers 2 and 4 are unlisted and older than 200, so they go. Peer 3 is unlisted too, but its
  // time is not before 200, so it stays.
  visits.Forget({peer(1), peer(5)}, 200, [](const std::string&) { return false; });
  EXPECT_EQ(portsOf(visits, "ann", "in"), (std::vector{1, 3}));
  EXPECT_EQ(portsOf(visits, "ann", "other"), std::vector<int>());
  EXPECT_EQ(portsOf(visits, "anna", "in"), std::vector{5});
}

TEST(Visits, APortIsItsLatestVisitors) {
  core::Visits visits;
  for (const std::uint16_t port : {0, 1, 2}) visits.Add({"ann", "in", peer(port)}, 1);
  for (const std::uint16_t port : {0, 1}) visits.Add({"bob", "in", peer(port)}, 2);
  // The tag counts as well: bob at port 2 of "other" takes nothing from ann at port 2 of "in".
  visits.Add({"bob", "other", peer(2)}, 2);
  EXPECT_EQ(portsOf(visits, "ann", "in"), (std::vector{0, 2})) << "without a port it may be both";
  EXPECT_EQ(portsOf(visits, "ann", "in", Which::All), (std::vector{0, 1, 2}));
  EXPECT_EQ(portsOf(visits, "bob", "in"), (std::vector{0, 1}));
  // Time 3 is later than bob's 2, so port 1 goes back to ann.
  visits.Add({"ann", "in", peer(1)}, 3);
  EXPECT_EQ(portsOf(visits, "bob", "in"), std::vector{0});
}

TEST(Visits, WithoutAVisibleConnectionTheNewestAreKeptForADay) {
  core::Visits visits;
  // The time equals the port, so the newest eight of the 40 are ports 33 to 40.
  for (std::uint16_t port = 1; port <= 40; ++port) visits.Add({"ann", "quic", peer(port)}, port);
  visits.Add({"bob", "quic", peer(1)}, 1);
  // The last field of a source can mark it as hidden although its tag is not: of these two, only
  // port 1 outlives the empty list.
  visits.Add({"ann", "ss", peer(1), true}, 1);
  visits.Add({"ann", "ss", peer(2), false}, 1);
  visits.Add({"ann", "ws", peer(0)}, 1);
  const auto isHidden = [](const std::string& tag) { return tag == "quic"; };
  visits.Forget({}, hour, isHidden);
  EXPECT_EQ(portsOf(visits, "ann", "quic").size(), 8);
  EXPECT_EQ(portsOf(visits, "ann", "quic").front(), 33);
  EXPECT_EQ(portsOf(visits, "bob", "quic"), std::vector{1});
  EXPECT_EQ(portsOf(visits, "ann", "ss"), std::vector{1});
  EXPECT_EQ(portsOf(visits, "ann", "ws"), std::vector{0});
  visits.Forget({}, 25 * hour, isHidden);
  EXPECT_EQ(visits.Size(), 0);
}

TEST(Visits, TellWhoHasManyFlowsOnHisConnections) {
  core::Visits visits;
  for (int flow = 0; flow < 3; ++flow) visits.Add({"ann", "in", peer(1)}, 1);
  visits.Add({"ann", "other", peer(2)}, 1);
  visits.Add({"anna", "in", peer(3)}, 1);
  EXPECT_EQ(visits.Flows(), (core::FlowCounts{{"ann", 4}, {"anna", 1}}));
  // Peer 1 takes its three flows along, so ann falls from 4 to 1.
  visits.Forget({peer(2), peer(3)}, 2, [](const std::string&) { return false; });
  EXPECT_EQ(visits.Flows(), (core::FlowCounts{{"ann", 1}, {"anna", 1}}));
  // The count drops to 0, but ann stays in the result because her visit is still there.
  visits.CountAnew("ann");
  EXPECT_EQ(visits.Flows(), (core::FlowCounts{{"ann", 0}, {"anna", 1}}));
}

TEST(Visits, AreCrowdedOnceTheyHaveDoubled) {
  core::Visits visits;
  std::uint16_t port = 0;
  const auto untilCrowded = [&] {
    while (!visits.IsCrowded()) visits.Add({"ann", "in", peer(++port)}, 1);
    return visits.Size();
  };
  EXPECT_EQ(untilCrowded(), 4096);
  // Every visit has the time 1, which is not before 1, so all 4096 stay and the next limit is
  // twice that.
  visits.Forget({}, 1, [](const std::string&) { return false; });
  EXPECT_EQ(untilCrowded(), 8192);
}

}  // namespace
