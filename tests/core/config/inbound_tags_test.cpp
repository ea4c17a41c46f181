#include "core/config/inbound_tags.h"

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "core/config/users.h"

namespace {

using core::InboundTags;

// An inbound by its tag of today. The template's have no id.
struct Inbound {
  const char* Tag;
  std::int64_t Id;
};

class InboundTagsTest : public testing::Test {
 protected:
  // A loopback outbound leads to the first inbound that the rule names.
  static core::Config Stored(const std::vector<Inbound>& inbounds, const std::vector<std::string>& ruled) {
    core::Config config;
    for (const auto& [tag, id] : inbounds) config.InboundConfigs.push_back({.Tag = tag, .InboundID = id});
    config.RouterConfig = {CompactJson({{"rules", json::array{{{"inboundTag", json::value_from(ruled)}}}}})};
    const json::object settings{{"inboundTag", ruled.empty() ? "" : ruled.front()}};
    config.OutboundConfigs = {
        CompactJson(json::array{json::object{{"protocol", "loopback"}, {"settings", settings}}})};
    return config;
  }

  // Returns the tags of the inbounds, those in the rule, and the loopback's: "a b | a | a".
  static std::string Written(const core::Config& config) {
    std::vector<std::string> tags, ruled;
    for (const core::InboundConfig& inbound : config.InboundConfigs) tags.push_back(inbound.Tag);
    core::RenameInRules(config.RouterConfig, "inboundTag", [&](const std::string& tag) {
      ruled.push_back(tag);
      return std::vector{tag};
    });
    const json::value loopback = ParseJson(config.OutboundConfigs.Text).value().at(0).at("settings");
    return fmt::format("{} | {} | {}", Join(tags, " "), Join(ruled, " "), FindText(loopback, "inboundTag"));
  }

  // Takes what is stored into the core. What is written back for people must be what was stored.
  std::string InCore(const std::vector<Inbound>& inbounds, const std::vector<std::string>& ruled = {}) {
    const core::Config stored = Stored(inbounds, ruled);
    core::Config config = stored;
    tags_.Enter(config);
    core::Config today = config;
    tags_.Leave(today);
    EXPECT_EQ(Written(today), Written(stored));
    return Written(config);
  }

  // Returns the tag that an inbound has when it comes into the core alone.
  std::string ComeAlone(const Inbound& inbound) {
    core::Config config{.InboundConfigs = {{.Tag = inbound.Tag, .InboundID = inbound.Id}}};
    tags_.Enter(config);
    return config.InboundConfigs.front().Tag;
  }

  InboundTags tags_;
};

TEST_F(InboundTagsTest, AnInboundKeepsItsFirstTagAndNobodyElseGetsIt) {
  EXPECT_EQ(InCore({{"api", 0}, {"in-443", 1}, {"in-80", 2}}, {"in-443"}),
            "api in-443 in-80 | in-443 | in-443");
  EXPECT_EQ(InCore({{"api", 0}, {"in-8443", 1}, {"in-80", 2}}, {"in-8443"}),
            "api in-443 in-80 | in-443 | in-443")
      << "another port";
  EXPECT_EQ(InCore({{"api", 0}, {"in-80", 1}, {"in-443", 2}}, {"in-80", "in-443"}),
            "api in-443 in-80 | in-443 in-80 | in-443")
      << "two have exchanged their ports";
  EXPECT_EQ(InCore({{"api", 0}, {"in-80", 3}, {"in-443", 2}}, {"in-443"}),
            "api in-80~2 in-80 | in-80 | in-80")
      << "one was deleted and made anew";
  EXPECT_EQ(tags_.OwnerOf("in-443"), 1);
  EXPECT_EQ(tags_.OwnerOf("in-80~2"), 3);
  EXPECT_EQ(tags_.OwnerOf("api"), InboundTags::NoInbound);
  EXPECT_EQ(tags_.OwnerOf("in-81"), std::nullopt);
  EXPECT_EQ(tags_.TodayOf("in-443"), "") << "it would be taken for the one of today";
  EXPECT_EQ(tags_.Of("in-80"), "in-80~2");
  EXPECT_EQ(tags_.Of(2), "in-80");
  EXPECT_EQ(tags_.Of(7), "");
}

TEST_F(InboundTagsTest, TheTemplatesInboundsHaveTagsOfTheirOwn) {
  InCore({{"api", 0}, {"x", 1}});
  EXPECT_EQ(InCore({{"api", 0}, {"x", 0}, {"y", 1}}, {"x", "y"}), "api x~2 x | x~2 x | x~2");
  EXPECT_EQ(tags_.OwnerOf("x"), 1);
}

TEST_F(InboundTagsTest, RulesKnowAnInboundBeforeItIsThere) {
  InCore({{"a", 1}, {"b", 2}}, {"a", "c"});
  EXPECT_TRUE(tags_.FitRules());
  EXPECT_EQ(ComeAlone({"a2", 1}), "a");
  EXPECT_TRUE(tags_.FitRules()) << "the stored rules have followed it";
  EXPECT_EQ(ComeAlone({"c", 3}), "c");
  EXPECT_TRUE(tags_.FitRules()) << "it was expected";
  EXPECT_EQ(ComeAlone({"a", 4}), "a~2");
  EXPECT_TRUE(tags_.FitRules()) << "no stored rule names it any more";

  InCore({{"b", 2}, {"c", 3}}, {"b", "d", "e~2"});
  EXPECT_EQ(ComeAlone({"e", 5}), "e");
  EXPECT_EQ(ComeAlone({"e", 6}), "e~3") << "the rule doesn't mean it";
  EXPECT_EQ(ComeAlone({"d", 2}), "b");
  EXPECT_FALSE(tags_.FitRules()) << "a rule has waited for this tag";
  EXPECT_EQ(InCore({{"d", 2}}, {"d"}), "b | b | b");
}

}  // namespace
