#include "changes/clients/directory.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/secrets/wireguard_keys.h"
#include "changes/changes_fixture.h"
#include "db/record.h"
#include "model/clients/shared.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"
#include "support/agreement.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class DirectoryTest : public test::ChangesTest {
 protected:
  changes::Directory& directory() { return Changes().Directory; }

  std::string create(Client client, std::vector<std::int64_t> inbounds, std::int64_t limitHwid = 0,
                     std::vector<std::string> named = {}) {
    return textOf(directory().Create(
        {.Client = std::move(client), .InboundIds = std::move(inbounds), .LimitHwid = limitHwid},
        changes::Sender::Panel, std::move(named)));
  }
  std::string update(const std::string& email, const Client& client,
                     std::vector<std::int64_t> inbounds = {}) {
    return textOf(directory().UpdateByEmail(email, {.Client = client, .InboundIds = std::move(inbounds)}));
  }
  ClientRecord record(const std::string& email) {
    return store::GetRecordByEmail(Database(), email).value_or(ClientRecord());
  }
  std::optional<ClientTraffic> traffic(const std::string& email) {
    const auto rows = db::Find<ClientTraffic>(Database(), "WHERE email = ?", email).value();
    return rows.empty() ? std::nullopt : std::optional(rows[0]);
  }
  static std::string textOf(const auto& done) { return done ? "" : done.error().Text; }
};

TEST_P(DirectoryTest, OneClientIsTheSameOnAllItsInbounds) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto mail = AddInbound({.Protocol = "vmess"});
  const auto ssh = AddInbound({.Protocol = "trojan"});
  Now += 250;
  EXPECT_EQ(create({.Email = "ann", .Enable = true}, {web, mail, ssh}, 3), "");
  const Client ann = StoredClient(web, "ann");
  EXPECT_EQ(ann.ID.size(), 36u);
  EXPECT_EQ(StoredClient(mail, "ann").ID, ann.ID);
  EXPECT_EQ(StoredClient(ssh, "ann").Password.size(), 32u);
  EXPECT_EQ(record("ann").UUID, ann.ID);
  EXPECT_EQ(record("ann").LimitHwid, 3);
  EXPECT_EQ(record("ann").TrafficReset, "never");
  EXPECT_EQ(record("ann").CreatedAt, Now);
  EXPECT_THAT(InboundsOf("ann"), ElementsAre(web, mail, ssh));
}

TEST_P(DirectoryTest, AnExistingClientJoinsFurtherInboundsUnderItsSubscription) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto mail = AddInbound({.Protocol = "vmess"});
  EXPECT_EQ(create({.Email = "ann"}, {mail}), "email already in use: ann\n");
  EXPECT_EQ(create({.Email = "bob", .SubID = "sub-ann"}, {mail}), "subId already in use: sub-ann\n");
  EXPECT_EQ(create({.Email = "ann", .SubID = "sub-ann"}, {mail}), "");
  EXPECT_EQ(StoredClient(mail, "ann").ID, StoredClient(web, "ann").ID);
}

TEST_P(DirectoryTest, AnInboundThatSkipsAClientForItsNamesakeIsReported) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("Иван")});
  AddInbound({.Protocol = "vmess"}, {Named("иван")});
  EXPECT_THAT(create({.Email = "ИВАН"}, {web}), testing::HasSubstr("email already in use: ИВАН"));
  EXPECT_NE(textOf(directory().AttachByEmail("иван", {web})), "");
}

TEST_P(DirectoryTest, AnEmptyListOfHostsFreesAClient) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto mail = AddInbound({.Protocol = "vmess"});
  Client ann = Named("ann");
  ann.ClientHostRuleIds = {3, 0, 3, 5};
  ASSERT_EQ(create(ann, {web}), "");
  EXPECT_THAT(record("ann").ClientHostRuleIds, testing::Optional(ElementsAre(3, 5)));
  ann.ClientHostRuleIds->clear();
  ASSERT_EQ(create(ann, {mail}, 0, {"clientHostRuleIds"}), "");
  EXPECT_THAT(record("ann").ClientHostRuleIds, testing::Optional(IsEmpty()));
}

TEST_P(DirectoryTest, WhatOneInboundWouldRefuseChangesNone) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto tuic = AddInbound({.Protocol = "tuic"});
  const auto before = test::Dump(Database());
  EXPECT_EQ(create({.Email = std::string(256, 'a')}, {web, tuic}),
            "inbound 2: TUIC client email must contain 1 to 255 UTF-8 bytes");
  EXPECT_EQ(create({.Email = "ann"}, {web, 7}), "inbound 7: record not found");
  EXPECT_EQ(create({.Email = "ann"}, {}), "at least one inbound is required\n");
  EXPECT_EQ(create({.Email = "  "}, {web}), "client email is required\n");
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_P(DirectoryTest, AClientWhomOneInboundCannotTakeJoinsNone) {
  const std::vector ids{AddInbound({.Protocol = "vless"}), AddInbound({.Protocol = "vless"}),
                        AddInbound({.Protocol = "vless"})};
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE id = ?", ids[1]));
  const auto before = test::Dump(Database());
  EXPECT_THAT(create(Named("ann"), ids), testing::StartsWith("inbound 2: "));
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_P(DirectoryTest, AnUpdateCountsEverywhereButForWhatIsAnInboundsOwn) {
  const Inbound tls{.Protocol = "vless", .StreamSettings = {R"({"network":"tcp","security":"reality"})"}};
  const auto web = AddInbound(tls, {Named("ann")});
  const auto mail = AddInbound(tls, {Named("ann")});
  Client form = Named("ann");
  form.ID = "";
  form.TotalGB = 5;
  EXPECT_EQ(update("ann", form), "");
  EXPECT_EQ(StoredClient(web, "ann").TotalGB, 5);
  EXPECT_EQ(StoredClient(mail, "ann").TotalGB, 5);
  EXPECT_EQ(StoredClient(mail, "ann").ID, Named("ann").ID);
  EXPECT_EQ(traffic("ann")->Total, 5);

  form.Comment = "here";
  form.ExpiryTime = Now;
  form.ID = Named("bob").ID;
  form.Flow = "xtls-rprx-vision";
  EXPECT_EQ(update("ann", form, {mail, 99}), "");
  for (const auto id : {web, mail}) {
    const Client ann = StoredClient(id, "ann");
    EXPECT_EQ(std::tuple(ann.Comment, ann.ExpiryTime, ann.ID), std::tuple("here", Now, form.ID));
    EXPECT_EQ(ann.Flow, id == mail ? form.Flow : "");
  }
  EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
  EXPECT_EQ(update("eve", form), "record not found");
}

TEST_P(DirectoryTest, AFormThatOnlyRepeatsWhatIsStoredIsNoEdit) {
  const auto node = AddNode();
  const auto web = AddInbound({.Protocol = "vless", .NodeID = node}, {Named("ann")});
  Client form = Named("ann");
  form.TotalGB = 5;
  ASSERT_EQ(update("ann", form), "");
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
  const auto before = test::Dump(Database());
  Calls();
  EXPECT_EQ(update("ann", form), "");
  EXPECT_EQ(update("ann", StoredClient(web, "ann"), {web}), "");
  EXPECT_EQ(test::Dump(Database()), before);
  EXPECT_THAT(Calls(), IsEmpty());
}

TEST_P(DirectoryTest, ANewEmailCountsEverywhere) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  const auto mail = AddInbound({.Protocol = "vmess"}, {Named("ann")});
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 9 WHERE email = 'ann'"));
  Client form = Named("ann");
  form.Email = "BOB";
  EXPECT_EQ(update("ann", form), "Duplicate email: BOB\n");
  form.Email = "eve";
  EXPECT_EQ(update("ann", form, {mail}), "");
  EXPECT_THAT(EmailsOn(web), ElementsAre("eve", "bob"));
  EXPECT_THAT(EmailsOn(mail), ElementsAre("eve"));
  EXPECT_THAT(InboundsOf("eve"), ElementsAre(web, mail));
  EXPECT_EQ(traffic("eve")->Up, 9);
  EXPECT_FALSE(traffic("ann"));
  EXPECT_EQ(record("ann").Id, 0);
}

TEST_P(DirectoryTest, ARenamedClientCanBeDeletedAndComeBackLater) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  Tombstones().Add({{.Email = "eve"}});
  Client form = Named("ann");
  form.Email = "eve";
  ASSERT_EQ(update("ann", form), "");
  EXPECT_FALSE(IsBuried("eve"));
}

TEST_P(DirectoryTest, AnUpdateThatOneInboundRefusesChangesNone) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto tunnel = AddInbound({.Protocol = "wireguard"});
  ASSERT_EQ(create(Named("ann"), {web, tunnel}), "");
  ASSERT_EQ(create(Named("bob"), {tunnel}), "");
  const auto before = test::Dump(Database());
  Calls();
  Client form = Named("ann");
  form.Email = "eve";
  form.AllowedIPs = StoredClient(tunnel, "bob").AllowedIPs;
  EXPECT_THAT(update("ann", form), testing::StartsWith("inbound 2: wireguard: allowedIPs entry"));
  EXPECT_EQ(test::Dump(Database()), before);
  EXPECT_THAT(Calls(), IsEmpty());
}

TEST_P(DirectoryTest, AnInboundThatLacksTheEntryIsReportedButStopsNoUpdate) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto mail = AddInbound({.Protocol = "vmess"}, {Named("ann")});
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{}' WHERE id = ?", mail));
  Client form = Named("ann");
  form.Email = "eve";
  EXPECT_EQ(update("ann", form, {mail}), "inbound 2: empty client ID\n");
  EXPECT_THAT(EmailsOn(web), ElementsAre("ann"));
  EXPECT_EQ(update("ann", form), "inbound 2: empty client ID\n");
  EXPECT_THAT(EmailsOn(web), ElementsAre("eve"));
  EXPECT_TRUE(traffic("eve"));
}

TEST_P(DirectoryTest, AChangeMustSuitTheInboundsThatItIsNotMeantFor) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  AddInbound({.Protocol = "tuic"}, {Named("ann"), Named("bob")});
  const auto before = test::Dump(Database());
  EXPECT_EQ(update("ann", Named(std::string(300, 'a')), {web}),
            "TUIC client email must contain 1 to 255 UTF-8 bytes");
  Client form = Named("ann");
  form.ID = Named("bob").ID;
  EXPECT_THAT(update("ann", form, {web}), testing::HasSubstr("already in use"));
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_P(DirectoryTest, NodesOfTheClientKnowOfAChangeBeforeItBegins) {
  const auto node = AddNode();
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  AddInbound({.Protocol = "vless", .NodeID = node}, {Named("ann")});
  Router.Answer = [&](const std::string&) {
    EXPECT_TRUE(IsDirty(node));
    return Result<void>();
  };
  Client form = Named("ann");
  form.Comment = "here";
  ASSERT_EQ(update("ann", form, {web}), "");
  EXPECT_THAT(Calls(), testing::SizeIs(4));
}

TEST_P(DirectoryTest, OlderClientsThatDifferInLetterCaseCanBothBeChanged) {
  AddInbound({.Protocol = "vless"}, {Named("Ann"), Named("ann")});
  for (const char* email : {"Ann", "ann"}) {
    Client form = Named(email);
    form.Comment = email;
    form.ReverseTag = " ";
    EXPECT_EQ(update(email, form), "");
    EXPECT_EQ(record(email).Comment, email);
    EXPECT_EQ(record(email).Reverse.Text, "");
  }
}

TEST_P(DirectoryTest, AClientThatCameWithAnInboundKeepsItsOddName) {
  AddInbound({.Protocol = "vless"}, {Named("Anna Smith")});
  Client form = Named("Anna Smith");
  form.Comment = "moved here";
  EXPECT_EQ(update("Anna Smith", form), "");
  EXPECT_EQ(record("Anna Smith").Comment, "moved here");
}

TEST_P(DirectoryTest, ShadowsocksKeysChangeOnlyWithThePassword) {
  const Inbound modern{.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}};
  const std::vector ids{AddInbound(modern), AddInbound(modern)};
  ASSERT_EQ(create({.Email = "ann"}, ids), "");
  const auto keys = [&] {
    return std::vector{StoredClient(ids[0], "ann").Password, StoredClient(ids[1], "ann").Password};
  };
  const auto before = keys();
  Client form = ToClient(record("ann"));
  form.Comment = "the same keys";
  ASSERT_EQ(update("ann", form), "");
  EXPECT_EQ(keys(), before);
  form.Password = Base64Encode("sixteen bytes ..");
  ASSERT_EQ(update("ann", form), "");
  EXPECT_THAT(keys(), testing::Each(form.Password));
}

TEST_P(DirectoryTest, AValueThatNoneOfTheInboundsCanUseIsRefused) {
  const auto modern =
      AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}});
  const auto trojan = AddInbound({.Protocol = "trojan"});
  const std::string refusal =
      "shadowsocks client password: 2022-blake3-aes-128-gcm needs a 16-byte key, base64 encoded";
  EXPECT_EQ(create({.Password = "short", .Email = "ann"}, {modern}), refusal);
  EXPECT_EQ(create({.Flow = "vision", .Email = "ann"}, {trojan}), "client flow \"vision\" is unknown");
  ASSERT_EQ(create({.Password = "short", .Email = "ann"}, {modern, trojan}), "");
  const std::string key = StoredClient(modern, "ann").Password;
  EXPECT_EQ(key.size(), 24u) << "it has a key of its own";

  Client form = ToClient(record("ann"));
  form.Password = "changed";
  EXPECT_EQ(update("ann", form, {modern}), refusal);
  EXPECT_EQ(update("ann", form), "");
  EXPECT_EQ(StoredClient(modern, "ann").Password, key);
  EXPECT_EQ(StoredClient(trojan, "ann").Password, "changed");
}

TEST_P(DirectoryTest, AClientWithoutInboundChangesInAllItsRows) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  ASSERT_TRUE(directory().DetachByEmailMany("ann", {web}));
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 9"));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET forwarded_ports = '80'"));
  Client form = Named("anna");
  form.ForwardedPorts = "";
  form.SubID = "";
  form.TotalGB = 7;
  form.Group = "friends";
  EXPECT_EQ(update("ann", form), "");
  EXPECT_EQ(record("anna").TotalGB, 7);
  EXPECT_EQ(record("anna").Group, "friends");
  EXPECT_EQ(record("anna").ForwardedPorts, "");
  EXPECT_EQ(record("anna").SubID, "sub-ann");
  EXPECT_EQ(traffic("anna")->Up, 9);
  EXPECT_EQ(traffic("anna")->Total, 7);
}

TEST_P(DirectoryTest, AGroupKeepsItsTrafficWhenAMemberTakesADeletedOnesName) {
  const auto web = AddInbound({.Protocol = "vless"});
  const auto mail = AddInbound({.Protocol = "vmess"});
  for (const char* email : {"ann", "bob"}) {
    Client client = Named(email);
    client.Group = "friends";
    ASSERT_EQ(create(client, {web, mail}), "");
  }
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = CASE email WHEN 'ann' THEN 5 ELSE 20 END"));
  const auto used = [&] { return store::ListGroups(Database()).value().at(0).TrafficUsed; };
  ASSERT_TRUE(directory().DeleteByEmail("bob", true));
  EXPECT_EQ(used(), 25);
  Client renamed = Named("bob");
  renamed.Group = "friends";
  EXPECT_EQ(update("ann", renamed), "");
  EXPECT_EQ(traffic("bob")->Up, 20);
  EXPECT_EQ(used(), 25);
}

TEST_P(DirectoryTest, ALeakedLinkAndItsKeysAreWorthNothingAfterwards) {
  const std::vector<std::int64_t> inbounds{
      AddInbound({.Protocol = "vless"}),
      AddInbound({.Protocol = "trojan"}),
      AddInbound({.Protocol = "tuic"}),
      AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}}),
      AddInbound({.Protocol = "wireguard"}),
      AddInbound({.Protocol = "wireguard"}),
      AddInbound({.Protocol = "mtproto"})};
  ASSERT_EQ(create({.Email = "ann", .TotalGB = 7, .Enable = true}, inbounds), "");
  const auto keysOf = [](const Client& client) {
    std::vector keys{client.SubID, client.PrivateKey, client.PublicKey, client.PreSharedKey};
    for (const SharedCredential& credential : SharedCredentials) keys.push_back(client.*credential.Value);
    return keys;
  };
  std::vector<Client> before;
  for (const std::int64_t id : inbounds) before.push_back(StoredClient(id, "ann"));

  const auto subId = directory().RenewAccessByEmail("ann");
  ASSERT_TRUE(subId) << subId.error().Text;
  EXPECT_EQ(record("ann").SubID, *subId);
  for (std::size_t i = 0; i < inbounds.size(); ++i) {
    const Client after = StoredClient(inbounds[i], "ann");
    const auto old = keysOf(before[i]), fresh = keysOf(after);
    for (std::size_t key = 0; key < old.size(); ++key)
      EXPECT_TRUE(old[key].empty() ? fresh[key].empty() : fresh[key] != old[key]) << i << " " << key;
    EXPECT_EQ(after.AllowedIPs, before[i].AllowedIPs);
    EXPECT_EQ(after.TotalGB, 7);
  }
  EXPECT_THAT(test::Disagreements(Database()), IsEmpty());

  // Keys that no inbound has at the moment don't come back with the next one.
  const auto rowKeys = [&] { return keysOf(ToClient(record("ann"))); };
  for (const std::vector<std::int64_t>& left :
       {std::vector(inbounds.begin() + 1, inbounds.end()), inbounds}) {
    ASSERT_EQ(textOf(directory().DetachByEmailMany("ann", left)), "");
    const auto old = rowKeys();
    const std::string latest = directory().RenewAccessByEmail("ann").value();
    const auto fresh = rowKeys();
    EXPECT_EQ(record("ann").SubID, latest);
    for (std::size_t key = 0; key < old.size(); ++key)
      EXPECT_TRUE(old[key].empty() ? fresh[key].empty() : fresh[key] != old[key]) << key;
  }
  EXPECT_TRUE(directory().RenewAccessByEmail("nobody").error().Is(db::NotFound));
}

TEST_P(DirectoryTest, ALinkThatNobodyHasAnyMoreLeavesNoDeviceToWhoeverGetsItNext) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  Client form = Named("ann");
  const auto give = [&](const char* email, const char* subId) {
    form.SubID = subId;
    return update(std::exchange(form.Email, email), form).empty();
  };
  const std::function<bool()> ways[] = {
      [&] { return give("ann", "second"); },
      [&] { return give("eve", "third"); },
      [&] {
        Inbound inbound = StoredInbound(web);
        std::string& settings = inbound.Settings.Text;
        settings.replace(settings.find("third"), 5, "fourth");
        return !!Changes().Inbounds.UpdateInbound(inbound, changes::Sender::Master);
      },
      [&] { return !!directory().RenewAccessByEmail("eve"); },
      [&] { return directory().DetachByEmailMany("eve", {web}) && give("eve", "fifth"); },
      [&] { return give("ann", "sixth"); },
      [&] { return !!directory().RenewAccessByEmail("ann"); },
      [&] { return !!directory().DeleteByEmail("ann", true); },
  };
  for (std::size_t i = 0; i < std::size(ways); ++i) {
    ASSERT_TRUE(db::Insert(Database(), ClientHwid{.SubID = record(form.Email).SubID, .HwidHash = "phone"}));
    EXPECT_TRUE(ways[i]()) << i;
    EXPECT_THAT(Database().Query<std::string>("SELECT sub_id FROM client_hwids").value(), IsEmpty()) << i;
  }
}

TEST_P(DirectoryTest, TunnelsKeepTheirOwnKeysAndAddresses) {
  const auto first = AddInbound({.Protocol = "wireguard"});
  const auto second = AddInbound({.Protocol = "wireguard"});
  ASSERT_EQ(create(Named("bob"), {second}), "");
  ASSERT_EQ(create(Named("ann"), {first}), "");
  ASSERT_EQ(create(Named("ann"), {second}), "");
  const Client here = StoredClient(first, "ann");
  const Client there = StoredClient(second, "ann");
  Client form = Named("ann");
  form.PrivateKey = here.PrivateKey;
  form.AllowedIPs = here.AllowedIPs;
  form.AllowedIPsByInbound[second] = {"10.0.0.77/32"};
  ASSERT_EQ(update("ann", form), "");
  EXPECT_EQ(StoredClient(first, "ann").AllowedIPs, here.AllowedIPs);
  EXPECT_EQ(StoredClient(first, "ann").PublicKey, here.PublicKey);
  EXPECT_THAT(StoredClient(second, "ann").AllowedIPs, ElementsAre("10.0.0.77/32"));
  EXPECT_EQ(StoredClient(second, "ann").PrivateKey, there.PrivateKey);

  form.PrivateKey = GenerateWireguardKeypair().PrivateKey;  // another than the directory shows
  ASSERT_EQ(update("ann", form), "");
  EXPECT_EQ(StoredClient(first, "ann").PrivateKey, here.PrivateKey);
  EXPECT_EQ(StoredClient(second, "ann").PrivateKey, form.PrivateKey);
}

TEST_P(DirectoryTest, DeletingTakesAllOrLeavesTheTraffic) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  AddInbound({.Protocol = "vmess"}, {Named("ann")});
  ASSERT_TRUE(directory().DeleteByEmail("ann", false));
  EXPECT_EQ(record("ann").Id, 0);
  EXPECT_FALSE(traffic("ann"));
  EXPECT_TRUE(IsBuried("ann"));
  const Client earlier{.SubID = "earlier", .CreatedAt = record("bob").CreatedAt - 1};
  EXPECT_EQ(textOf(directory().DeleteByEmail("bob", false, earlier)), "record not found")
      << "a master means somebody who had this email before";
  ASSERT_TRUE(directory().DeleteByEmail("bob", true));
  EXPECT_EQ(record("bob").Id, 0);
  EXPECT_TRUE(traffic("bob"));
  EXPECT_THAT(EmailsOn(web), IsEmpty());
  EXPECT_EQ(textOf(directory().DeleteByEmail("eve", false)),
            "client \"eve\" not found in any inbound or client record\n");
}

TEST_P(DirectoryTest, WhatADeletedClientHadUsedStaysWithoutTheReasonOfHisEnd) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 7, enable = FALSE, ended_by = 'quota'"));
  ASSERT_TRUE(directory().DeleteByEmail("ann", true));
  Client next = Named("ann");
  next.Enable = false;
  ASSERT_EQ(create(next, {web}), "");
  EXPECT_EQ(traffic("ann")->Up, 7);
  EXPECT_EQ(traffic("ann")->EndedBy, "") << "or the charge would switch her on";
}

TEST_P(DirectoryTest, AClientStaysWhereAnInboundDoesNotLetGo) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto broken = AddInbound({.Protocol = "vmess"}, {Named("ann")});
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE id = ?", broken));
  EXPECT_THAT(textOf(directory().DeleteByEmail("ann", false)), testing::StartsWith("inbound 2: "));
  EXPECT_NE(record("ann").Id, 0);
  EXPECT_TRUE(traffic("ann"));
  EXPECT_FALSE(IsBuried("ann"));
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds WHERE id = ?", broken));
  EXPECT_EQ(textOf(directory().DeleteByEmail("ann", false)), "");
  EXPECT_THAT(EmailsOn(web), IsEmpty());
  EXPECT_EQ(record("ann").Id, 0);
}

TEST_P(DirectoryTest, AClientThatOnlySettingsKnowIsDeletedToo) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("a&b")});
  for (const char* table : {"client_inbounds", "clients"})
    ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
  EXPECT_EQ(textOf(directory().DeleteByEmail("a&b", false)), "");
  EXPECT_THAT(EmailsOn(web), IsEmpty());
  EXPECT_FALSE(traffic("a&b"));
}

// So that the app of a client who comes back goes on as it is, unless somebody else has his address now.
TEST_P(DirectoryTest, AClientReturnsToATunnelWithHisAddressIfItIsFree) {
  AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob"), Named("carl")});
  for (const char* protocol : {"wireguard", "amneziawg"}) {
    SCOPED_TRACE(protocol);
    const auto tunnel = AddInbound(
        {.Protocol = protocol, .Settings = {R"({"server":{"subnetIp":"10.8.1.0","subnetCidr":24}})"}});
    const auto join = [&](const char* email) { return textOf(directory().AttachByEmail(email, {tunnel})); };
    const auto leave = [&](const char* email) {
      EXPECT_EQ(textOf(directory().DetachByEmailMany(email, {tunnel})), "");
    };
    const auto addresses = [&](const char* email) { return StoredClient(tunnel, email).AllowedIPs; };
    ASSERT_EQ(join("carl"), "");
    ASSERT_EQ(join("ann"), "");
    const auto old = addresses("ann");
    leave("carl");
    leave("ann");
    EXPECT_EQ(join("ann"), "");
    EXPECT_EQ(addresses("ann"), old);

    leave("ann");
    Client taker = Named("bob");
    taker.AllowedIPs = old;
    ASSERT_EQ(create(taker, {tunnel}, 0, {"allowedIPs"}), "");
    ASSERT_EQ(addresses("bob"), old);
    EXPECT_EQ(join("ann"), "");
    EXPECT_NE(addresses("ann"), old);
    EXPECT_FALSE(addresses("ann").empty());
    for (const char* email : {"ann", "bob"}) leave(email);
  }
}

TEST_P(DirectoryTest, AttachingAndDetachingLeaveTheClientAlone) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto tunnel = AddInbound({.Protocol = "wireguard"});
  ASSERT_EQ(textOf(directory().AttachByEmail("ann", {web, tunnel})), "");
  EXPECT_EQ(StoredClient(tunnel, "ann").AllowedIPs.size(), 1u);
  EXPECT_EQ(textOf(directory().AttachByEmail("ann", {9})), "inbound 9: record not found");
  ASSERT_EQ(textOf(directory().DetachByEmailMany("ann", {web, tunnel, 9})), "");
  EXPECT_THAT(InboundsOf("ann"), IsEmpty());
  EXPECT_TRUE(traffic("ann"));
}

TEST_P(DirectoryTest, SingleFieldsChangeOnAllInbounds) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto mail = AddInbound({.Protocol = "vmess"}, {Named("ann")});
  ASSERT_TRUE(directory().SetClientEnableByEmail("ann", false));
  EXPECT_FALSE(record("ann").Enable);
  ASSERT_TRUE(directory().SetClientEnableByEmail("ann", true));
  ASSERT_TRUE(directory().SetClientIpLimitByEmail("ann", 2));
  ASSERT_TRUE(directory().SetClientQuotaByEmail("ann", 5));
  for (int i = 0; i < 2; ++i)
    ASSERT_TRUE(directory().ChangeClientExpiryByEmail("ann", [](UnixMs now) { return now - 43'200'000; }));
  ASSERT_TRUE(directory().SetClientTelegramUserID(traffic("ann")->Id, 77));
  for (const auto inbound : {web, mail}) {
    const Client ann = StoredClient(inbound, "ann");
    EXPECT_TRUE(ann.Enable);
    EXPECT_EQ(ann.LimitIP, 2);
    EXPECT_EQ(ann.TotalGB, 5'368'709'120);
    EXPECT_EQ(ann.ExpiryTime, -86'400'000);
    EXPECT_EQ(ann.TgID, 77);
  }
  EXPECT_EQ(record("ann").TgID, 77);
  EXPECT_EQ(textOf(directory().SetClientQuotaByEmail("ann", -1)), "totalGB must be >= 0\n");
  EXPECT_EQ(textOf(directory().SetClientIpLimitByEmail("eve", 2)), "record not found");
  EXPECT_EQ(textOf(directory().SetClientTelegramUserID(99, 2)), "Inbound Not Found For Traffic ID: 99\n");
}

TEST_ON_BOTH_ENGINES(DirectoryTest);

}  // namespace
