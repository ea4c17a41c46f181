#include "changes/clients/transfer.h"

#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "db/record.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"

namespace {

using testing::IsEmpty;

class TransferTest : public test::ChangesTest {
 protected:
  changes::BulkClients& bulk() { return Changes().BulkClients; }
  changes::ClientTransfer& transfer() { return Changes().ClientTransfer; }
  std::vector<ClientCreatePayload> exported() { return transfer().ExportAll().value(); }
  std::string imported(const std::vector<ClientCreatePayload>& payloads) {
    const auto result = transfer().ImportClients(payloads);
    if (!result) return result.error().Text;
    std::string text = std::to_string(result->Created);
    for (const auto& client : result->Skipped) text += fmt::format("; {}: {}", client.Email, client.Reason);
    return text;
  }
  std::int64_t deleteOrphans() { return transfer().DeleteOrphans().value(); }
};

TEST_P(TransferTest, WhatLeavesAPanelComesBackWhole) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto mail = AddInbound({.Protocol = "vmess"});
  const auto keys =
      AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}});
  Client ann = Named("ann");
  ann.Group = "g";
  ann.TrafficReset = "monthly";
  ann.TrafficResetDay = 5;
  for (const auto id : {mail, web, keys}) ASSERT_TRUE(Add(id, {ann}));
  Client loose = Named("loose");
  loose.Group = "g";
  ASSERT_EQ(imported({{.Client = loose, .LimitHwid = 2, .Traffic = ClientPortableTraffic{.Up = 4}}}), "1");
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET down = 9, reset_count = 2, last_online = 5"));
  const std::string key = StoredClient(keys, "ann").Password;
  const auto before = exported();
  const std::string text = ToJson(before).Text;
  EXPECT_THAT(before[0].InboundIds, testing::ElementsAre(web, mail, keys));

  EXPECT_EQ(imported(before), "0; ann: email already in use: ann; loose: email already in use: loose");
  for (const bool keepsTraffic : {false, true}) {
    ASSERT_TRUE(bulk().BulkDelete({"ann", "loose"}, keepsTraffic));
    EXPECT_EQ(imported(ListFromJson<ClientCreatePayload>(text).value()), "2");
    const auto after = exported();
    ASSERT_EQ(after.size(), 2u);
    EXPECT_EQ(after[0].Traffic->Down, 9);
    EXPECT_EQ(after[0].Traffic->ResetCount, 2);
    EXPECT_EQ(after[1].LimitHwid, 2);
    EXPECT_EQ(ToJson(after).Text, text);
    EXPECT_EQ(StoredClient(keys, "ann").Password, key);
    EXPECT_EQ(store::ListGroups(Database())->at(0).TrafficUsed, 18);
  }
}

TEST_P(TransferTest, AnOldExportChangesNobodyWhoIsThere) {
  const auto before = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto after = AddInbound({.Protocol = "trojan"});
  auto old = exported();
  old.push_back({.Client = Named("bob"), .InboundIds = {before}});
  old.push_back({.Client = {.Email = " ANN "}, .InboundIds = {after}});
  ASSERT_TRUE(Changes().Directory.AttachByEmail("ann", {after}));
  ASSERT_TRUE(Changes().Directory.DetachByEmailMany("ann", {before}));
  ASSERT_TRUE(Changes().Directory.SetClientQuotaByEmail("ann", 1));
  ASSERT_TRUE(bulk().BulkSetEnable({"ann"}, false));
  const std::string ann = ToJson(exported()).Text;
  const std::string outcome = "1; ann: email already in use: ann; ANN: email already in use: ANN";

  const auto preview = transfer().PreviewImport(old).value();
  EXPECT_EQ(preview.Created, 1);
  EXPECT_EQ(preview.Skipped.size(), 2u);
  EXPECT_EQ(ToJson(exported()).Text, ann);

  EXPECT_EQ(imported(old), outcome);
  EXPECT_EQ(ToJson(std::vector{exported().at(0)}).Text, ann);
  EXPECT_THAT(EmailsOn(before), testing::ElementsAre("bob"));
}

TEST_P(TransferTest, ClientsWithoutInboundAreCheckedLikeOthers) {
  Client off = Named("off");
  off.Enable = false;
  off.SubID = "";
  Client twin = Named("twin");
  twin.SubID = "sub-ann";
  EXPECT_EQ(
      imported({{.Client = Named("ann")}, {.Client = twin}, {.Client = {.Email = " "}}, {.Client = off}}),
      "2; twin: subId already in use: sub-ann; (missing email): client email is required");
  const auto record = store::GetRecordByEmail(Database(), "off").value();
  EXPECT_FALSE(record.Enable);
  EXPECT_EQ(record.SubID.size(), 36u);
  EXPECT_THAT(db::Find<ClientTraffic>(Database(), "").value(), IsEmpty());
}

TEST_P(TransferTest, OnlyClientsWithoutInboundAreOrphans) {
  EXPECT_EQ(deleteOrphans(), 0);
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  ASSERT_TRUE(bulk().BulkDetach({"ann"}, {web}));
  EXPECT_EQ(deleteOrphans(), 1);
  EXPECT_TRUE(Tombstones().Has("ann"));
  EXPECT_FALSE(store::GetRecordByEmail(Database(), "ann"));
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "bob"));
  EXPECT_EQ(db::Find<ClientTraffic>(Database(), "")->size(), 1u);
}

TEST_ON_BOTH_ENGINES(TransferTest);

}  // namespace
