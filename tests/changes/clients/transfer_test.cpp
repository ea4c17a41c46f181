/*
 * Exports clients from a panel and imports them again, and checks that nothing is lost on the way,
 * who is skipped for which reason and which inbounds the imported clients join. A test typically
 * fills the panel through the fixture, keeps the result of exported(), deletes or changes clients
 * and hands the list to imported(). That helper previews the import before it makes it and returns
 * the outcome as one line of text, so an expectation on this text covers both calls. What was
 * stored is then read back from the database or by another export.
 */
#include "changes/clients/transfer.h"

#include <gmock/gmock.h>

#include "base/random.h"
#include "base/text/text.h"
#include "changes/changes_fixture.h"
#include "db/record.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"
#include "support/json.h"
#include "support/store_fixture.h"

namespace {

using testing::IsEmpty;
using testing::Not;

class TransferTest : public test::ChangesTest {
 protected:
  changes::BulkClients& bulk() { return Changes().BulkClients; }
  changes::ClientTransfer& transfer() { return Changes().ClientTransfer; }
  std::vector<ExportedClient> exported() { return transfer().ExportAll().value(); }

  // Returns how many were created, who was not and why, and who is on no inbound. Checks that the preview
  // tells the same.
  std::string imported(const std::vector<ExportedClient>& clients, const changes::InboundIds& others = {}) {
    // Gives for example "1; ann: email already in use: ann": the number created, then who was
    // skipped and why, then who is on no inbound, in the order of the result. A failed call gives
    // its error text alone, so that preview and import can be compared in that case too.
    const auto told = [](const Result<changes::ImportResult>& result) {
      if (!result) return result.error().Text;
      std::string text = std::to_string(result->Created);
      for (const auto& client : result->Skipped) text += fmt::format("; {}: {}", client.Email, client.Reason);
      for (const std::string& email : result->WithoutInbound) text += "; without inbound: " + email;
      return text;
    };
    // Has to come before the dump. Stored during the preview, the GUID would look like a change
    // that the preview made, and the comparison of the dumps would fail.
    EXPECT_TRUE(Storage().Settings.GetPanelGuid());  // the first call stores it
    const auto before = test::Dump(Database());
    const std::string expected = told(transfer().PreviewImport(clients, others));
    EXPECT_EQ(test::Dump(Database()), before);
    // The import comes after the preview, since the clients it creates would make a later preview
    // report them as already there.
    const std::string text = told(transfer().ImportClients(clients, others));
    EXPECT_EQ(text, expected);
    return text;
  }

  // As the files of earlier versions have them.
  static std::vector<ExportedClient> listed(const std::vector<ClientCreatePayload>& payloads) {
    // With nothing but the payload set, Panel and Inbounds stay empty, and the numbers in
    // InboundIds are all that tells where a client belongs.
    std::vector<ExportedClient> clients;
    for (const ClientCreatePayload& payload : payloads) clients.push_back({payload});
    return clients;
  }
  std::int64_t deleteOrphans() { return transfer().DeleteOrphans().value(); }
};

// The JSON text of the first export is the yardstick. After the clients are deleted and imported,
// another export has to give the same text, whether the deletion kept their traffic rows or not.
TEST_P(TransferTest, WhatLeavesAPanelComesBackWhole) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto mail = AddInbound({.Protocol = "vmess"});
  const auto keys =
      AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}});
  Client ann = Named("ann");
  ann.Group = "g";
  ann.TrafficReset = "monthly";
  ann.TrafficResetDay = 5;
  // The client joins the inbounds in another order than they were created in, while the export is
  // expected to list them as web, mail, keys. It must not depend on the order of joining.
  for (const auto id : {mail, web, keys}) ASSERT_TRUE(Add(id, {ann}));
  Client loose = Named("loose");
  loose.Group = "g";
  // This client is on no inbound and asks for none, so the outcome is a plain "1" and doesn't name
  // him as being without an inbound.
  ASSERT_EQ(imported(listed({{.Client = loose, .LimitHwid = 2, .Traffic = ClientPortableTraffic{.Up = 4}}})),
            "1");
  // There is no WHERE, so both clients get these figures. The import sets none of the three, which
  // makes them a test of what the export reads from the traffic rows.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET down = 9, reset_count = 2, last_online = 5"));
  const std::string key = StoredClient(keys, "ann").Password;
  const auto before = exported();
  const std::string text = ToJson(before).Text;
  EXPECT_THAT(before[0].InboundIds, testing::ElementsAre(web, mail, keys));

  // As long as both clients are there, the same file creates nobody.
  EXPECT_EQ(imported(before), "0; ann: email already in use: ann; loose: email already in use: loose");
  // The second round deletes the clients that the first one imported, so what came out of a file
  // has to survive another trip as well.
  for (const bool keepsTraffic : {false, true}) {
    ASSERT_TRUE(bulk().BulkDelete({"ann", "loose"}, keepsTraffic));
    // Read from the text instead of taking `before`, so that a field which is written but not read
    // back is noticed.
    EXPECT_EQ(imported(ListFromJson<ExportedClient>(text).value()), "2");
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

// Sets to 7 the traffic columns that share their JSON name with a portable figure, then expects 7
// for each portable figure, in the export and again after deletion and import. The lists come from
// Fields(), so a figure added to ClientPortableTraffic is covered without a change here, and one
// that has no such column fails the test.
TEST_P(TransferTest, EachFigureOfHisTrafficGoesWithTheClient) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto figures = ClientPortableTraffic::Fields();
  for (const Field& column : ClientTraffic::Fields()) {
    const auto isSame = [&](const Field& one) {
      // A column may have no JSON name. The null check comes first, because a string_view can't be
      // compared with a null pointer.
      return column.Json && std::string_view(one.Json) == column.Json;
    };
    if (std::ranges::none_of(figures, isSame)) continue;
    ASSERT_TRUE(Database().Execute(fmt::format("UPDATE client_traffics SET {} = 7", column.Column)));
  }
  const auto before = exported();
  ASSERT_TRUE(bulk().BulkDelete({"ann"}, false));
  EXPECT_EQ(imported(before), "1");
  for (const auto& clients : {before, exported()})
    for (const Field& figure : figures)
      EXPECT_EQ(test::Json(ToJson(*clients.at(0).Traffic).Text).at(figure.Json), 7) << figure.Json;
}

// The file shows the client on the first inbound, enabled and without quota. Since then he has
// moved to the second, got a quota and been switched off. The import has to leave all that alone
// and create bob only.
TEST_P(TransferTest, AnOldExportChangesNobodyWhoIsThere) {
  const auto before = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto after = AddInbound({.Protocol = "trojan"});
  auto old = exported();
  old.push_back({{.Client = Named("bob"), .InboundIds = {before}}});
  // Email addresses are trimmed and compared without regard to case: " ANN " is reported as "ANN"
  // and clashes with "ann". Taken for a new client, he would turn up on the second inbound.
  old.push_back({{.Client = {.Email = " ANN "}, .InboundIds = {after}}});
  ASSERT_TRUE(Changes().Directory.AttachByEmail("ann", {after}));
  ASSERT_TRUE(Changes().Directory.DetachByEmailMany("ann", {before}));
  ASSERT_TRUE(Changes().Directory.SetClientQuotaByEmail("ann", 1));
  ASSERT_TRUE(bulk().BulkSetEnable({"ann"}, false));
  const std::string ann = ToJson(exported()).Text;
  const std::string outcome = "1; ann: email already in use: ann; ANN: email already in use: ANN";

  EXPECT_EQ(imported(old), outcome);
  // Bob is in the export now too, so the first entry alone is compared with the earlier text.
  EXPECT_EQ(ToJson(std::vector{exported().at(0)}).Text, ann);
  EXPECT_THAT(EmailsOn(before), testing::ElementsAre("bob"));
}

// The list is checked against itself as well as against the database: twin is refused for the
// subscription id of ann, who stands before him in the same list. The blank email is refused, and
// the other two are created.
TEST_P(TransferTest, ClientsWithoutInboundAreCheckedLikeOthers) {
  Client off = Named("off");
  off.Enable = false;
  // An empty subscription id is filled in. The 36 characters expected below are the length of a
  // UUID in its text form.
  off.SubID = "";
  Client twin = Named("twin");
  twin.SubID = "sub-ann";
  EXPECT_EQ(imported(listed(
                {{.Client = Named("ann")}, {.Client = twin}, {.Client = {.Email = " "}}, {.Client = off}})),
            "2; twin: subId already in use: sub-ann; (missing email): client email is required");
  const auto record = store::GetRecordByEmail(Database(), "off").value();
  EXPECT_FALSE(record.Enable);
  EXPECT_EQ(record.SubID.size(), 36u);
  // The empty condition selects all rows. Nobody here is on an inbound or brought figures along,
  // so no traffic row is made.
  EXPECT_THAT(db::Find<ClientTraffic>(Database(), "").value(), IsEmpty());
}

// How an inbound is found depends on the panel that the file names. For another panel its number
// means nothing, and an inbound with the same protocol and the same tag or port is taken. For this
// panel the number decides, even if the tag has changed since. A file that names no panel has only
// the number, and even this isn't enough for the client who brings no key to the WireGuard
// inbound.
TEST_P(TransferTest, ClientsComeToTheInboundsThatAreTheSameAsTheirs) {
  const auto web = AddInbound({.Port = 443, .Protocol = "vless", .Tag = "web"});
  const auto tunnel = AddInbound({.Port = 444, .Protocol = "wireguard", .Tag = "tunnel"});
  const auto mail = AddInbound({.Port = 445, .Protocol = "trojan", .Tag = "mail"});
  const std::string here = Storage().Settings.GetPanelGuid().value();
  struct Case {
    const char* Email;
    std::string Panel;
    ExportedInbound Was;
    std::string IsOn;
  };
  const Case cases[] = {
      {"same-tag", "other", {tunnel, "web", "vless", 1}, "web"},
      {"same-port", "other", {tunnel, "", "trojan", 445}, "mail"},
      {"other-protocol", "other", {tunnel, "web", "trojan", 443}, ""},
      {"same-number", "other", {web, "", "vless", 1}, ""},
      {"renamed-here", here, {web, "former", "vless", 1}, "web"},
      {"deleted-here", here, {99, "former", "vless", 1}, ""},
      {"old-file", "", {mail}, "mail"},
      {"old-file-with-no-key", "", {tunnel}, ""},
  };
  std::vector<ExportedClient> clients;
  for (const auto& [email, panel, was, isOn] : cases) {
    ExportedClient& client = clients.emplace_back();
    client.Client = Named(email);
    // An id of his own keeps a client from being skipped as a duplicate of another one on the same
    // inbound.
    client.Client.ID = NewUuid();
    client.Client.Password = email;
    // Numbers of host rules belong to the panel that gave them. Clients from "other" have to lose
    // them, while those from this panel or from a file that names none keep them.
    client.Client.ClientHostRuleIds = std::vector<std::int64_t>{7};
    client.InboundIds = {was.Id};
    client.Panel = panel;
    if (!panel.empty()) client.Inbounds = {was};
  }
  // All eight are created, also those for whom no inbound is found. These are reported in
  // alphabetical order, not in that of the list.
  EXPECT_EQ(imported(clients),
            "8; without inbound: deleted-here; without inbound: old-file-with-no-key; "
            "without inbound: other-protocol; without inbound: same-number");
  for (const auto& [email, panel, was, isOn] : cases) {
    const auto tags = Database().Query<std::string>(
        "SELECT tag FROM inbounds JOIN client_inbounds ON inbound_id = inbounds.id "
        "JOIN clients ON clients.id = client_id WHERE email = ?",
        email);
    EXPECT_EQ(Join(tags.value(), ", "), isOn) << email;
    EXPECT_EQ(store::GetRecordByEmail(Database(), email)->ClientHostRuleIds.has_value(), panel != "other")
        << email;
  }

  ASSERT_TRUE(bulk().BulkDelete({"same-number", "same-port"}, false));
  // The additional inbounds are for clients who would be on none otherwise. "same-number" goes to
  // web, while "same-port" still finds mail by its port and stays off web.
  EXPECT_EQ(imported({clients[1], clients[3]}, {web}), "2");
  EXPECT_THAT(EmailsOn(web), testing::Contains("same-number"));
  EXPECT_THAT(EmailsOn(web), Not(testing::Contains("same-port")));
}

// A free address is kept and a taken one is replaced: eve has got the address of ann in the
// meantime, while that of bob is still free.
TEST_P(TransferTest, WhoHasLostHisTunnelAddressGetsANewOne) {
  const auto tunnel = AddInbound({.Protocol = "wireguard"});
  const auto join = [&](const char* email) {
    return Changes().Directory.Create({.Client = {.Email = email, .Enable = true}, .InboundIds = {tunnel}});
  };
  for (const char* email : {"ann", "bob"}) ASSERT_TRUE(join(email));
  const auto clients = exported();
  ASSERT_TRUE(bulk().BulkDelete({"ann", "bob"}, false));
  ASSERT_TRUE(join("eve"));
  const auto addresses = StoredClient(tunnel, "eve").AllowedIPs;
  // Without this the test would prove nothing, as ann could simply have her old address back.
  ASSERT_EQ(clients.at(0).Client.AllowedIPs, addresses);
  Client elsewhere = Named("elsewhere");
  // The two halves cover the whole IPv4 range. They belong to another inbound, so they must not
  // make the addresses of this tunnel count as taken, or bob would lose his.
  elsewhere.AllowedIPs = {"0.0.0.0/1", "128.0.0.0/1"};
  AddInbound({.Protocol = "wireguard", .NodeID = AddNode()}, {elsewhere});
  EXPECT_EQ(imported(clients), "2");
  EXPECT_NE(StoredClient(tunnel, "ann").AllowedIPs, addresses);
  EXPECT_EQ(StoredClient(tunnel, "bob").AllowedIPs, clients.at(1).Client.AllowedIPs);
}

// The clients are checked in order, each against the database and those accepted before him. The
// first "new" is created, the second clashes with him by email and "late" by subscription id,
// although he isn't stored yet when the preview runs.
TEST_P(TransferTest, ThePreviewTellsWhoWillBeLeftOutAndWhy) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  Client twin = Named("twin");
  twin.ID = StoredClient(web, "ann").ID;
  Client odd = Named("odd");
  odd.Flow = "sideways";
  Client late = Named("late");
  late.SubID = "sub-new";
  std::vector<ClientCreatePayload> payloads;
  for (const Client& client : {Named("ann"), twin, odd, Named("new"), Named("new"), late})
    payloads.push_back({.Client = client, .InboundIds = {web}});
  EXPECT_EQ(imported(listed(payloads)),
            "1; ann: email already in use: ann; twin: client id already in use by \"ann\"; "
            "odd: client flow \"sideways\" is unknown; new: email already in use: new; "
            "late: subId already in use: sub-new");
}

TEST_P(TransferTest, WhomHisLimitsHaveSwitchedOffIsExportedAsTheOperatorWantsHim) {
  AddInbound({.Protocol = "vless"}, {Named("ended"), Named("off")});
  ASSERT_TRUE(bulk().BulkSetEnable({"ended", "off"}, false));
  // A reason in ended_by marks the client as switched off by a limit, and the export tells him as
  // enabled. The other one has no reason, so his switch is taken for the wish of the operator.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET ended_by = 'quota' WHERE email = 'ended'"));
  EXPECT_TRUE(exported().at(0).Client.Enable);
  EXPECT_FALSE(exported().at(1).Client.Enable);

  // The files of earlier versions don't tell.
  Client old = Named("old");
  old.Enable = false;
  // With the expiry reached, the missing switch is put down to the limit, and the client is stored
  // as enabled.
  old.ExpiryTime = Now;
  EXPECT_EQ(imported(listed({{.Client = old}})), "1");
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "old")->Enable);
}

// The row that the deletion kept says 7 used of 7. The new client brings no quota, so the old
// limit must not stay, or DelDepleted would take him for used up and delete him. The traffic
// itself goes on from 7.
TEST_P(TransferTest, WhoeverIsImportedUnderTheNameOfADeletedClientIsNotOverWithHim) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 7, total = 7"));
  ASSERT_TRUE(bulk().BulkDelete({"ann"}, true));
  EXPECT_EQ(imported(listed({{.Client = Named("ann")}})), "1");
  EXPECT_EQ(bulk().DelDepleted(), 0);
  EXPECT_EQ(exported().at(0).Traffic->Up, 7);
}

TEST_P(TransferTest, OnlyClientsWithoutInboundAreOrphans) {
  EXPECT_EQ(deleteOrphans(), 0);
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  // Web was the client's last inbound, which makes him an orphan. He is buried and loses his
  // record and his traffic row, while bob keeps both.
  ASSERT_TRUE(bulk().BulkDetach({"ann"}, {web}));
  EXPECT_EQ(deleteOrphans(), 1);
  EXPECT_TRUE(IsBuried("ann"));
  EXPECT_FALSE(store::GetRecordByEmail(Database(), "ann"));
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "bob"));
  EXPECT_EQ(db::Find<ClientTraffic>(Database(), "")->size(), 1u);
}

TEST_ON_BOTH_ENGINES(TransferTest);

}  // namespace
