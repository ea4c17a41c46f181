/*
 * Runs the filters that repair the clients in an inbound's settings. Each filter edits a
 * SettingsDocument in place and returns whether it changed anything; after turns both into one
 * string to compare. Many cases therefore expect "unchanged", which pins down what a filter must
 * leave alone.
 */
#include "model/inbounds/repairs.h"

#include <gtest/gtest.h>

namespace {

// The clients that a filter leaves, or "unchanged", in which case the text must be so too.
template <class Filter>
std::string after(const std::string& clients, const Filter& filter) {
  // The loose spacing is deliberate: a filter that rewrites the text yet returns false is caught
  // by the comparison below.
  const std::string text = "{ \"clients\": " + clients + " }";
  SettingsDocument settings = SettingsDocument::Parse(text).value();
  if (!filter(settings)) return settings.Text() == text ? "unchanged" : "changed in secret";
  return CompactJson(ParseJson(settings.Text())->at("clients"));
}

TEST(SettingsFiltersTest, TurnNumbersOfEarlierVersionsIntoNumbers) {
  // Spaces are dropped even inside the number, and text that is no number, like "me", takes its
  // member with it.
  EXPECT_EQ(
      after(R"([{"totalGB": " 10 737 ", "tgId": "me"}, {"reset": "5"}])", NormalizeLegacyClientSettings),
      R"([{"totalGB":10737},{"reset":5}])");
  EXPECT_EQ(after(R"([{"totalGB": 1.50}, "x"])", NormalizeLegacyClientSettings), "unchanged");
}

TEST(SettingsFiltersTest, DropClientsThatComeTwice) {
  // Emails match regardless of case, beyond ASCII too, and the first client wins. Entries without
  // an email are never duplicates.
  EXPECT_EQ(after(R"([{"email": "Ян"}, {"email": "ян"}, {"id": 1}, {"id": 1}, 7])", DedupeSettingsClients),
            R"([{"email":"Ян"},{"id":1},{"id":1},7])");
  EXPECT_EQ(after(R"([{"email": "a"}, {"email": "b"}])", DedupeSettingsClients), "unchanged");
}

TEST(SettingsFiltersTest, LiftWhatTheTrafficRowKnows) {
  const auto lift = [](const std::string& client, ClientTraffic traffic) {
    return after("[" + client + "]", [&](SettingsDocument& settings) {
      return LiftClientLifecycleInSettings(settings, {{"a", traffic}});
    });
  };
  EXPECT_EQ(lift(R"({"email": "a", "expiryTime": -5, "enable": true})", {.Enable = true, .ExpiryTime = 7}),
            R"([{"email":"a","enable":true,"expiryTime":7}])");
  EXPECT_EQ(lift(R"({"email": "a", "expiryTime": 7})", {.Enable = true, .ExpiryTime = -5}),
            R"([{"email":"a","enable":true,"expiryTime":-5}])");
  EXPECT_EQ(lift(R"({"email": "a", "expiryTime": 0, "enable": true})", {.Enable = false}),
            R"([{"email":"a","enable":false,"expiryTime":0}])");
  // 7.9 counts as 7 and a missing enable as false, so nothing differs.
  EXPECT_EQ(lift(R"({"email": "a", "expiryTime": 7.9})", {.Enable = false, .ExpiryTime = 7}), "unchanged");
  // Without an expiryTime the client is left alone, although enable differs.
  EXPECT_EQ(lift(R"({"email": "a", "enable": true})", {.Enable = false, .ExpiryTime = 7}), "unchanged");
  // Unlike in the removal of duplicates, case matters here.
  EXPECT_EQ(lift(R"({"email": "A", "expiryTime": 1})", {.Enable = true, .ExpiryTime = 7}), "unchanged");
}

TEST(SettingsFiltersTest, TakeFlowsAwayAndGiveThemBack) {
  EXPECT_EQ(after(R"([{"flow": "x"}, {"flow": ""}, {"flow": 1}, {}])", StripClientFlows),
            R"([{"flow":""},{"flow":""},{"flow":1},{}])");
  EXPECT_EQ(after(R"([{"flow": ""}])", StripClientFlows), "unchanged");

  const auto restore = [](SettingsDocument& settings) {
    // Must run before the restore, which gives "a" a flow. A flow that is no string counts as
    // none.
    EXPECT_EQ(EmailsWithoutFlow(settings), (std::vector<std::string>{"a", "b", "c"}));
    // Only the plain vision flow is restored, so "b" stays without one, and "d" keeps the flow it
    // has.
    return RestoreVisionFlow(
        settings, {{"a", "xtls-rprx-vision"}, {"b", "xtls-rprx-vision-udp443"}, {"d", "xtls-rprx-vision"}});
  };
  EXPECT_EQ(
      after(
          R"([{"email": "a", "flow": 3}, {"email": "b"}, {"email": "c", "flow": ""}, {"email": "d", "flow": "x"}])",
          restore),
      R"([{"email":"a","flow":"xtls-rprx-vision"},{"email":"b"},{"email":"c","flow":""},{"email":"d","flow":"x"}])");
}

}  // namespace
