#include "changes/inbounds/migrate.h"

#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "db/record.h"
#include "support/json.h"

namespace {

using test::Json;
using testing::ElementsAre;
using testing::HasSubstr;

class MigrateTest : public test::ChangesTest {
 protected:
  std::int64_t add(Inbound inbound) { return db::Insert(Database(), inbound).value(); }
  Result<void> migrate() { return changes::MigrateDB(Database(), Writer(), Tables(), Settings()); }
  json::value settingsOf(std::int64_t id) { return Json(StoredInbound(id).Settings.Text); }
};

TEST_P(MigrateTest, BringsClientsOfOlderVersionsIntoTodaysForm) {
  const std::int64_t id =
      add({.Protocol = "vless",
           .Settings = {R"({"testseed":[1],"clients":[)"
                        R"({"email":"ann","id":"i","tgId":"123 456","created_at":5,"updated_at":6},)"
                        R"({"email":"bob","id":"j","flow":"xtls-rprx-direct"}]})"},
           .Tag = "a"});
  const std::int64_t empty = add({.Protocol = "vless", .Settings = {R"({"clients":null})"}, .Tag = "b"});
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.InboundId = id, .Email = "ann", .Up = 7}));
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.InboundId = id, .Email = "nobody"}));
  ASSERT_TRUE(migrate());

  const json::value settings = settingsOf(id);
  EXPECT_FALSE(settings.as_object().contains("testseed"));
  EXPECT_EQ(settings.at("clients").at(0).at("tgId"), 123456);
  EXPECT_EQ(settings.at("clients").at(0).at("created_at"), 5);
  EXPECT_EQ(settings.at("clients").at(0).at("updated_at"), 6) << "or a restored backup would count as new";
  EXPECT_EQ(settings.at("clients").at(1).at("created_at"), Now);
  EXPECT_EQ(settings.at("clients").at(1).at("flow"), "");
  EXPECT_EQ(settingsOf(empty).at("clients"), json::array());
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM client_traffics ORDER BY email").value(),
              ElementsAre("ann", "bob"));
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM clients ORDER BY email").value(),
              ElementsAre("ann", "bob"));
  ASSERT_TRUE(migrate()) << "again";
  EXPECT_EQ(settingsOf(id), settings);
}

TEST_P(MigrateTest, KeepsTheCountersOfClientsWithoutAnInbound) {
  ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "ann"}));
  for (const char* email : {"ann", "nobody"})
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = email}));
  ASSERT_TRUE(migrate());
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM client_traffics").value(), ElementsAre("ann"));
}

TEST_P(MigrateTest, MakesADirectoryForAllProtocolsWhereThereIsNone) {
  add({.Protocol = "tuic", .Settings = {R"({"clients":[{"email":"eve","id":"no UUID"}]})"}, .Tag = "a"});
  add({.Protocol = "wireguard", .Settings = {R"({"clients":[{"email":"bob"}]})"}, .Tag = "b"});
  add({.Protocol = "vless", .Settings = {R"({"clients":[{"email":"ann"}]})"}, .Tag = "c"});
  ASSERT_TRUE(migrate());
  for (const std::string table : {"clients", "client_traffics"})
    EXPECT_THAT(Database().Query<std::string>("SELECT email FROM " + table + " ORDER BY email").value(),
                ElementsAre("ann", "bob"));
}

TEST_P(MigrateTest, TurnsNamesForTlsIntoExternalProxies) {
  const std::string stream =
      R"({"security":"tls","tlsSettings":{"settings":{"domains":[{"domain":"a.org","remark":"r"}]}}})";
  const std::int64_t id = add({.Port = 443,
                               .Protocol = "vmess",
                               .Settings = {"{}"},
                               .StreamSettings = {stream},
                               .Tag = "0.0.0.0:443"});
  add({.Protocol = "http", .Tag = "444"});
  const std::int64_t taken =
      add({.Protocol = "http", .Tag = "0.0.0.0:444", .ShareAddrStrategy = "custom", .ShareAddr = "a/b"});
  ASSERT_TRUE(migrate());
  EXPECT_EQ(Json(StoredInbound(id).StreamSettings.Text),
            Json(R"({"security":"tls","tlsSettings":{"settings":{}},)"
                 R"("externalProxy":[{"dest":"a.org","forceTls":"same","port":443,"remark":"r"}]})"));
  EXPECT_EQ(StoredInbound(id).Tag, "443");
  EXPECT_EQ(StoredInbound(taken).Tag, "0.0.0.0:444") << "somebody has the short one";
  EXPECT_EQ(StoredInbound(taken).ShareAddrStrategy, "node");
  EXPECT_EQ(StoredInbound(taken).ShareAddr, "");
}

TEST_P(MigrateTest, RulesFollowATagThatIsShortened) {
  add({.Port = 443,
       .Protocol = "vmess",
       .Settings = {"{}"},
       .StreamSettings =
           {R"({"security":"tls","tlsSettings":{"settings":{"domains":[{"domain":"a.org"}]}}})"},
       .Tag = "0.0.0.0:443"});
  const auto rulesFor = [](const std::string& tag) {
    const json::object rule{{"inboundTag", json::array{tag}}, {"outboundTag", "blocked"}};
    return json::value{{"routing", {{"rules", json::array{rule}}}}};
  };
  ASSERT_TRUE(Settings().SetAll(
      {{"xrayTemplateConfig", CompactJson(rulesFor("0.0.0.0:443"))}, {"ldapInboundTags", "a,0.0.0.0:443"}}));
  ASSERT_TRUE(migrate());
  EXPECT_EQ(Json(Settings().GetXrayConfigTemplate().value()), rulesFor("443"));
  EXPECT_EQ(Settings().GetString("ldapInboundTags").value(), "a,443");
}

TEST_P(MigrateTest, NamesTheInboundThatItCannotRepairAndChangesNone) {
  const std::int64_t id =
      add({.Protocol = "vless", .Settings = {R"({"clients":[{"email":"ann","id":"i"}]})"}, .Tag = "a"});
  add({.Protocol = "vless", .Tag = "broken"});
  const std::string before = StoredInbound(id).Settings.Text;
  EXPECT_THAT(migrate().error().Text, HasSubstr("(broken): inbound settings is empty"));
  EXPECT_EQ(StoredInbound(id).Settings.Text, before);
}

TEST_ON_BOTH_ENGINES(MigrateTest);

}  // namespace
