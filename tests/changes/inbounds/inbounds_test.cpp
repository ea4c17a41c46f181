#include "changes/inbounds/inbounds.h"

#include <thread>

#include <gmock/gmock.h>

#include "changes/changes_test.h"
#include "db/record.h"
#include "model/client_traffic.h"
#include "model/sub_balancer.h"
#include "store/inbound_clients.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

using changes::Sender;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class InboundsTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    if (IsSkipped()) return;
    template_.emplace(Settings(), core::TemplateChecks{.CoreLoader = *loader_,
                                                       .CoreVersion = [] { return std::string("Unknown"); }});
    inbounds_.emplace(
        changes::Inbounds::Parts{Database(), Writer(), Settings(), Tables(), *template_, Router, Locks()},
        Hooks(), TestClock());
  }
  void TearDown() override {
    inbounds_.reset();
    template_.reset();
    ChangesTest::TearDown();
  }

  static Inbound vless(std::int64_t port, const std::string& clients = "[]") {
    return {.Enable = true,
            .Port = port,
            .Protocol = "vless",
            .Settings = {R"({"clients":)" + clients + R"(,"decryption":"none"})"},
            .StreamSettings = {R"({"network":"tcp","security":"none"})"}};
  }
  static std::string entryOf(const std::string& email) {
    return fmt::format(R"({{"id":"{}","email":"{}","enable":true,"subId":"s","note":"kept"}})",
                       Named(email).ID, email);
  }

  Inbound added(const Inbound& inbound) {
    auto stored = Inbounds().AddInbound(inbound, Sender::Panel);
    EXPECT_TRUE(stored) << stored.error().Text;
    return stored ? *std::move(stored) : Inbound();
  }

  changes::Inbounds& Inbounds() { return *inbounds_; }

 private:
  const Environment environment_;
  const std::unique_ptr<core::Loader> loader_ = core::Loader::Create(environment_);
  std::optional<core::Template> template_;
  std::optional<changes::Inbounds> inbounds_;
};

TEST_P(InboundsTest, ComeWithTheirClients) {
  Inbound inbound = vless(443, "[" + entryOf("ann") + "," + entryOf("bob") + "]");
  inbound.TrafficResetDay = 45;
  inbound.SubSortIndex = 0;
  inbound.ClientStats = {{.Enable = false, .Email = "bob", .Up = 5}};
  const Inbound stored = added(inbound);
  EXPECT_EQ(stored.Tag, "in-443-tcp");
  EXPECT_EQ(stored.TrafficResetDay, 31);
  EXPECT_EQ(stored.SubSortIndex, 1);
  EXPECT_THAT(EmailsOn(stored.Id), ElementsAre("ann", "bob"));
  EXPECT_EQ(StoredClient(stored.Id, "ann").CreatedAt, Now);
  EXPECT_THAT(stored.Settings.Text, HasSubstr("kept"));
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT up FROM client_traffics ORDER BY email").value(),
              ElementsAre(0, 5));
  EXPECT_THAT(Calls(), ElementsAre("local: AddInbound in-443-tcp"));
  EXPECT_EQ(Restarts(), 0);
  EXPECT_EQ(Inbounds().AddInbound(vless(444, "[" + entryOf("ann") + "]"), Sender::Panel).has_value(), true)
      << "the same person on another inbound";
}

TEST_P(InboundsTest, ThatCannotServeAreRefused) {
  added(vless(443));
  const auto with = [](Inbound inbound, const auto& change) {
    change(inbound);
    return inbound;
  };
  const struct {
    Inbound Wanted;
    std::string Refusal;
  } cases[] = {
      {vless(443), "port 443 (tcp) already used by inbound 'in-443-tcp' (#1) on *\n"},
      {vless(62789), "port 62789 (tcp) already used by inbound 'api' on 127.0.0.1\n"},
      {vless(2096), "port 2096 (tcp) already used by inbound 'subscription' on *\n"},
      {vless(444, R"([{"email":"ann"}])"), "empty client ID\n"},
      {with(vless(444), [](Inbound& inbound) { inbound.Settings.Text.clear(); }),
       "inbound settings is empty\n"},
      {with(vless(444), [](Inbound& inbound) { inbound.ShareAddr = "a.org:443"; }),
       "shareAddr must be a host or IP without scheme or port\n"},
      {with(vless(444), [](Inbound& inbound) { inbound.StreamSettings.Text = R"({"security":"tls"})"; }),
       "TLS requires a server certificate and private key. Configure an encipherment or issue certificate "
       "before saving the inbound.\n"},
      {with(vless(444),
            [](Inbound& inbound) {
              inbound.StreamSettings.Text = R"({"security":"reality","finalmask":{"tcp":[{"type":"x"}]}})";
            }),
       "Finalmask is not supported with REALITY security — it crashes Xray-core on the first connection (see "
       "XTLS/Xray-core#6453). Remove the finalmask configuration or switch security to tls/none.\n"},
      {with(vless(444), [](Inbound& inbound) { inbound.Protocol = "http", inbound.NodeID = 1; }),
       "http inbounds cannot be assigned to a node"},
  };
  const auto before = test::Dump(Database());
  for (const auto& [wanted, refusal] : cases)
    EXPECT_EQ(Inbounds().AddInbound(wanted, Sender::Panel).error().Text, refusal);
  EXPECT_EQ(test::Dump(Database()), before);
}

// With each database step failing in turn a change is done without that step, or says that it failed and has
// changed nothing.
TEST_P(InboundsTest, ChangeNothingWhenAStepFails) {
  const std::int64_t id = added(vless(443, "[" + entryOf("ann") + "]")).Id;
  const auto succeeds = [](const auto& result) { return result.has_value(); };
  const struct {
    const char* Name;
    std::function<bool(int port, std::int64_t other)> Do;
  } changes[] = {
      {"add",
       [&](int port, auto) {
         const std::string client = "[" + entryOf(std::to_string(port)) + "]";
         return succeeds(Inbounds().AddInbound(vless(port, client), Sender::Panel));
       }},
      {"update",
       [&](int port, auto) {
         Inbound moved = vless(port);
         moved.Id = id;
         return succeeds(Inbounds().UpdateInbound(moved, Sender::Panel));
       }},
      {"disable", [&](int, auto other) { return succeeds(Inbounds().SetInboundEnable(other, false)); }},
      {"fallbacks",
       [&](int port, auto) {
         return succeeds(Inbounds().SetFallbacks(id, {{.Dest = std::to_string(port)}}));
       }},
      {"delete", [&](int, auto other) { return succeeds(Inbounds().DelInbound(other)); }},
  };
  int port = 1000;
  for (const auto& [name, change] : changes) {
    int failures = 0;
    for (int statement = 0;; ++statement) {
      const std::int64_t other = added(vless(++port)).Id;
      const auto before = test::Dump(Database());
      FailAt(statement);
      const bool done = change(++port, other);
      const bool hadFailure = FailNoMore();
      EXPECT_EQ(test::Dump(Database()) != before, done) << name << ", statement " << statement;
      if (!hadFailure) {
        EXPECT_TRUE(done) << name;
        break;
      }
      failures += !done;
    }
    EXPECT_GT(failures, 2) << name;
  }
}

TEST_P(InboundsTest, KeepClientsAndStateOverAnEdit) {
  const Inbound first = added(vless(443, "[" + entryOf("ann") + "]"));
  Calls();
  Inbound edit = vless(8443, "[" + entryOf("bob") + "]");
  edit.Id = first.Id;
  edit.Tag = first.Tag;
  edit.Enable = false;
  edit.NodeID = 7;
  const auto changed = Inbounds().UpdateInbound(edit, Sender::Panel);
  ASSERT_TRUE(changed) << changed.error().Text;
  EXPECT_EQ(changed->Tag, "in-8443-tcp") << "a tag of the panel's follows the port";
  EXPECT_THAT(EmailsOn(first.Id), ElementsAre("ann"));
  EXPECT_TRUE(StoredInbound(first.Id).Enable);
  EXPECT_FALSE(StoredInbound(first.Id).NodeID);
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-443-tcp", "local: AddInbound in-8443-tcp"));

  edit.Tag = "mine";
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(EmailsOn(first.Id), ElementsAre("bob")) << "a master sends its clients";
  EXPECT_FALSE(StoredInbound(first.Id).Enable);
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-8443-tcp"));
  edit.Port = 9443;
  EXPECT_EQ(Inbounds().UpdateInbound(edit, Sender::Master)->Tag, "mine");
}

TEST_P(InboundsTest, TellTheCoreOfChangedUsersAlone) {
  const Inbound first = added(vless(443, "[" + entryOf("ann") + "," + entryOf("bob") + "]"));
  Calls();
  Inbound edit = first;
  SettingsDocument settings = SettingsDocument::Parse(first.Settings.Text).value();
  settings.RemoveClients([](const json::object& client) { return EmailOf(client) == "ann"; });
  settings.AppendClient(test::Json(entryOf("cid")).as_object());
  edit.Settings.Text = settings.Text();
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(Calls(), ElementsAre("local: RemoveUser in-443-tcp ann", "local: AddUser in-443-tcp cid"));
  edit.Remark = "new";
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(Calls(), IsEmpty());
}

// An empty password would let in anybody, and an empty id keeps the core from starting.
TEST_P(InboundsTest, GiveTheirClientsWhatANewProtocolAsksFor) {
  const Inbound first = added(vless(443, "[" + entryOf("ann") + "]"));
  for (const std::string protocol : {"trojan", "shadowsocks", "tuic", "wireguard", "mtproto"}) {
    Inbound edit = StoredInbound(first.Id);
    edit.Protocol = protocol;
    edit.Settings.Text = protocol == "shadowsocks"
                             ? R"({"method":"2022-blake3-aes-128-gcm","password":"MDEyMzQ1Njc4OWFiY2RlZg=="})"
                             : "{}";
    const auto changed = Inbounds().UpdateInbound(edit, Sender::Panel);
    ASSERT_TRUE(changed) << protocol << ": " << changed.error().Text;
    const Client ann = StoredClient(first.Id, "ann");
    EXPECT_EQ(ann.ID, Named("ann").ID) << protocol;
    EXPECT_EQ(ann.AllowedIPs.empty(), protocol != "wireguard" && protocol != "mtproto") << protocol;
    EXPECT_EQ(ann.Secret.starts_with("ee"), protocol == "mtproto") << protocol;
    EXPECT_NE(ann.Password, "") << protocol;
  }
}

TEST_P(InboundsTest, OfAmneziaWGKeepTheirKeys) {
  Inbound inbound{.Port = 51820, .Protocol = "amneziawg", .Settings = {"{}"}};
  const Inbound first = added(inbound);
  const json::value server = test::Json(first.Settings.Text).at("server");
  EXPECT_NE(server.at("publicKey"), "");
  EXPECT_LE(server.at("jmin").as_int64(), server.at("jmax").as_int64());
  EXPECT_NE(server.at("h1"), server.at("h2"));

  inbound.Id = first.Id;
  inbound.Settings.Text = R"({"server":{"subnetIp":"10.9.0.0"}})";
  const Inbound changed = Inbounds().UpdateInbound(inbound, Sender::Panel).value();
  EXPECT_EQ(test::Json(changed.Settings.Text).at("server").at("privateKey"), server.at("privateKey"));
  inbound.Settings.Text = R"({"server":{"i1":"x\nPostUp = reboot"}})";
  EXPECT_EQ(Inbounds().UpdateInbound(inbound, Sender::Panel).error().Text,
            "amneziawg: invalid i1: control characters are not allowed");
}

TEST_P(InboundsTest, LeaveNothingBehindButTheirClients) {
  const std::int64_t first = added(vless(443, "[" + entryOf("ann") + "]")).Id;
  const std::int64_t second = added(vless(444)).Id;
  ASSERT_TRUE(db::Insert(Database(), SubBalancer{.Remark = "b", .InboundIds = {first, second}}));
  Calls();
  const changes::BulkDelInboundResult result = Inbounds().DelInbounds({first, 99});
  EXPECT_EQ(result.Deleted, 2) << "one that is not there is cleared as well";
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-443-tcp"));
  EXPECT_THAT(db::First<SubBalancer>(Database(), "")->InboundIds, ElementsAre(second));
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM clients").value(), ElementsAre("ann"));
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT client_id FROM client_inbounds").value(), IsEmpty());
  ASSERT_TRUE(Inbounds().DelInbound(second));
  EXPECT_EQ(added(vless(445)).Id, Database().IsPostgres() ? 3 : 1);
}

TEST_P(InboundsTest, AreSwitchedOnWhereTheirPortIsFree) {
  const std::int64_t id = added(vless(443)).Id;
  Calls();
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, true));
  EXPECT_THAT(Calls(), IsEmpty()) << "it is on";
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, false));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 62789"));
  EXPECT_THAT(Inbounds().SetInboundEnable(id, true).error().Text, HasSubstr("already used by inbound 'api'"));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 443"));
  Calls();
  Router.Answer = [](const std::string& call) -> Result<void> {
    if (call.contains("DelInbound")) return Fail("not enough information for making a decision");
    return {};
  };
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, true));
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-443-tcp", "local: AddInbound in-443-tcp"));
  EXPECT_EQ(Restarts(), 0) << "the core didn't have it";
  Router.Answer = [](const auto&) { return Fail("broken"); };
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, false));
  EXPECT_EQ(Restarts(), 1);
}

TEST_P(InboundsTest, OfNodesAreLeftForThemToFetch) {
  const std::int64_t node = AddNode();
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET inbound_sync_mode = 'selected', config_dirty = ?", false));
  Inbound inbound = vless(443);
  inbound.NodeID = node;
  const Inbound stored = added(inbound);
  EXPECT_EQ(stored.Tag, fmt::format("n{}-in-443-tcp", node));
  EXPECT_TRUE(IsDirty(node));
  EXPECT_THAT(Calls(), IsEmpty());
  EXPECT_THAT(Database().Query<std::string>("SELECT inbound_tags FROM nodes").value(),
              ElementsAre(HasSubstr(stored.Tag)));

  ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?",
                                 std::string(R"({"clients":[],"fallbacks":[{"dest":"80"}]})")));
  ASSERT_TRUE(Inbounds().SetFallbacks(stored.Id, {}));
  EXPECT_TRUE(IsDirty(node));
  EXPECT_THAT(StoredInbound(stored.Id).Settings.Text, testing::Not(HasSubstr("fallbacks")))
      << "they would come back from the node";
}

TEST_P(InboundsTest, LoseNoClientThatJoinsDuringAnEdit) {
  const std::int64_t id = added(vless(443)).Id;
  constexpr int rounds = 20;
  std::thread joining([&] {
    for (int i = 0; i < rounds; ++i) EXPECT_TRUE(Clients().AddInboundClient(id, {Named(std::to_string(i))}));
  });
  for (int i = 0; i < rounds; ++i) {
    Inbound edit = vless(1000 + i);
    edit.Id = id;
    EXPECT_TRUE(Inbounds().UpdateInbound(edit, Sender::Panel));
  }
  joining.join();
  EXPECT_EQ(EmailsOn(id).size(), rounds);
  EXPECT_EQ(StoredInbound(id).Port, 1000 + rounds - 1);
}

TEST_ON_BOTH_ENGINES(InboundsTest);

}  // namespace
