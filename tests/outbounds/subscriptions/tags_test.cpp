/*
 * Checks that the tags of a subscription's outbounds stay the same from one fetch to the next,
 * although links move, change their names or get new identities. Each test calls Fetch several
 * times on one fixture. Every call reads the tags known from the row, assigns tags to the new
 * links and writes the result back to the row, so the order of the calls is part of each test.
 */
#include "outbounds/subscriptions/tags.h"

#include <gmock/gmock.h>

namespace outbounds {
namespace {

using testing::ElementsAre;

struct Link {
  std::string Identity;
  std::string Name;
  std::string Server = "";
};

class StableTagsTest : public testing::Test {
 protected:
  // Plays one refresh. KnownTags must read the row before the three columns are overwritten below,
  // since they are its memory of the previous fetch.
  std::vector<std::string> Fetch(const std::vector<Link>& body, const std::string& prefix = "x-") {
    std::vector<ParseResult> links;
    for (const auto& [identity, name, server] : body)
      links.push_back({{{"tag", name}, {"settings", {{"address", server}, {"port", 443}}}}, identity});
    json::array names;
    for (const Link& link : body) names.emplace_back(link.Name);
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
    row.LinkNames = CompactJson(names);
    row.LastFetchedOutbounds = CompactJson(outbounds);
    return tags;
  }

  OutboundSubscription row;
};

TEST_F(StableTagsTest, StayWithTheirLinksOverManyFetches) {
  // The second "A" gets the suffix -1. The link without a name gets its position, counted from 0,
  // so the fourth one becomes x-3.
  EXPECT_THAT(Fetch({{"1", "A"}, {"2", "A"}, {"3", "B c"}, {"4", ""}}),
              ElementsAre("x-a", "x-a-1", "x-b-c", "x-3"));
  EXPECT_THAT(Fetch({{"3", "new name"}, {"1", "A"}, {"2", "A"}}), ElementsAre("x-b-c", "x-a", "x-a-1"));
  // Another server, at the place of one that is gone.
  EXPECT_THAT(Fetch({{"3", "B"}, {"5", "E"}, {"2", "A"}}), ElementsAre("x-b-c", "x-e", "x-a-1"));
  // The prefix "y" applies to new links, while identity 3 keeps x-b-c. As the prefixes differ,
  // y-b-c needs no number.
  EXPECT_THAT(Fetch({{"6", "F"}, {"3", "B"}, {"7", "b C"}}, "y"), ElementsAre("y-f", "x-b-c", "y-b-c"));
  // A new link may not take what a later one keeps.
  EXPECT_THAT(Fetch({{"8", "f"}, {"6", "F"}}, "y"), ElementsAre("y-f-1", "y-f"));
}

// Each time, all addresses and passwords are new.
TEST_F(StableTagsTest, FollowTheNamesWhenAProviderMovesItsServers) {
  Fetch({{"1", "Germany, 12 GB left", "a"}, {"2", "France", "b"}});
  EXPECT_THAT(Fetch({{"3", "Norway", "c"}, {"4", "Germany, 9 GB left", "d"}, {"5", "France", "e"}}, "y"),
              ElementsAre("y-norway", "x-germany-12-gb-left", "x-france"));
  // "Oslo" has a new identity and a new name but the address "c" of "Norway", so it inherits
  // y-norway. Two links are now called "France" where one was before. Neither inherits x-france,
  // because the name no longer tells which of them it was.
  EXPECT_THAT(Fetch({{"6", "Oslo", "c"}, {"7", "France", "f"}, {"8", "France", "g"}}, "z"),
              ElementsAre("y-norway", "z-france", "z-france-1"));
}

TEST_F(StableTagsTest, GoByThePositionOnlyWithoutNames) {
  EXPECT_THAT(Fetch({{"1", ""}, {"2", ""}, {"3", "B"}}), ElementsAre("x-0", "x-1", "x-b"));
  // Position 0 had no name before and has none now, so x-0 stays. Position 1 now has a name, and
  // position 2 had one before, so both get new tags.
  EXPECT_THAT(Fetch({{"4", "", "a"}, {"5", "C", "b"}, {"6", "", "c"}}, "y"),
              ElementsAre("x-0", "y-c", "y-2"));
}

TEST_F(StableTagsTest, AreShortEnoughToBeCountedBy) {
  // Of 99 letters, three umlauts and 10,000 more letters, the first 99 remain. With the prefix the
  // tag has 101 characters, and it ends in neither a piece of an umlaut nor a dash.
  const std::string tag = Fetch({{"1", std::string(99, 'a') + "äöü" + std::string(10'000, 'b')}}).front();
  EXPECT_EQ(tag, "x-" + std::string(99, 'a'));
}

}  // namespace
}  // namespace outbounds
