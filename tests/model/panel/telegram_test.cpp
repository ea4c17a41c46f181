/*
 * Checks ParseAdminChats, which turns a comma-separated setting into chat IDs in their order and a
 * map from chat to topic, or into an error naming the bad piece.
 */
#include "model/panel/telegram.h"

#include <gmock/gmock.h>

namespace {

TEST(AdminChats, AreReadWithTheirTopics) {
  struct Case {
    const char* setting;
    std::vector<std::int64_t> ids;
    std::map<std::int64_t, std::int64_t> topics = {};
  };
  // A repeated chat is kept once, and a later mention without a topic doesn't clear the earlier
  // one: "123:5,123:5,123" gives one ID with topic 5. Topic 1 leaves no entry in Topics.
  for (const Case& each :
       {Case{" ", {}}, Case{"123, 456:7 ,123", {123, 456}, {{456, 7}}}, Case{"123:1", {123}},
        Case{" -100123 : 7 ", {-100123}, {{-100123, 7}}}, Case{"123:5,123:5,123", {123}, {{123, 5}}}}) {
    const auto chats = ParseAdminChats(each.setting);
    ASSERT_TRUE(chats) << each.setting << ": " << chats.error().Text;
    EXPECT_EQ(chats->Ids, each.ids) << each.setting;
    EXPECT_EQ(chats->Topics, each.topics) << each.setting;
  }
}

TEST(AdminChats, OneMistakeRefusesTheSetting) {
  // A trailing comma leaves an empty piece, which is an error, although a blank setting is a valid
  // empty list.
  for (const auto& [setting, error] : {std::pair("123,", "\"\" is no number"),
                                       {"123,abc", "\"abc\" is no number"},
                                       {"123:x", "\"x\" is no number"},
                                       {"123:0", "invalid topic ID \"0\" for chat 123"},
                                       {"123:5,123:6", "chat 123 has more than one topic configured"}}) {
    const auto chats = ParseAdminChats(setting);
    EXPECT_EQ(chats ? "no error" : chats.error().Text, error) << setting;
  }
}

}  // namespace
