// Whoever an inbound can't tell from another client pays for him, and is locked out with him.
#include <gmock/gmock.h>

#include "changes/changes_fixture.h"

namespace {

using changes::Sender;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char* annsKey = "aGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGg=";

// Builds pairs of clients whose credentials are equal while emails and subscription ids differ, so
// that a refusal can only come from the shared credentials.
class IdentitiesTest : public test::ChangesTest {
 protected:
  changes::Directory& directory() { return Changes().Directory; }

  // A client with the same credentials as ann, for every protocol.
  static Client like(const std::string& email, const Client& ann) {
    Client client = ann;
    client.Email = email;
    client.SubID = "sub-" + email;
    // Without this, a tunnel could refuse the copy for its address before it gets to the key.
    client.AllowedIPs.clear();
    return client;
  }
  static Client ann() {
    Client client = Named("ann");
    client.Password = "MDLvPcS7Lhv6ZTFgE7GzHw==";
    client.PublicKey = client.PrivateKey = annsKey;
    client.Secret = "ee62b4267d4f11b9505f11131335ca44669cf0b90bf7afa69ea2f5e2";
    return client;
  }
  static std::string textOf(const auto& done) { return done ? "" : done.error().Text; }
};

TEST_P(IdentitiesTest, NoNewClientHasThatOfAnother) {
  const char* annHasIt = R"(already in use by "ann")";
  // Shadowsocks comes twice, as its method decides what kind of key it takes.
  const std::pair<const char*, const char*> inbounds[] = {
      {"vless", "{}"},     {"vmess", "{}"},
      {"trojan", "{}"},    {"hysteria", "{}"},
      {"mtproto", "{}"},   {"shadowsocks", R"({"method": "aes-256-gcm"})"},
      {"wireguard", "{}"}, {"shadowsocks", R"({"method": "2022-blake3-aes-128-gcm"})"}};
  for (const auto& [protocol, settings] : inbounds) {
    const auto id = AddInbound({.Protocol = protocol, .Settings = {settings}});
    ASSERT_EQ(textOf(directory().Create({.Client = ann(), .InboundIds = {id}})), "") << protocol;
    EXPECT_THAT(textOf(directory().Create({.Client = like("bob", ann()), .InboundIds = {id}})),
                HasSubstr(annHasIt))
        << protocol;

    // One list with both outcomes: bob is skipped for ann's credentials, while cid brings none,
    // gets his own and is created.
    const auto created = Changes().BulkClients.BulkCreate({{.Client = like("bob", ann()), .InboundIds = {id}},
                                                           {.Client = {.Email = "cid"}, .InboundIds = {id}}});
    EXPECT_EQ(created->Created, 1) << protocol;
    ASSERT_EQ(created->Skipped.size(), 1u) << protocol;
    EXPECT_THAT(created->Skipped[0].Reason, HasSubstr(annHasIt)) << protocol;

    // The third way in: an existing client takes over ann's credentials by an edit and keeps his
    // own email.
    EXPECT_THAT(textOf(directory().UpdateByEmail("cid", {.Client = like("cid", ann())})), HasSubstr(annHasIt))
        << protocol;
    EXPECT_THAT(EmailsOn(id), ElementsAre("ann", "cid")) << protocol;
    // Both go, so that ann can be created anew under the next protocol.
    ASSERT_TRUE(Changes().BulkClients.BulkDelete({"ann", "cid"}, false));
  }
}

TEST_P(IdentitiesTest, ThoseWhoShareOneGoOn) {
  // The fixture stores ann and bob with one password, a state that the panel itself refuses to
  // create.
  const auto id = AddInbound({.Protocol = "trojan"}, {ann(), like("bob", ann()), Named("cid")});
  Client bob = StoredClient(id, "bob");
  bob.Comment = "edited";
  // An edit that leaves the shared password alone is no new clash.
  EXPECT_EQ(textOf(directory().UpdateByEmail("bob", {.Client = bob})), "");

  // The core has only one of them: who comes next is known to the next configuration.
  Calls(), Restarts(), RestartsAtOnce();
  ASSERT_TRUE(Changes().BulkClients.BulkSetEnable({"ann", "cid"}, false));
  // Calls() hands over what has gathered since it was last asked, and so do the restart counters.
  // The lists here therefore hold one step each.
  EXPECT_THAT(Calls(), ElementsAre("local: RemoveAccount trojan-1 ann", "local: RemoveAccount trojan-1 cid"));
  EXPECT_EQ(Restarts(), 1);
  // Removing ann takes away the only account the core had for the shared password. Bob, who is
  // still on, gets in again with the new configuration, so this restart can't be put off.
  EXPECT_EQ(RestartsAtOnce(), 1) << "bob is locked out until then";
  ASSERT_TRUE(Changes().BulkClients.BulkSetEnable({"ann", "cid"}, true));
  // Cid is added directly. Ann shares her password with bob, who holds it in the core now, so she
  // is left to the restart.
  EXPECT_THAT(Calls(), ElementsAre("local: AddAccount trojan-1 cid"));
  EXPECT_EQ(Restarts(), 1);

  // A master that has stored them so is obeyed.
  Inbound pushed = StoredInbound(id);
  pushed.Remark = "pushed";
  EXPECT_TRUE(Changes().Inbounds.UpdateInbound(pushed, Sender::Master));
  ASSERT_TRUE(Changes().Inbounds.DelInbound(id));
  // With the id 0 and the old inbound deleted, the same content goes in as a new one.
  pushed.Id = 0;
  EXPECT_TRUE(Changes().Inbounds.AddInbound(pushed, Sender::Master));
  // Another port and no tag, so that the refusal is for the shared password and not for a port or
  // tag in use.
  pushed.Port = 2;
  pushed.Tag.clear();
  EXPECT_THAT(Changes().Inbounds.AddInbound(pushed, Sender::Panel).error().Text,
              HasSubstr(R"(client "bob": client password already in use by "ann")"));
}

TEST_P(IdentitiesTest, AnotherProtocolMayTellThemApartByWhatTheyShare) {
  Client bob = Named("bob");
  bob.Password = Named("ann").Password;
  // VLESS tells clients apart by their ids, which differ here, so the equal passwords do no harm
  // yet.
  const auto id = AddInbound({.Port = 1, .Protocol = "vless", .Settings = {R"({"decryption": "none"})"}},
                             {Named("ann"), bob});
  const auto become = [&](const char* protocol) -> std::string {
    Inbound inbound = StoredInbound(id);
    inbound.Protocol = protocol;
    const auto updated = Changes().Inbounds.UpdateInbound(inbound, Sender::Panel);
    return updated ? "" : updated.error().Text;
  };
  // Trojan knows clients by the password alone. The refused change leaves the inbound as VLESS,
  // and the next call reads it afresh.
  EXPECT_THAT(become("trojan"), HasSubstr(R"(client "bob": client password already in use by "ann")"));
  EXPECT_EQ(become("hysteria"), "");
}

TEST_P(IdentitiesTest, ARenamedClientKeepsHisRules) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  core::Template& rules = Core().Template;
  json::value config = ParseJson(rules.GetXraySetting().value()).value();
  // A routing rule that names the client by email. If the rename passed it by, it would no longer
  // apply to him.
  config.at("routing").at("rules").as_array().push_back(
      {{"type", "field"}, {"user", json::array{"ann"}}, {"outboundTag", "blocked"}});
  ASSERT_TRUE(rules.SaveXraySetting(CompactJson(config)));
  // Clears the counter, so that the restarts counted below belong to the rename.
  Restarts();
  Client anna = Named("ann");
  anna.Email = "anna";
  ASSERT_EQ(textOf(directory().UpdateByEmail("ann", {.Client = anna})), "");
  EXPECT_THAT(rules.GetXraySetting().value(), HasSubstr(R"("anna")"));
  EXPECT_GE(Restarts(), 1);
}

TEST_ON_BOTH_ENGINES(IdentitiesTest);

}  // namespace
