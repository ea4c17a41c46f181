#include "nodes/sync/entries.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/text/text.h"

namespace {

struct Person {
  const char* Email = "ann";
  std::int64_t Total = 0;
  std::int64_t LimitIp = 0;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;
};
using People = std::vector<Person>;

// `side` is a field that only this side has, so that there is always something to merge.
std::string settings(const People& people, const char* side) {
  json::array entries;
  for (const Person& person : people)
    entries.push_back(json::object{{"email", person.Email},
                                   {"totalGB", person.Total},
                                   {"limitIp", person.LimitIp},
                                   {"created_at", person.CreatedAt},
                                   {"updated_at", person.UpdatedAt}});
  return WrittenJson(json::object{{"clients", entries}, {side, true}});
}

struct Case {
  const char* Story;
  People Seen;  // on the node, when this panel last looked
  People Here;
  People There;
  std::string After;  // emails, quotas and limits of addresses
};

TEST(EntriesTest, WhatBothSidesHaveChangedOfClientsIsMerged) {
  const Case cases[] = {
      {"only the node has changed the quota", {{}}, {{}}, {{.Total = 9}}, "ann 9/0"},
      {"only this panel has changed the quota", {{}}, {{.Total = 5}}, {{}}, "ann 5/0"},
      {"both have changed the quota",
       {{}},
       {{.Total = 5, .UpdatedAt = 1}},
       {{.Total = 9, .UpdatedAt = 2}},
       "ann 5/0"},
      {"each has changed something else", {{}}, {{.Total = 5}}, {{.LimitIp = 2}}, "ann 5/2"},

      {"deleted here, and changed there", {{}}, {}, {{.Total = 9}}, ""},
      {"deleted there, and changed here", {{}}, {{.Total = 5}}, {}, ""},

      {"new there", {}, {}, {{.Total = 9}}, "ann 9/0"},
      {"new here", {}, {{.Total = 5}}, {}, "ann 5/0"},
      {"made on both sides, and last there",
       {},
       {{.Total = 5, .CreatedAt = 1, .UpdatedAt = 1}},
       {{.Total = 9, .CreatedAt = 2, .UpdatedAt = 2}},
       "ann 9/0"},
      {"made on both sides, and last here",
       {},
       {{.Total = 5, .CreatedAt = 2, .UpdatedAt = 2}},
       {{.Total = 9, .CreatedAt = 1, .UpdatedAt = 1}},
       "ann 5/0"},
      {"made here, and changed here since; the node's clock is ahead",
       {},
       {{.Total = 5, .CreatedAt = 1, .UpdatedAt = 2}},
       {{.CreatedAt = 1, .UpdatedAt = 9}},
       "ann 5/0"},
      {"made here, and changed only there since",
       {},
       {{.CreatedAt = 1, .UpdatedAt = 1}},
       {{.Total = 9, .CreatedAt = 1, .UpdatedAt = 2}},
       "ann 9/0"},
  };
  for (const Case& each : cases) {
    const auto merged = nodes::MergeSettings(settings(each.Seen, "seen"), settings(each.Here, "here"),
                                             settings(each.There, "there"));
    ASSERT_TRUE(merged) << each.Story;
    std::vector<std::string> people;
    for (const Client& client : merged->Clients().Take())
      people.push_back(fmt::format("{} {}/{}", client.Email, client.TotalGB, client.LimitIP));
    EXPECT_EQ(Join(people, ", "), each.After) << each.Story;
  }
}

}  // namespace
