/*
 * Checks how a template follows when an inbound or a client is renamed or an inbound is removed.
 * The edits work on the parsed JSON in place and return whether they changed anything. Tags are
 * compared whole and with regard to letter case, in routing rules and in the settings of loopback
 * outbounds.
 */
#include <gtest/gtest.h>

#include "core/template/edits.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;

// The member "x" is there to show that the rest of the routing section survives an edit.
std::string rules(const std::string& list) { return R"({"routing": {"x": 1, "rules": [)" + list + "]}}"; }

TEST(TemplateTagsTest, RemovedInboundsLeaveNoRuleOfTheirOwn) {
  // A rule whose last inbound tag goes is dropped whole, even if it still has an "ip" condition:
  // without inboundTag it would match the traffic of every inbound. A rule that names another
  // inbound too only loses the tag, twice if it was listed twice. The stray 5 disappears when the
  // rules are rewritten, but stays in the last case, where nothing changes.
  const std::pair<const char*, const char*> cases[] = {
      // null: no change
      {R"({"inboundTag": ["a", "b", "a"]}, 5)", R"({"inboundTag": ["b"]})"},
      {R"({"inboundTag": "a", "outboundTag": "o", "type": "field"}, {"inboundTag": "b"})",
       R"({"inboundTag": "b"})"},
      {R"({"inboundTag": "a", "ip": ["1.2.3.4"]}, {"inboundTag": ["a", "b"], "ip": ["1.2.3.4"]})",
       R"({"inboundTag": ["b"], "ip": ["1.2.3.4"]})"},
      {R"({"inboundTag": "A"}, {"domain": ["a"]}, 5)", nullptr},
  };
  for (const auto& [before, after] : cases) {
    json::value config = Json(rules(before));
    EXPECT_EQ(core::RemoveInboundTag(config, "a"), after != nullptr) << before;
    EXPECT_EQ(Written(config), Written(rules(after ? after : before))) << before;
  }
}

TEST(TemplateTagsTest, RenamedInboundsKeepTheirRules) {
  // A single tag comes back as a list once renamed, while "A" is untouched and keeps its form.
  json::value config =
      Json(rules(R"({"inboundTag": "a"}, {"inboundTag": ["c", "a"]}, {"inboundTag": "A"}, 5)"));
  EXPECT_TRUE(core::RenameInboundTag(config, "a", "b"));
  EXPECT_EQ(Written(config),
            Written(rules(R"({"inboundTag": ["b"]}, {"inboundTag": ["c", "b"]}, {"inboundTag": "A"})")));
  EXPECT_FALSE(core::RenameInboundTag(config, "a", "b"));
}

TEST(TemplateTagsTest, RenamedClientsKeepTheirRules) {
  // "c,a" is read as two users and comes back as a list, but "aa" is one name that merely contains
  // the letter. Unlike the inbound edits, this one keeps the stray 5.
  json::value config =
      Json(rules(R"({"user": ["a", "c", 5]}, {"user": "c,a"}, {"user": "aa"}, {"domain": ["a"]}, 5)"));
  EXPECT_TRUE(core::RenameUser(config, "a", "b"));
  EXPECT_EQ(Written(config),
            Written(rules(
                R"({"user": ["b", "c", 5]}, {"user": ["c", "b"]}, {"user": "aa"}, {"domain": ["a"]}, 5)")));
  EXPECT_FALSE(core::RenameUser(config, "a", "b"));
}

TEST(TemplateTagsTest, LoopbackOutboundsFollow) {
  json::value config = Json(R"({"outbounds": [{"protocol": "Loopback", "settings": {"inboundTag": "a"}},
                                              {"protocol": "x", "settings": {"inboundTag": "a"}}]})");
  EXPECT_TRUE(core::RenameInboundTag(config, "a", "b"));
  // Removing "b" works only if the rename above reached the loopback settings. The outbound itself
  // stays and loses just its inboundTag.
  EXPECT_TRUE(core::RemoveInboundTag(config, "b"));
  EXPECT_EQ(Written(config), Written(R"({"outbounds": [{"protocol": "Loopback", "settings": {}},
                                                       {"protocol": "x", "settings": {"inboundTag": "a"}}]})"));
}

}  // namespace
