#include "outbounds/subscriptions/tags.h"

#include <gmock/gmock.h>

namespace outbounds {
namespace {

using testing::ElementsAre;

// Links as "identity remark".
class StableTagsTest : public testing::Test {
 protected:
  std::vector<std::string> Fetch(const std::vector<std::pair<std::string, std::string>>& body,
                                 const std::string& prefix = "x-") {
    std::vector<ParseResult> links;
    for (const auto& [identity, remark] : body) links.push_back({{{"tag", remark}}, identity});
    AssignStableTags(links, KnownTags(row), prefix);
    json::object identities;
    json::array outbounds;
    std::vector<std::string> tags;
    for (const ParseResult& link : links) {
      tags.emplace_back(FindText(link.Outbound, "tag"));
      identities[link.Identity] = tags.back();
      outbounds.push_back(link.Outbound);
    }
    row.LinkIdentities = CompactJson(identities);
    row.LastFetchedOutbounds = CompactJson(outbounds);
    return tags;
  }

  OutboundSubscription row;
};

TEST_F(StableTagsTest, StayWithTheirLinksOverManyFetches) {
  EXPECT_THAT(Fetch({{"1", "A"}, {"2", "A"}, {"3", "B c"}, {"4", ""}}),
              ElementsAre("x-a", "x-a-1", "x-b-c", "x-3"));
  EXPECT_THAT(Fetch({{"3", "new name"}, {"1", "A"}, {"2", "A"}}), ElementsAre("x-b-c", "x-a", "x-a-1"));
  // The second link is another server now, and takes over the tag of its place.
  EXPECT_THAT(Fetch({{"3", "B"}, {"5", "E"}, {"2", "A"}}), ElementsAre("x-b-c", "x-a", "x-a-1"));
  // Whose place belongs to a link that has moved gets a new tag, with the prefix of today.
  EXPECT_THAT(Fetch({{"6", "F"}, {"3", "B"}, {"7", "b C"}}, "y"), ElementsAre("y-f", "x-b-c", "x-a-1"));
  // A new link may not take what a later one keeps.
  EXPECT_THAT(Fetch({{"8", "f"}, {"6", "F"}}, "y"), ElementsAre("y-f-1", "y-f"));
}

TEST_F(StableTagsTest, AreShortEnoughToBeCountedBy) {
  const std::string tag = Fetch({{"1", std::string(99, 'a') + "äöü" + std::string(10'000, 'b')}}).front();
  EXPECT_EQ(tag, "x-" + std::string(99, 'a'));
}

}  // namespace
}  // namespace outbounds
