/*
 * Checks how a change of the panel and a change of the node are brought together, first for a
 * whole client list and then for a single member. Both tests work from three states: what was seen
 * last, what is here and what is there. MergeSettings makes one text of three, from which the
 * clients are read back. Rivals gets three entries of one client and is only asked whose quota
 * counts.
 */
#include "nodes/sync/entries.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/text/text.h"

namespace {

// `side` is a field that only this side has, so that there is always something to merge.
std::string settings(const std::vector<std::string>& people, const char* side) {
  json::array entries;
  for (const std::string& email : people)
    entries.push_back(json::object{{"email", email}, {"comment", side}});
  return WrittenJson(json::object{{"clients", entries}, {side, true}});
}

TEST(EntriesTest, WhoeverWasDeletedOnOneSideIsGone) {
  // Whoever is missing on one side was deleted there if he is among the seen, and is new on the
  // other side if he isn't. These entries have no dates, and between two such changes the node's
  // counts, so "both" ends with the comment "there".
  const auto merged =
      nodes::MergeSettings(settings({"both", "not here", "not there"}, "seen"),
                           settings({"both", "not there", "new here", "new on both"}, "here"),
                           settings({"both", "not here", "new there", "new on both"}, "there"));
  ASSERT_TRUE(merged);
  std::vector<std::string> people;
  for (const Client& client : merged->Clients().Take()) people.push_back(client.Email + " " + client.Comment);
  EXPECT_EQ(Join(people, ", "), "both there, new here here, new on both there, new there there");
}

TEST(EntriesTest, TheLaterValueCounts) {
  constexpr UnixMs now = 1'000'000;
  struct Form {
    std::int64_t Total = 0;
    UnixMs UpdatedAt = 0;
    const char* Dates = "";
  };
  struct Case {
    const char* Story;
    std::optional<Form> Seen;  // on the node, when this panel last looked
    Form Here;
    Form There;
    bool IsThere;  // whether the node's quota counts
  };
  // The number in front of the dates is for members that aren't named after it. So "10 tgId=30"
  // dates the quota 10, which loses to the 20 here although the entry was changed at 30. Without
  // dates, updated_at counts for the quota only if the quota differs from the seen one: 9 at 30
  // wins over 5 at 20 if 0 was seen, but not if 9 was.
  const Case cases[] = {
      {"later there", {{0, 1}}, {5, 20, "1 totalGB=20"}, {9, 30, "1 totalGB=30"}, true},
      {"later here, and something else there since",
       {{0, 1}},
       {5, 20, "1 totalGB=20"},
       {9, 30, "10 tgId=30"},
       false},
      {"earlier there, and something else here since",
       {{0, 1}},
       {0, 30, "1 tgId=30"},
       {9, 20, "1 totalGB=20"},
       true},
      {"pushed from here, and set back since",
       {{0, 1}},
       {0, 30, "1 totalGB=30"},
       {9, 40, "1 tgId=40 totalGB=20"},
       false},
      {"made on both sides, and last there", {}, {5, 1}, {9, 2}, true},
      {"made on both sides, and last here", {}, {5, 2}, {9, 1}, false},
      {"an earlier version has changed something else", {{9, 1}}, {5, 20, "1 totalGB=20"}, {9, 30}, false},
      {"an earlier version has changed it", {{0, 1}}, {0, 20, "1 tgId=20"}, {9, 10, "1 totalGB=5"}, true},
      {"both have changed it, one of them an earlier version",
       {{0, 1}},
       {5, 20, "1 totalGB=20"},
       {9, 30},
       true},
      {"an earlier version has put back what it was", {{5, 20}}, {5, 20}, {0, 10}, false},
      {"nobody has decided it, as when a node's program corrects it", {{5, 1}}, {5, 1}, {9, 1}, true},
      {"the node's clock is ahead",
       {{0, 1}},
       {5, 20, "1 totalGB=20"},
       {0, 9'000'000, "1 tgId=9000000"},
       false},
      {"and it has changed it", {{0, 1}}, {0, 20, "1 tgId=20"}, {9, 9'000'000, "1 totalGB=9000000"}, true},
  };
  const auto entryOf = [](const Form& form) {
    return json::object{{"totalGB", form.Total}, {"updated_at", form.UpdatedAt}, {"dates", form.Dates}};
  };
  for (const Case& each : cases) {
    const json::object there = entryOf(each.There), here = entryOf(each.Here),
                       seen = entryOf(each.Seen.value_or(Form()));
    // The node's entry comes first here, while MergeSettings takes it last. A null pointer says
    // that nothing was seen; the entry of zeros that value_or leads to is then not passed on.
    const nodes::Rivals rivals(there, here, each.Seen ? &seen : nullptr, now);
    EXPECT_EQ(rivals.CountsThere("totalGB"), each.IsThere) << each.Story;
  }
}

}  // namespace
