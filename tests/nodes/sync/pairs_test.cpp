#include "nodes/sync/pairs.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAreArray;

constexpr std::int64_t nodeId = 7;

struct Case {
  const char* Story;
  std::vector<SeenInbound> Seen;
  std::vector<nodes::InboundPlace> Here;
  std::vector<nodes::InboundPlace> There;
  std::vector<std::int64_t> Found;  // for each inbound there, its id here
  bool IsUnclear = false;
};

// One that has had the same tag on both sides.
SeenInbound seen(std::int64_t here, std::int64_t there, const std::string& tag) {
  return {.InboundId = here, .IdThere = there, .Tag = tag, .TagHere = tag};
}

nodes::InboundPlace at(std::int64_t port, std::int64_t id, const std::string& tag) {
  return {.Id = id, .Tag = tag, .Protocol = "vless", .Port = port};
}

nodes::InboundPlace unsent(nodes::InboundPlace place) {
  place.Origin.reset();
  return place;
}

// The node's ids begin with 11, and this panel's with 1.
TEST(PairsTest, AnInboundStaysItselfWhateverHappensToIt) {
  const Case cases[] = {
      {.Story = "it was moved on the node, and a new one has its old port and tag there",
       .Seen = {seen(1, 11, "in-443")},
       .Here = {at(443, 1, "in-443")},
       .There = {at(444, 11, "in-444"), at(443, 12, "in-443")},
       .Found = {1, 0}},
      {.Story = "it was deleted here, which the node has yet to hear",
       .Seen = {seen(1, 11, "web")},
       .There = {at(443, 11, "web")},
       .Found = {1}},

      {.Story = "two have swapped their ports here, and their tags with them",
       .Seen = {seen(1, 11, "in-1"), seen(2, 12, "in-2")},
       .Here = {at(2, 1, "in-2"), at(1, 2, "in-1")},
       .There = {at(1, 11, "in-1"), at(2, 12, "in-2")},
       .Found = {2, 1}},
      {.Story = "three have moved on in a circle here",
       .Seen = {seen(1, 11, "in-1"), seen(2, 12, "in-2"), seen(3, 13, "in-3")},
       .Here = {at(2, 1, "in-2"), at(3, 2, "in-3"), at(1, 3, "in-1")},
       .There = {at(1, 11, "in-1"), at(2, 12, "in-2"), at(3, 13, "in-3")},
       .Found = {3, 1, 2}},
      {.Story = "one has taken the port of another here, which has moved to a free one",
       .Seen = {seen(1, 11, "in-1"), seen(2, 12, "in-2")},
       .Here = {at(2, 1, "in-2"), at(3, 2, "in-3")},
       .There = {at(1, 11, "in-1"), at(2, 12, "in-2")},
       .Found = {1, 2}},

      {.Story = "the node has lost it and got it back, while it was moved here and a new one got its port",
       .Seen = {seen(1, 11, "in-443")},
       .Here = {at(444, 1, "in-444"), unsent(at(443, 2, "in-443"))},
       .There = {at(443, 12, "in-443")},
       .Found = {1}},
      {.Story = "it was deleted on both sides, and the node has a new one with its tag",
       .Seen = {seen(1, 11, "web")},
       .There = {at(443, 12, "web")},
       .Found = {0}},
      {.Story = "it was deleted here before the node had reported it",
       .Seen = {seen(1, 0, "web")},
       .There = {at(443, 11, "web")},
       .Found = {1}},

      {.Story = "nothing is known since a backup was restored here, and the ports were changed since",
       .Here = {at(1, 1, "n7-web"), at(2, 2, "shop")},
       .There = {at(3, 11, "web"), at(4, 12, "shop")},
       .Found = {1, 2}},
      {.Story = "it was moved on the node since that backup, and a new one there has its port",
       .Here = {at(443, 1, "web")},
       .There = {at(443, 11, "shop"), at(444, 12, "web")},
       .Found = {0, 1}},
      {.Story = "the node has an inbound of a node of its own, under a tag that resembles another",
       .Here = {at(1, 1, "web"), at(2, 2, "n7-web")},
       .There = {at(3, 11, "n7-web")},
       .Found = {2}},

      {.Story = "it is new and got another tag on the node, as its own was taken",
       .Here = {at(443, 1, "web")},
       .There = {at(443, 11, "web-2")},
       .Found = {1}},
      {.Story = "it is new and was not sent yet, and the node has one of its own on the port",
       .Here = {unsent(at(443, 1, "web"))},
       .There = {at(443, 11, "shop")},
       .Found = {0}},
      {.Story = "it may be either of two on its port, one over TCP and one over UDP",
       .Here = {at(443, 1, "web")},
       .There = {at(443, 11, "tcp"), at(443, 12, "udp")},
       .Found = {0, 0},
       .IsUnclear = true},
      {.Story = "two here may be the one on their port there",
       .Here = {at(443, 1, "tcp"), at(443, 2, "udp")},
       .There = {at(443, 11, "web")},
       .Found = {0},
       .IsUnclear = true},
  };
  for (const Case& each : cases) {
    const nodes::Pairs pairs = nodes::FindPairs(nodeId, each.Seen, each.Here, each.There);
    EXPECT_THAT(pairs.Here, ElementsAreArray(each.Found)) << each.Story;
    EXPECT_EQ(!pairs.Unclear.empty(), each.IsUnclear) << each.Story;
  }
}

TEST(PairsTest, TheSideThatHasChangedTheTagLastHasItsWay) {
  const std::vector<SeenInbound> known{seen(1, 11, "web")};
  const auto wanted = [&](const char* here, const char* there) {
    return nodes::WantedTag(nodeId, known, at(443, 1, here), there);
  };
  EXPECT_EQ(wanted("web", "shop"), "shop") << "it was changed on the node";
  EXPECT_EQ(wanted("n7-shop", "web"), "shop") << "it was changed here";
  EXPECT_EQ(nodes::WantedTag(nodeId, {}, at(443, 1, "n7-web"), ""), "web") << "the node has yet to get it";
}

}  // namespace
