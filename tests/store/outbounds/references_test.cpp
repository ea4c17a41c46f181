/*
 * Renames three outbounds in one step and looks at the places that refer to them by tag: a
 * setting, the nodes, the inbounds' settings and the traffic rows. Two of them swap names, so the
 * renames have to be applied together: one after the other, "a" would become "b" and then "a"
 * again.
 */
#include "store/outbounds/references.h"

#include <gtest/gtest.h>

#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/node.h"
#include "model/traffic/rows.h"
#include "support/store_fixture.h"

namespace {

class OutboundReferencesTest : public test::StoreTest {
 protected:
  template <class Record>
  void add(const Record& record) {
    ASSERT_TRUE(db::Insert(Database(), record));
  }
};

TEST_P(OutboundReferencesTest, FollowOutboundsThatSwapTheirNames) {
  const Codec codec;
  store::Settings settings(Database(), Writer(), codec, Environment());
  ASSERT_TRUE(settings.SetString("panelOutbound", "a"));
  // The empty tag stands for a node without an outbound and must stay empty.
  for (const char* tag : {"a", "b", "c", ""}) add(Node{.Name = tag, .OutboundTag = tag});
  const auto mtproto = [](const char* name, std::optional<std::int64_t> node) {
    return Inbound{
        .Protocol = "mtproto", .Settings = {R"({"outboundTag":"a"})"}, .Tag = name, .NodeID = node};
  };
  add(mtproto("here", {}));
  add(mtproto("on a node", 1));  // where the outbound is another
  add(OutboundTraffics{.Tag = "c", .Up = 5});

  // The renaming runs as part of the settings' own write, so both are stored together.
  ASSERT_TRUE(settings.SetAll({}, [&](store::Write& write) {
    return store::RenameOutbounds(write, settings, {{"a", "b"}, {"b", "a"}, {"c", "d"}});
  }));
  EXPECT_EQ(settings.GetString("panelOutbound").value(), "b");
  const auto texts = [&](const char* query) { return Database().Query<std::string>(query).value(); };
  EXPECT_EQ(texts("SELECT outbound_tag FROM nodes ORDER BY id"),
            (std::vector<std::string>{"b", "a", "d", ""}));
  // Only the inbound that was changed is written anew, with indentation; the node's keeps its text
  // to the letter.
  EXPECT_EQ(texts("SELECT settings FROM inbounds ORDER BY id"),
            (std::vector<std::string>{"{\n  \"outboundTag\": \"b\"\n}", R"({"outboundTag":"a"})"}));
  EXPECT_EQ(texts("SELECT tag FROM outbound_traffics"), (std::vector<std::string>{"d"}));
}

TEST_ON_BOTH_ENGINES(OutboundReferencesTest);

}  // namespace
