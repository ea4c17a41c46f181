#include "store/directory/rows.h"

#include "store/clients_fixture.h"

namespace {

using Ids = std::vector<std::int64_t>;

class DirectoryTest : public test::ClientsTest {};

TEST_P(DirectoryTest, FindsRows) {
  AddInbound(1, "vless",
             R"([{"email": "a", "subId": "s", "tgId": 5}, {"email": "b", "subId": "s"}, {"email": "A"}])");
  EXPECT_EQ(store::GetRecordByEmail(Database(), "A")->Email, "A");
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "c").error().Is(db::NotFound));
  EXPECT_EQ(store::GetRecordByID(Database(), Row("b").Id)->Email, "b");
  EXPECT_EQ(store::GetRecordsBySubID(Database(), "s")->size(), 2U);
  EXPECT_EQ(store::GetRecordsBySubID(Database(), "").error().Text, "sub_id must not be empty");
  EXPECT_EQ(store::GetRecordsByTgID(Database(), 5)->at(0).Email, "a");
  EXPECT_EQ(store::GetRecordsByTgID(Database(), 0).error().Text, "tg_id must be a positive integer");
  EXPECT_EQ(store::ClientRecordsByEmail(Database(), {"a", "c", "b"})->size(), 2U);
}

TEST_P(DirectoryTest, KnowsInboundsAndFlows) {
  AddInbound(9, "vless", R"([{"email": "a", "flow": "none"}])");
  AddInbound(7, "vless", R"([{"email": "a", "flow": "xtls-rprx-vision"}, {"email": "b"}])");
  AddInbound(3, "vless", R"([{"email": "a"}])");
  EXPECT_EQ(store::GetInboundIdsForRecord(Database(), Row("b").Id), Ids{7});
  EXPECT_EQ(store::GetInboundIdsForRecords(Database(), {Row("a").Id, 99})->at(Row("a").Id), (Ids{3, 7, 9}));
  EXPECT_EQ(store::EffectiveFlow(Database(), Row("a").Id), "xtls-rprx-vision");
  EXPECT_EQ(store::EffectiveFlow(Database(), Row("b").Id), "");
  EXPECT_EQ(store::EffectiveFlowsByEmails(Database(), {"a", "b"}),
            (std::unordered_map<std::string, std::string>{{"a", "xtls-rprx-vision"}}));
}

TEST_P(DirectoryTest, FindsClientsThatOnlySettingsName) {
  constexpr const char* strange = "a<b%_\"&@x";
  AddInbound(1, "vless", "[]");
  AddInbound(2, "vless", "[]");
  AddInbound(3, "vless", "[]");
  const auto set = [&](int id, const std::string& text) {
    ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ? WHERE id = ?", text, id));
  };
  set(1, WrittenJson({{"clients", {{{"email", strange}}}}}));  // escaped
  set(2, R"({"clients": [{"email": "a<b%_\"&@x"}]})");  // as others write it
  set(3, R"({"clients": [{"email": "c", "comment": "a<b%_\"&@x"}]})");
  EXPECT_EQ(store::FindInboundIdsByClientEmail(Database(), strange), (Ids{1, 2}));
  EXPECT_EQ(store::FindInboundIdsByClientEmail(Database(), "%"), Ids());
}

TEST_P(DirectoryTest, TellsTunnelAddresses) {
  AddInbound(4, "wireguard", R"([{"email": "Ann", "allowedIPs": ["10.0.0.2/32", "fd00::2/128"]}])");
  AddInbound(5, "vless", R"([{"email": "ann", "allowedIPs": ["10.0.0.3/32"]}])");
  EXPECT_EQ(store::TunnelAllowedIPsByInbound(Database(), "ann", {4, 99, 5}),
            (std::map<std::int64_t, std::string>{{4, "10.0.0.2/32,fd00::2/128"}}));
}

TEST_ON_BOTH_ENGINES(DirectoryTest);

}  // namespace
