/*
 * Checks how inbounds are added, edited, switched, reset and deleted, both by the operator and by
 * a master panel. Tests store inbounds through added(), change them through edited() or
 * UpdateInbound() and then compare the database with the calls that a recording router has
 * received. What can't be told to the core by a call shows up as a restart, and what a node has
 * yet to fetch as a dirty mark. Calls() and Restarts() clear what they return, so tests read them
 * before a step to see the effects of this step alone.
 */
#include "changes/inbounds/inbounds.h"

#include <thread>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/secrets/wireguard_keys.h"
#include "changes/changes_fixture.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/traffic/client.h"
#include "net/certificates.h"
#include "net/io/udp_socket.h"
#include "store/clients/deletion.h"
#include "store/directory/rows.h"
#include "store/inbounds/fallbacks.h"
#include "store/views/subscription.h"
#include "support/agreement.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

using changes::Sender;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Neither file exists, so loading this certificate fails wherever it is tried.
constexpr const char* mistypedCertificate = R"({"certificate":"/no/file","private_key":"/no/file"})";

class InboundsTest : public test::ChangesTest {
 protected:
  // The clients are inserted as JSON text, so a test can pass entries that the model couldn't
  // express.
  static Inbound vless(std::int64_t port, const std::string& clients = "[]") {
    return {.Enable = true,
            .Port = port,
            .Protocol = "vless",
            .Settings = {R"({"clients":)" + clients + R"(,"decryption":"none"})"},
            .StreamSettings = {R"({"network":"tcp","security":"none"})"}};
  }
  // The email goes into the JSON as it is, so an escape in it takes effect when the entry is
  // parsed. "note" is a field that the panel doesn't know and has to keep.
  static std::string entryOf(const std::string& email) {
    return fmt::format(R"({{"id":"{}","email":"{}","enable":true,"subId":"s","note":"kept"}})",
                       Named(email).ID, email);
  }

  // A refusal fails the test but doesn't stop it: the caller goes on with an empty Inbound.
  Inbound added(const Inbound& inbound) {
    auto stored = Inbounds().AddInbound(inbound, Sender::Panel);
    EXPECT_TRUE(stored) << stored.error().Text;
    return stored ? *std::move(stored) : Inbound();
  }

  // As the operator saves it.
  Result<Inbound> edited(std::int64_t id, const std::function<void(Inbound&)>& edit) {
    Inbound inbound = StoredInbound(id);
    edit(inbound);
    return Inbounds().UpdateInbound(inbound, Sender::Panel);
  }
  std::vector<std::string> column(const std::string& sql) {
    return Database().Query<std::string>(sql).value();
  }

  changes::Inbounds& Inbounds() { return Changes().Inbounds; }

  changes::Hooks Hooks() override {
    // Keeps the nodes that the last reset was to be delivered to. The other hooks remain those of
    // the base class.
    changes::Hooks hooks = ChangesTest::Hooks();
    hooks.DeliverNodeResets = [this](const auto& nodeIds) { resetOn_ = nodeIds; };
    return hooks;
  }
  std::vector<std::int64_t> resetOn_;  // nodes
};

TEST_P(InboundsTest, ComeWithTheirClients) {
  Inbound inbound = vless(443, "[" + entryOf("ann") + "," + entryOf("bob") + "]");
  // Several values are corrected instead of refused: day 45 becomes 31, sort index 0 becomes 1,
  // and the origin is cleared because the inbound belongs to this panel now.
  inbound.TrafficResetDay = 45;
  inbound.SubSortIndex = 0;
  inbound.OriginNodeGuid = "where its model is from";
  // The name is trimmed before it is matched, so the 5 goes to bob. The largest 64-bit number is
  // cut to db::LargestCounter, which leaves room for counting on.
  inbound.ClientStats = {{.Enable = false, .Email = " bob", .Up = 5, .Down = INT64_MAX}};
  const Inbound stored = added(inbound);
  EXPECT_EQ(stored.Tag, "in-443-tcp");
  EXPECT_EQ(stored.TrafficResetDay, 31);
  EXPECT_EQ(stored.SubSortIndex, 1);
  EXPECT_EQ(stored.OriginNodeGuid, "");
  EXPECT_THAT(EmailsOn(stored.Id), ElementsAre("ann", "bob"));
  EXPECT_EQ(StoredClient(stored.Id, "ann").CreatedAt, Now);
  EXPECT_THAT(stored.Settings.Text, HasSubstr("kept"));
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT up FROM client_traffics ORDER BY email").value(),
              ElementsAre(0, 5));
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT MAX(down) FROM client_traffics").value(),
              ElementsAre(db::LargestCounter));
  EXPECT_THAT(Calls(), ElementsAre("local: AddInbound in-443-tcp"));
  EXPECT_EQ(Restarts(), 0);
  EXPECT_EQ(Inbounds().AddInbound(vless(444, "[" + entryOf("ann") + "]"), Sender::Panel).has_value(), true)
      << "the same person on another inbound";
}

TEST_P(InboundsTest, BringNobodyWhoseNameHasSeveralLinesUnlessAMasterSendsHim) {
  // In the raw string this is a backslash and an n, which JSON turns into a line break. From the
  // operator that is refused, while a master may already have such a client, and he has to be
  // served here too.
  const Inbound inbound = vless(443, "[" + entryOf(R"(ann\nbob)") + "]");
  const auto refused = Inbounds().AddInbound(inbound, Sender::Panel);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().Text, HasSubstr("line break"));
  EXPECT_TRUE(Inbounds().AddInbound(inbound, Sender::Master));
}

// An old export still has the client without a quota. He is known here, so the quota that he got
// since then goes to the new inbound as well: 1 GB, stored as 1 << 30 bytes, or 1,073,741,824.
TEST_P(InboundsTest, FromAnOldExportTakeNothingBackFromKnownClients) {
  Inbound exported = vless(443, "[" + entryOf("ann") + "]");
  added(exported);
  ASSERT_TRUE(Changes().Directory.SetClientQuotaByEmail("ann", 1));
  exported.Port = 444;
  exported.ClientStats = {{.Enable = true, .Email = "ann"}};
  EXPECT_EQ(StoredClient(added(exported).Id, "ann").TotalGB, 1 << 30);
  EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
}

TEST_P(InboundsTest, ServeNobodyWithoutATrafficRowOnceTheyAreSaved) {
  const std::int64_t id = added(vless(443, "[" + entryOf("ann") + "]")).Id;
  // Leaves the client in the settings of the inbound alone. Saving any other field has to make his
  // rows again.
  for (const char* table : {"client_traffics", "client_inbounds", "clients"})
    ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
  ASSERT_TRUE(edited(id, [](Inbound& inbound) { inbound.Remark = "saved"; }));
  EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
}

TEST_P(InboundsTest, CanBeEditedAfterTheirCertificateHasGone) {
  // The fixture's AddInbound() puts the inbound into the database as it is, where the operation of
  // the same name would refuse it for its missing files. The tests below use it in the same way
  // for inbounds that are older than a rule.
  const std::int64_t id =
      AddInbound({.Enable = true, .Port = 444, .Protocol = "tuic", .Settings = {mistypedCertificate}});
  EXPECT_TRUE(edited(id, [](Inbound& inbound) { inbound.Remark = "saved"; }));
}

// A fault that was there before doesn't stand in the way of an edit that leaves it alone. It is
// refused in a new inbound, in one that had no fault, and when a different fault takes its place.
TEST_P(InboundsTest, OlderThanARuleCanBeEditedInAllElseAndGetTheirMastersClients) {
  const std::string unreachable = R"({"network":"ws","wsSettings":{"path":"/a%20b"}})";
  Inbound inbound = vless(443);
  inbound.StreamSettings.Text = unreachable;
  EXPECT_FALSE(Inbounds().AddInbound(inbound, Sender::Panel)) << "a new one";
  const std::int64_t older = AddInbound(inbound), good = AddInbound(vless(444));

  EXPECT_TRUE(edited(older, [](Inbound& edit) { edit.Remark = "saved"; }));
  Inbound sent = StoredInbound(older);
  sent.Settings.Text = vless(443, "[" + entryOf("ann") + "]").Settings.Text;
  // The update of a master comes with the same old path and a new client, who has to arrive
  // nevertheless.
  EXPECT_TRUE(Inbounds().UpdateInbound(sent, Sender::Master));
  EXPECT_THAT(EmailsOn(older), ElementsAre("ann"));

  EXPECT_FALSE(edited(good, [&](Inbound& edit) { edit.StreamSettings.Text = unreachable; }));
  EXPECT_FALSE(edited(older, [](Inbound& edit) {
    edit.StreamSettings.Text = R"({"network":"grpc","grpcSettings":{"serviceName":"a%20b"}})";
  })) << "another fault";
}

TEST_P(InboundsTest, GetNoCertificateThatTheirKeyDoesNotFit) {
  const net::KeyPair pair = net::SelfSigned({"a.example"}).value();
  const auto with = [](const std::string& certificate, const std::string& key) {
    // Copies both texts, as the returned function is called after the arguments are gone.
    return [=](Inbound& inbound) {
      const json::object files{{"certificate", json::array{certificate}}, {"key", json::array{key}}};
      const json::object tls{{"certificates", json::array{files}}};
      inbound.StreamSettings.Text =
          CompactJson(json::object{{"network", "tcp"}, {"security", "tls"}, {"tlsSettings", tls}});
    };
  };
  // Certificate and key are for the same name but from different pairs, so nothing except the key
  // itself can give the mismatch away.
  const auto wrong = with(pair.CertificatePem, net::SelfSigned({"a.example"})->KeyPem);
  const std::string refusal =
      "TLS certificate 1 can't be used with its private key: tls: private key does not match public key";
  Inbound inbound = vless(443);
  wrong(inbound);
  EXPECT_EQ(Inbounds().AddInbound(inbound, Sender::Panel).error().Text, refusal);

  const std::int64_t good = added(vless(443)).Id;
  ASSERT_TRUE(edited(good, with(pair.CertificatePem, pair.KeyPem)));
  EXPECT_EQ(edited(good, wrong).error().Text, refusal);

  inbound.Port = 444;
  // Stored without the check, the wrong pair stays editable as long as the edit doesn't touch it.
  const std::int64_t older = AddInbound(inbound);
  EXPECT_TRUE(edited(older, [](Inbound& stored) { stored.Remark = "saved"; }));
}

// Each of these is refused with exactly this text, and the last comparison shows that none left a
// trace. The inbound added first provides the port and the email that some of them clash with.
TEST_P(InboundsTest, ThatCannotServeAreRefused) {
  added(vless(443, "[" + entryOf("ann") + "]"));
  // Enable isn't set here. The cases on a missing certificate file and a missing port switch the
  // inbound on themselves, since those checks are about an inbound that has to run.
  const auto of = [](const char* protocol, const char* settings) {
    return Inbound{.Port = 444, .Protocol = protocol, .Settings = {settings}};
  };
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
      {vless(444, R"([{"email":"bob"}])"), "empty client ID\n"},
      {vless(444, R"([{"email":"Ann","id":"i","subId":"t"}])"), "Duplicate email: Ann\n"},
      {of("shadowsocks", R"({"clients":[{"password":"p"}]})"), "empty client ID\n"},
      {of("wireguard", R"({"clients":[{"email":"bob"}]})"), "wireguard client requires a key\n"},
      {of("wireguard", R"({"clients":[{"publicKey":"k","allowedIPs":["abc"]}]})"),
       "wireguard: invalid allowedIPs entry: abc\n"},
      {of("tuic", R"({"clients":[{}]})"), "empty client ID\n"},
      {of("tuic", R"({"clients":[{"id":"i","password":"p"}]})"), "empty client email\n"},
      {of("tuic", "[]"), "invalid TUIC settings: not a JSON object"},
      {with(of("tuic", mistypedCertificate), [](Inbound& inbound) { inbound.Enable = true; }),
       "tuic: load tls certificate: open /no/file: No such file or directory"},
      {with(of("tuic", "{}"), [](Inbound& inbound) { inbound.Enable = true, inbound.Port = 0; }),
       "tuic: the inbound needs a port"},
      {of("amneziawg", R"({"clients":[{"email":"bob","publicKey":"short"}]})"),
       "client \"bob\": client publicKey is not a WireGuard key of 32 bytes"},
      {of("amneziawg",
          R"({"clients":[{"email":"bob","publicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","forwardedPorts":"443"}]})"),
       "amneziawg: client \"bob\" forwardedPorts collides with inbound 'in-443-tcp' (#1, port 443)"},
      {of("amneziawg",
          R"({"clients":[{"email":"bob","enable":true,"publicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="}]})"),
       "amneziawg: client \"bob\": allowedIPs is required"},
      {of("amneziawg",
          R"({"clients":[{"email":"bob","publicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","allowedIPs":["10.8.1.2"]},
                                      {"email":"cid","publicKey":"BAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","allowedIPs":["10.8.1.2/32"]}]})"),
       "amneziawg: client \"cid\": allowedIPs entry 10.8.1.2/32 overlaps 10.8.1.2/32 used by another client"},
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

// With each database step failing in turn a change either fails, with nothing stored and no server called,
// or succeeds and reaches the servers by a call, a debt to the core or a dirty mark. The rules follow the
// inbound's tag in either case.
TEST_P(InboundsTest, ChangeNothingWhenAStepFails) {
  const std::int64_t node = AddNode();
  // In this mode the node also keeps a list of tags, one more thing that has to be stored with the
  // inbound or not at all.
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET inbound_sync_mode = 'selected'"));
  const auto ruleFor = [](const std::string& tag) {
    return fmt::format(R"({{"routing":{{"rules":[{{"inboundTag":["{}"],"outboundTag":"a"}}]}}}})", tag);
  };
  // Counts on with each inbound, so that ports, emails and the tags made from the port don't
  // repeat.
  int port = 1000;
  const auto next = [&](std::optional<std::int64_t> nodeId) {
    ++port;
    Inbound inbound = vless(port, "[" + entryOf(std::to_string(port)) + "]");
    inbound.StreamSettings.Text = fmt::format(R"({{"externalProxy":[{{"dest":"a.org","port":{}}}]}})", port);
    inbound.NodeID = nodeId;
    return inbound;
  };
  // Keeps number and node but changes the port, and with it the tag, so that the routing rule has
  // to follow.
  const auto instead = [&](const Inbound& old, const char* protocol) {
    Inbound inbound = next(old.NodeID);
    inbound.Id = old.Id;
    inbound.Protocol = protocol;
    return inbound;
  };
  const std::pair<const char*, std::function<bool(const Inbound&)>> changes[] = {
      {"add", [&](auto& old) { return !!Inbounds().AddInbound(next(old.NodeID), Sender::Panel); }},
      {"edit", [&](auto& old) { return !!Inbounds().UpdateInbound(instead(old, "trojan"), Sender::Panel); }},
      {"push", [&](auto& old) { return !!Inbounds().UpdateInbound(instead(old, "vless"), Sender::Master); }},
      {"disable", [&](auto& old) { return !!Inbounds().SetInboundEnable(old.Id, false); }},
      {"fallbacks", [&](auto& old) { return !!Inbounds().SetFallbacks(old.Id, {{.Dest = "80"}}); }},
      {"delete", [&](auto& old) { return !!Inbounds().DelInbound(old.Id); }},
  };
  for (const std::optional<std::int64_t> nodeId : {std::optional<std::int64_t>(), {node}})
    for (const auto& [name, change] : changes) {
      SCOPED_TRACE(fmt::format("{} on node {}", name, nodeId.value_or(0)));
      int failures = 0;
      Inbound old = added(next(nodeId));
      for (int statement = 0;; ++statement) {
        // Sets back all that a round may have left: the mark of the node, the rule for the current
        // tag and the recorded calls and restarts. Anything seen after the change is then its own
        // work.
        ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
        ASSERT_TRUE(Settings().SetString("xrayTemplateConfig", ruleFor(old.Tag)));
        Calls(), Restarts();
        const auto before = test::Dump(Database());
        FailAt(statement);
        const bool done = change(old);
        const bool hadFailure = FailNoMore();
        // The two comparisons tie the result to its effects in both directions. A failure must
        // change nothing and reach nobody, and a success must do both.
        EXPECT_EQ(test::Dump(Database()) != before, done) << statement;
        EXPECT_EQ(!Calls().empty() || Restarts() || IsDirty(node), done) << statement;
        // The rule still names the old tag exactly as long as an inbound has this tag. A rename or
        // deletion that was stored without the rule would show here.
        EXPECT_EQ(Settings().GetXrayConfigTemplate().value() == ruleFor(old.Tag),
                  store::FindInboundIdByTag(Database(), old.Tag).value().has_value())
            << statement;
        ASSERT_TRUE(done || hadFailure);
        if (!hadFailure) break;
        // The change may succeed although a statement failed. The old inbound is used up then, so
        // the next round gets another one.
        if (done) old = added(next(nodeId));
        else ++failures;
      }
      // Makes sure that several failures really stopped the change. Without it the loop would also
      // pass if none had any effect.
      EXPECT_GT(failures, 3);
    }
}

TEST_P(InboundsTest, KeepClientsAndStateOverAnEdit) {
  const Inbound first = added(vless(443, "[" + entryOf("ann") + "]"));
  // The first tag belongs to no inbound here and begins like the second. It has to stay as it is,
  // so tags must be compared as a whole.
  ASSERT_TRUE(Settings().SetString("ldapInboundTags", "in-443, in-443-tcp"));
  Calls();
  // The edit of an operator brings other clients, another switch and a node. None of the three is
  // taken from him, as a form may be older than what is stored: the port changes, and ann, the
  // switch and the missing node stay.
  Inbound edit = vless(8443, "[" + entryOf("bob") + "]");
  edit.Id = first.Id;
  edit.Tag = first.Tag;
  edit.Enable = false;
  edit.NodeID = 7;
  const auto changed = Inbounds().UpdateInbound(edit, Sender::Panel);
  ASSERT_TRUE(changed) << changed.error().Text;
  EXPECT_EQ(changed->Tag, "in-8443-tcp") << "a tag of the panel's follows the port";
  EXPECT_EQ(Settings().GetString("ldapInboundTags").value(), "in-443,in-8443-tcp") << "LDAP still manages it";
  // LDAP keeps its tags in a list separated by commas, so this one would be read as two.
  EXPECT_THAT(edited(first.Id, [](Inbound& inbound) { inbound.Tag = "home,in-443"; }).error().Text,
              HasSubstr("can't contain a comma"))
      << "LDAP would manage another";
  EXPECT_EQ(StoredInbound(first.Id).Tag, "in-8443-tcp");
  EXPECT_THAT(EmailsOn(first.Id), ElementsAre("ann"));
  EXPECT_TRUE(StoredInbound(first.Id).Enable);
  EXPECT_FALSE(StoredInbound(first.Id).NodeID);
  EXPECT_THAT(Calls(), ElementsAre("local: UpdateInbound in-8443-tcp"));

  EXPECT_THAT(edited(first.Id, [](Inbound& inbound) { inbound.StreamSettings.Text = "{"; }).error().Text,
              StartsWith("Invalid inbound stream settings: "));

  edit.Tag = "mine";
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(EmailsOn(first.Id), ElementsAre("bob")) << "a master sends its clients";
  EXPECT_FALSE(StoredInbound(first.Id).Enable);
  // A disabled inbound is taken out of the core, and under its former tag, since the core doesn't
  // know the new one.
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-8443-tcp"));
  edit.Port = 9443;
  // A tag that wasn't made from the port stays when the port changes.
  EXPECT_EQ(Inbounds().UpdateInbound(edit, Sender::Master)->Tag, "mine");

  // Earlier versions took XHTTP over HTTP/3 for TCP, and operators may route by the tag.
  edit.Tag = "in-9443-tcp";
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET stream_settings = ?",
                                 R"({"network":"xhttp","security":"tls","tlsSettings":{"alpn":["h3"]}})"));
  const auto kept = edited(first.Id, [](Inbound& inbound) { inbound.Remark = "new"; });
  ASSERT_TRUE(kept) << kept.error().Text;
  EXPECT_EQ(kept->Tag, "in-9443-tcp");
}

// A client whom the master no longer sends leaves the inbound at once, but the directory some time
// later, as he may be on his way to another inbound. Who is on another inbound, or was detached on
// this panel, stays.
TEST_P(InboundsTest, OfMastersTakeTheClientsAlongThatTheMasterHasNoMore) {
  const auto entries = [](const std::vector<std::string>& emails) {
    std::string text;
    // The subscription id is made from the first three letters, so ann and anna have the same one.
    // By this the second is recognized as the first under a new name.
    for (const std::string& email : emails)
      text += fmt::format(R"({}{{"id":"{}","email":"{}","enable":true,"subId":"sub of {}"}})",
                          text.empty() ? "" : ",", Named(email).ID, email, email.substr(0, 3));
    return "[" + text + "]";
  };
  const std::int64_t id = added(vless(443, entries({"ann", "ben", "eve", "own"}))).Id;
  added(vless(444, entries({"eve"})));
  ASSERT_TRUE(Changes().Directory.DetachByEmailMany("own", {id}));
  const auto push = [&](const std::vector<std::string>& emails) {
    Inbound inbound = StoredInbound(id);
    inbound.Settings.Text = R"({"decryption":"none","clients":)" + entries(emails) + "}";
    return !!Inbounds().UpdateInbound(inbound, Sender::Master);
  };
  const auto known = [&] { return column("SELECT email FROM clients ORDER BY email"); };

  ASSERT_TRUE(push({"anna"}));
  EXPECT_THAT(known(), ElementsAre("anna", "ben", "eve", "own")) << "ann was renamed";
  Now += 600'000;
  ASSERT_TRUE(push({"anna", "ben"})) << "he was only on his way to another inbound";
  // The waiting time starts again when ben leaves for the second time. Ten minutes later, twenty
  // after he first left, he is still kept, and at fifteen minutes he is deleted.
  ASSERT_TRUE(push({"anna"}));
  Now += 600'000;
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 0);
  Now += 300'000;
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 1);
  EXPECT_THAT(known(), ElementsAre("anna", "eve", "own")) << "who was detached here stays";
}

// Changes of users alone are sent as single accounts, so the inbound isn't replaced in the core.
// Bob is in both versions and isn't mentioned, a remark needs no call, and a client who is
// switched off is removed like one who has left.
TEST_P(InboundsTest, TellTheCoreOfChangedUsersAlone) {
  const Inbound first = added(vless(443, "[" + entryOf("ann") + "," + entryOf("bob") + "]"));
  Calls();
  Inbound edit = first;
  SettingsDocument settings = SettingsDocument::Parse(first.Settings.Text).value();
  settings.RemoveClients([](const json::object& client) { return EmailOf(client) == "ann"; });
  settings.AppendClient(test::Json(entryOf("cid")).as_object());
  edit.Settings.Text = settings.Text();
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(Calls(),
              ElementsAre("local: RemoveAccount in-443-tcp ann", "local: AddAccount in-443-tcp cid"));
  edit.Remark = "new";
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(Calls(), IsEmpty());

  settings.ChangeClients([](json::object& client) {
    client["enable"] = EmailOf(client) != "bob";
    return true;
  });
  edit.Settings.Text = settings.Text();
  ASSERT_TRUE(Inbounds().UpdateInbound(edit, Sender::Master));
  EXPECT_THAT(Calls(), ElementsAre("local: RemoveAccount in-443-tcp bob"));
}

// An empty password would let in anybody, and an empty id keeps the core from starting.
TEST_P(InboundsTest, GiveTheirClientsWhatANewProtocolAsksFor) {
  const Inbound first = added(vless(443, "[" + entryOf("ann") + "]"));
  // The protocols follow each other on one inbound, so each starts with what the one before has
  // left. That is why the addresses given for wireguard are still there with mtproto.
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
    // The secret is made for mtproto, and there it has to start with "ee", the mark of a secret
    // for fake TLS.
    EXPECT_EQ(ann.Secret.starts_with("ee"), protocol == "mtproto") << protocol;
    EXPECT_NE(ann.Password, "") << protocol;
  }
}

TEST_P(InboundsTest, ThatGiveUpShadowsocks2022LeaveThePasswordsOfTheirClientsAlone) {
  // This inbound goes on using the client's own password. The key that he needs for the 2022
  // method must not replace it in the directory, neither when the other inbound becomes vless nor
  // when it takes an older method.
  AddInbound({.Port = 1, .Protocol = "trojan"}, {Named("ann")});
  for (const std::string protocol : {"vless", "shadowsocks"}) {
    const std::int64_t id = AddInbound(
        {.Port = 2, .Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}});
    ASSERT_TRUE(Add(id, {Named("ann")}));
    ASSERT_TRUE(edited(id, [&](Inbound& inbound) {
      inbound.Protocol = protocol;
      inbound.Settings.Text = R"({"method":"aes-256-gcm"})";
    }));
    EXPECT_EQ(store::GetRecordByEmail(Database(), "ann")->Password, Named("ann").Password) << protocol;
    // Frees port 2 and the email for the next round.
    ASSERT_TRUE(Inbounds().DelInbound(id));
  }
}

TEST_P(InboundsTest, ThatBecomeAmneziaWGGiveAddressesOfItsSubnet) {
  const std::int64_t id = AddInbound({.Port = 1, .Protocol = "wireguard"});
  ASSERT_TRUE(Add(id, {Named("ann")}));
  const Client before = StoredClient(id, "ann");
  ASSERT_TRUE(edited(id, [](Inbound& inbound) { inbound.Protocol = "amneziawg"; }));
  // The address that he had as a client of wireguard is replaced by one from the subnet of
  // AmneziaWG, while his keys stay, so he needs a new address but no new identity.
  EXPECT_THAT(StoredClient(id, "ann").AllowedIPs, ElementsAre("10.8.1.2/32"));
  EXPECT_EQ(StoredClient(id, "ann").PublicKey, before.PublicKey);
}

TEST_P(InboundsTest, OfAmneziaWGStoreAddressesWithTheirLength) {
  Inbound inbound{
      .Port = 51820,
      .Protocol = "amneziawg",
      .Settings = {
          R"({"clients":[{"email":"ann","enable":true,"publicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","allowedIPs":["10.8.1.2 "]}]})"}};
  inbound = added(inbound);
  EXPECT_THAT(StoredClient(inbound.Id, "ann").AllowedIPs, ElementsAre("10.8.1.2/32"));
  SettingsDocument settings = SettingsDocument::Parse(inbound.Settings.Text).value();
  settings.ChangeClients([](json::object& client) {
    client["allowedIPs"] = json::array{"10.8.1.3"};
    return true;
  });
  inbound.Settings.Text = settings.Text();
  ASSERT_TRUE(Inbounds().UpdateInbound(inbound, Sender::Master));
  EXPECT_THAT(StoredClient(inbound.Id, "ann").AllowedIPs, ElementsAre("10.8.1.3/32"));
}

// An inbound that is routed through the core needs a port there that no other one uses. A port
// that is free is kept, a clone with the same number gets another one, and 0 in an edit stands for
// the port that it had.
TEST_P(InboundsTest, OfMtprotoKeepAWayIntoTheCoreOfTheirOwn) {
  const auto portOf = [](const Inbound& inbound) { return RouteXrayPort(test::Json(inbound.Settings.Text)); };
  Inbound inbound{.Enable = true,
                  .Port = 443,
                  .Protocol = "mtproto",
                  .Settings = {R"({"routeThroughXray":true,"routeXrayPort":5000,"secret":"s"})"},
                  .ShareAddrStrategy = "custom",
                  .ShareAddr = "a.org"};
  const Inbound first = added(inbound);
  EXPECT_EQ(test::Json(first.Settings.Text), test::Json(R"({"routeThroughXray":true,"routeXrayPort":5000})"));
  // One comparison for two fields: the strategy is "listen" and the address is empty, as the
  // address has become a host.
  EXPECT_EQ(first.ShareAddrStrategy + first.ShareAddr, "listen");
  EXPECT_THAT(column("SELECT address FROM hosts"), ElementsAre("a.org"));
  EXPECT_EQ(Restarts(), 1);
  inbound.Port = 444;
  EXPECT_THAT(portOf(added(inbound)), testing::AllOf(testing::Gt(0), testing::Ne(5000))) << "a clone";

  const auto with = [&](const char* settings) {
    return edited(first.Id, [&](Inbound& inbound) { inbound.Settings.Text = settings; }).value();
  };
  EXPECT_EQ(portOf(with(R"({"routeThroughXray":true,"routeXrayPort":0})")), 5000);
  // Without routeThroughXray both the port and the outbound have no use and are dropped.
  EXPECT_EQ(with(R"({"routeXrayPort":5000,"outboundTag":"t"})").Settings.Text, "{}");
  // The first number is too large for any integer, and the second setting isn't accepted either.
  // Both leave the inbound as it was.
  for (const char* refused : {R"({"routeXrayPort":1e300})", R"({"fakeTlsDomain":"a.b"})"})
    EXPECT_FALSE(edited(first.Id, [&](Inbound& inbound) { inbound.Settings = {refused}; })) << refused;
  Restarts();
  // The space shows that settings with nothing to correct aren't written anew.
  EXPECT_EQ(with("{ }").Settings.Text, "{ }");
  // All calls fail from here on. For an inbound that the core had to serve this would cause a
  // restart.
  Router.Answer = [](const auto&) { return Fail("broken"); };
  added({.Enable = true, .Port = 445, .Protocol = "mtproto", .Settings = {"{}"}});
  EXPECT_EQ(Restarts(), 0) << "the core has no part in these";
}

// The fallback with the path of the child follows it to "/new". The query in "/old?ed=2048" isn't
// part of the path, so it matches "/old". "/own" was set to something else and stays. The master
// is sent as well, since its fallbacks have changed.
TEST_P(InboundsTest, TakeTheirFallbacksToANewPath) {
  const auto over = [](const char* path) {
    return fmt::format(R"({{"network":"ws","security":"none","wsSettings":{{"path":"{}"}}}})", path);
  };
  const std::int64_t master = added(vless(443)).Id;
  Inbound child = vless(444);
  child.StreamSettings.Text = over("/old?ed=2048");
  const std::int64_t id = added(child).Id;
  ASSERT_TRUE(
      Inbounds().SetFallbacks(master, {{.ChildId = id, .Path = "/old"}, {.ChildId = id, .Path = "/own"}}));
  Calls();
  ASSERT_TRUE(edited(id, [&](Inbound& inbound) { inbound.StreamSettings.Text = over("/new"); }));
  EXPECT_THAT(column("SELECT path FROM inbound_fallbacks ORDER BY id"), ElementsAre("/new", "/own"));
  EXPECT_THAT(Calls(), ElementsAre(HasSubstr("UpdateInbound"), "local: UpdateInbound in-443-tcp"));
}

// Fallbacks live in a table of their own. Those that come with the settings are moved there,
// whether the destination is a number or a text, and are taken out of the settings.
TEST_P(InboundsTest, KeepTheFallbacksThatTheirSettingsBring) {
  const auto destinations = [&](std::int64_t id) {
    std::vector<std::string> found;
    for (const InboundFallback& one : store::GetFallbacksOf(Database(), id).value())
      found.push_back(one.Path + one.Dest);
    return found;
  };
  const auto with = [](const char* fallbacks) {
    return fmt::format(R"({{"clients":[],"decryption":"none","fallbacks":{}}})", fallbacks);
  };
  Inbound inbound = vless(443);
  inbound.StreamSettings = {R"({"network":"tcp","security":"reality","realitySettings":{}})"};
  inbound.Settings.Text = with(R"([{"dest":8001},{"path":"/ws","dest":"127.0.0.1:8002","xver":1}])");
  const std::int64_t id = added(inbound).Id;
  EXPECT_THAT(destinations(id), ElementsAre("8001", "/ws127.0.0.1:8002"));
  EXPECT_THAT(StoredInbound(id).Settings.Text, testing::Not(HasSubstr("fallbacks")));
  // Its address and port are the destination of the second fallback, by which the inbound in front
  // is found without a ChildId.
  const std::int64_t behind =
      AddInbound({.Enable = true, .Listen = "127.0.0.1", .Port = 8002, .Protocol = "vless"});
  EXPECT_EQ(store::FindFallbackParent(Database(), StoredInbound(behind))->value().Id, id)
      << "its clients come through the other";

  // Another list in the settings is a new one, and the one that is there already is none.
  ASSERT_TRUE(edited(id, [&](Inbound& edit) { edit.Settings.Text = with(R"([{"dest":"8003"}])"); }));
  EXPECT_THAT(destinations(id), ElementsAre("8003"));
  ASSERT_TRUE(edited(id, [&](Inbound& edit) { edit.Settings.Text = with("[]"); }));
  EXPECT_THAT(destinations(id), ElementsAre("8003")) << "a form that knows none";
  const std::string earlier = with(R"([{"dest":8004}])");
  // Puts a list into the stored settings behind the back of the panel. Saving a remark sends the
  // same list again, which is no change and so must not replace the table.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?", earlier));
  ASSERT_TRUE(edited(id, [](Inbound& edit) { edit.Remark = "saved"; }));
  EXPECT_THAT(destinations(id), ElementsAre("8003"));

  // An earlier version left them in the settings, from where whoever adds one takes them along.
  ASSERT_TRUE(Database().Execute("DELETE FROM inbound_fallbacks"));
  EXPECT_THAT(destinations(id), ElementsAre("8004"));
  auto more = store::GetFallbacksOf(Database(), id).value();
  more.push_back({.Path = "/more", .Dest = "8005"});
  ASSERT_TRUE(Inbounds().SetFallbacks(id, more));
  EXPECT_THAT(destinations(id), ElementsAre("8004", "/more8005"));
  // Now the list in the settings has to be gone too, as it would be read again from there with the
  // table empty.
  ASSERT_TRUE(Inbounds().SetFallbacks(id, {}));
  EXPECT_THAT(destinations(id), IsEmpty());
}

// The client's key is derived from the server's. It is filled in for a new inbound and again when
// the server's key changes, since the old one wouldn't fit any more. A text typed by the operator
// is kept while the server's key stays the same, and without decryption there is none.
TEST_P(InboundsTest, TellClientsTheKeyThatFitsTheirs) {
  const WireguardKeypair one = GenerateWireguardKeypair(), other = GenerateWireguardKeypair();
  // These settings have keys in Base64 for URLs without padding, while WireGuard keys are written
  // in the standard alphabet. Both are X25519 keys, so a WireGuard pair serves for the test.
  const auto urlSafe = [](const std::string& key) {
    return Base64Encode(Base64Decode(key).value(), Base64::UrlUnpadded);
  };
  const auto settings = [&](const std::string& secret, const std::string& told) {
    const std::string decryption = "mlkem768x25519plus.native.600s.100-111-1111." + urlSafe(secret);
    return CompactJson(json::object{{"decryption", decryption}, {"encryption", told}});
  };
  const auto toldOf = [](const Inbound& inbound) {
    return std::string(FindText(ParseJson(inbound.Settings.Text).value(), "encryption"));
  };
  Inbound inbound = vless(443);
  inbound.Settings.Text = settings(one.PrivateKey, "none");
  const Inbound stored = added(inbound);
  const std::string told = "mlkem768x25519plus.native.0rtt." + urlSafe(one.PublicKey);
  EXPECT_EQ(toldOf(stored), told);
  const auto next = [&](const std::string& text) {
    return toldOf(edited(stored.Id, [&](Inbound& edit) { edit.Settings.Text = text; }).value());
  };
  EXPECT_EQ(next(settings(one.PrivateKey, "typed")), "typed");
  EXPECT_EQ(next(settings(other.PrivateKey, "typed")),
            "mlkem768x25519plus.native.0rtt." + urlSafe(other.PublicKey));
  EXPECT_EQ(next(R"({"decryption":"none"})"), "");

  Inbound large = vless(444);  // only the core can compute what belongs to such a key, and there is none
  // The 86 characters hold 64 bytes, twice as many as the X25519 keys used above.
  large.Settings.Text = R"({"decryption":"mlkem768x25519plus.native.600s.)" + std::string(86, 'A') + R"("})";
  const auto refused = Inbounds().AddInbound(large, changes::Sender::Panel);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().Fault->Field, "encryption");
}

// Follows a child inbound through its life. The inbound in front is sent again when the port of
// the child changes or the child is deleted. A routing rule changes only with the tag or the
// deletion and reaches the core by a restart.
TEST_P(InboundsTest, TakeFallbacksAndRoutingRulesAlong) {
  const std::int64_t master = added(vless(443)).Id;
  Inbound child = vless(444);
  child.Tag = "child";
  const std::int64_t id = added(child).Id;
  ASSERT_TRUE(Settings().SetString("xrayTemplateConfig",
                                   R"({"routing":{"rules":[{"inboundTag":["child"],"outboundTag":"a"}]}})"));
  Calls();
  Restarts();
  ASSERT_TRUE(Inbounds().SetFallbacks(master, {{.ChildId = id}}));
  EXPECT_THAT(Calls(), ElementsAre("local: UpdateInbound in-443-tcp"));
  ASSERT_TRUE(edited(id, [](Inbound& inbound) { inbound.Remark = "new"; }));
  EXPECT_THAT(Calls(), IsEmpty());
  ASSERT_TRUE(edited(id, [](Inbound& inbound) { inbound.Port = 445; }));
  // The child comes first, so that the other inbound doesn't point to a port where nobody listens
  // yet.
  EXPECT_THAT(Calls(), ElementsAre("local: UpdateInbound child", "local: UpdateInbound in-443-tcp"));
  EXPECT_EQ(Restarts(), 0);
  ASSERT_TRUE(edited(id, [](Inbound& inbound) { inbound.Tag = "grown"; }));
  EXPECT_THAT(Settings().GetXrayConfigTemplate().value(), HasSubstr("grown"));
  EXPECT_EQ(Restarts(), 1);
  ASSERT_TRUE(Inbounds().DelInbound(id));
  EXPECT_THAT(Settings().GetXrayConfigTemplate().value(), testing::Not(HasSubstr("grown")));
  EXPECT_EQ(Restarts(), 1);

  const auto addChild = [&] {
    const std::int64_t child = added(vless(446)).Id;
    EXPECT_TRUE(Inbounds().SetFallbacks(master, {{.ChildId = child}}));
    Calls();
    return child;
  };
  EXPECT_EQ(Inbounds().DelInbounds({addChild()}).Deleted, 1);
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-446-tcp", "local: UpdateInbound in-443-tcp"));
  // Both go together, and no rule names them, so no restart is due.
  EXPECT_EQ(Inbounds().DelInbounds({addChild(), master}).Deleted, 2);
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(InboundsTest, OfAmneziaWGKeepTheirKeys) {
  Inbound inbound{.Port = 51820, .Protocol = "amneziawg", .Settings = {"{}"}};
  const Inbound first = added(inbound);
  const json::value server = test::Json(first.Settings.Text).at("server");
  EXPECT_NE(server.at("publicKey"), "");
  EXPECT_LE(server.at("jmin").as_int64(), server.at("jmax").as_int64());
  EXPECT_NE(server.at("h1"), server.at("h2"));

  inbound.Id = first.Id;
  // Sent without keys. The private key has to stay the stored one, because clients with the old
  // public key couldn't connect to a new one.
  inbound.Settings.Text = R"({"server":{"subnetIp":"10.9.0.0"}})";
  const Inbound changed = Inbounds().UpdateInbound(inbound, Sender::Panel).value();
  EXPECT_EQ(test::Json(changed.Settings.Text).at("server").at("privateKey"), server.at("privateKey"));
  // After parsing, i1 has a line break. The values may end up in a configuration that is read line
  // by line, where the rest would count as a line of its own.
  inbound.Settings.Text = R"({"server":{"subnetIp":"10.9.0.0","i1":"x\nPostUp = reboot"}})";
  EXPECT_EQ(Inbounds().UpdateInbound(inbound, Sender::Panel).error().Text,
            "amneziawg: invalid i1: control characters are not allowed");
  inbound.Settings.Text = R"({"server":{"subnetIp":"10.9.0.0","subnetCidr":99}})";
  EXPECT_EQ(Inbounds().UpdateInbound(inbound, Sender::Panel).error().Text,
            "amneziawg: invalid subnetCidr 99: must be 0..32");
}

TEST_P(InboundsTest, LeaveNothingBehindButTheirClients) {
  const std::int64_t first = added(vless(443, "[" + entryOf("ann") + "]")).Id;
  const std::int64_t second = added(vless(444)).Id;
  ASSERT_TRUE(db::Insert(Database(), SubBalancer{.Remark = "b", .InboundIds = {first, second}}));
  Calls();
  const changes::BulkDelInboundResult result = Inbounds().DelInbounds({first, 99});
  // Deleted counts the numbers after which no inbound is left, so 99 counts too, but causes no
  // call.
  EXPECT_EQ(result.Deleted, 2) << "one that is not there is cleared as well";
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-443-tcp"));
  EXPECT_THAT(db::First<SubBalancer>(Database(), "")->InboundIds, ElementsAre(second));
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM clients").value(), ElementsAre("ann"));
  // The client stays in the directory, though he is on no inbound now.
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT client_id FROM client_inbounds").value(), IsEmpty());
}

// Fallbacks for a missing inbound would be rows without an owner, so the call fails before it
// stores anything.
TEST_P(InboundsTest, GetFallbacksOnlyWhileTheyExist) {
  const auto before = test::Dump(Database());
  EXPECT_TRUE(Inbounds().SetFallbacks(999, {{.Dest = "80"}}).error().Is(db::NotFound));
  EXPECT_EQ(test::Dump(Database()), before);
}

// The first inbound had the highest number when it was deleted. A plain SQLite key would give that
// number out again.
TEST_P(InboundsTest, NeverGetTheNumberOfAnother) {
  const std::int64_t first = added(vless(443)).Id;
  ASSERT_TRUE(Inbounds().DelInbound(first));
  EXPECT_GT(added(vless(444)).Id, first) << "a master would take it for the first one, with another port";
}

// The port of the relay follows from the number.
TEST_P(InboundsTest, OfTunnelsSkipANumberWhoseRelayPortIsTaken) {
  // This inbound is number 1 and listens where the relay of number 2 would. The tunnel therefore
  // skips 2 and gets 3.
  added(vless(RelayPort("amneziawg", 2)));
  EXPECT_EQ(added({.Port = 444, .Protocol = "amneziawg"}).Id, 3);
}

// The panel serves AmneziaWG itself, so a port taken by another program can be noticed before
// anything is stored. The check is made when an inbound is added, moved or switched on, but not
// when a disabled one is moved.
TEST_P(InboundsTest, AreRefusedWhereThePanelsOwnServerCouldNotListen) {
  const auto loop = net::Loop::Start("other program").Take();
  std::unique_ptr<net::UdpSocket> other;
  const auto take = [&](std::uint16_t port) {
    // The socket belongs to the loop and is opened in it, as it is closed in it at the end. Port 0
    // lets the system choose a free one, which is read back from the socket.
    loop->Call([&] { other = net::UdpSocket::Open(*loop, {.Port = port}, {}).Take(); });
    return std::int64_t(other->Local().Port);
  };
  const std::int64_t taken = take(0);
  const std::string refusal = fmt::format("can't bind *:{} (udp): address already in use", taken);
  const auto to = [&](std::int64_t port) { return [port](Inbound& inbound) { inbound.Port = port; }; };

  const std::string entry = fmt::format(
      R"({{"clients":[{{"email":"ann","enable":true,"publicKey":"{}","allowedIPs":["10.8.1.2/32"]}}]}})",
      GenerateWireguardKeypair().PublicKey);
  const Inbound wanted{.Enable = true, .Port = taken, .Protocol = "amneziawg", .Settings = {entry}};
  EXPECT_EQ(Inbounds().AddInbound(wanted, Sender::Panel).error().Text, refusal);
  const std::int64_t free = test::FreePort();
  const std::int64_t id =
      added({.Enable = true, .Port = free, .Protocol = "amneziawg", .Settings = {entry}}).Id;
  EXPECT_EQ(edited(id, to(taken)).error().Text, refusal);
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, false));
  ASSERT_TRUE(edited(id, to(taken)));
  EXPECT_EQ(Inbounds().SetInboundEnable(id, true).error().Text, refusal);

  // Its server runs on the port that it had before another program took the next one.
  ASSERT_TRUE(edited(id, to(free)));
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, true));
  ASSERT_TRUE(Servers().AmneziaWGSync.Apply(id));
  // Written directly to the database, since the operation would refuse the taken port.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = ?", taken));
  // The new port can't be bound, so the server goes on with its earlier settings and says so. An
  // edit that leaves the port alone is accepted in this state, and one that moves it to a free
  // port ends the trouble.
  EXPECT_FALSE(Servers().AmneziaWGSync.Apply(id));
  EXPECT_THAT(Servers().AmneziaWG.Unserved().at(0).Reason, StartsWith("runs with its earlier settings: "));
  EXPECT_TRUE(edited(id, [](Inbound& inbound) { inbound.Remark = "as broken as before"; }));
  EXPECT_TRUE(edited(id, to(free)));
  EXPECT_TRUE(Servers().AmneziaWGSync.Apply(id));
  EXPECT_THAT(Servers().AmneziaWG.Unserved(), IsEmpty());
  loop->Call([&] { other.reset(); });
}

TEST_P(InboundsTest, MoveOnTheirPortOnlyWhereThePanelsOwnServerCouldListen) {
  const auto loop = net::Loop::Start("other program").Take();
  std::unique_ptr<net::UdpSocket> other;
  loop->Call([&] { other = net::UdpSocket::Open(*loop, {*net::Ip::Parse("127.0.0.2")}, {}).Take(); });
  const std::int64_t port = other->Local().Port;
  const std::string refusal = fmt::format("can't bind 127.0.0.2:{} (udp): address already in use", port);
  const auto moved = [&](std::int64_t id, const char* listen) {
    return edited(id, [&](Inbound& inbound) {
      inbound.Listen = listen;
      inbound.Protocol = "amneziawg";
      inbound.Settings = {"{}"};
    });
  };
  Inbound onTcp = vless(port);
  onTcp.Listen = "127.0.0.2";
  const std::int64_t id = added(onTcp).Id;
  // Number and address stay the same here. The change of protocol alone moves the inbound to UDP,
  // where the port is taken.
  EXPECT_EQ(moved(id, "127.0.0.2").error().Text, refusal) << "from TCP to UDP";
  EXPECT_TRUE(moved(id, "127.0.0.1"));
  // This time the protocol stays and only the address changes, so the check must not depend on the
  // port number alone.
  EXPECT_EQ(moved(id, "127.0.0.2").error().Text, refusal) << "from another address";
  loop->Call([&] { other.reset(); });
}

TEST_P(InboundsTest, OfMtprotoListenOnAnAddress) {
  const auto on = [](const char* listen) {
    return Inbound{.Enable = true,
                   .Listen = listen,
                   .Port = test::FreePort(),
                   .Protocol = "mtproto",
                   .Settings = {"{}"}};
  };
  EXPECT_EQ(added(on(" 127.0.0.1 ")).Listen, "127.0.0.1");
  EXPECT_EQ(Inbounds().AddInbound(on("localhost"), Sender::Panel).error().Text,
            "listen \"localhost\" is not a bindable IP");
  EXPECT_EQ(Inbounds().AddInbound(on("192.0.2.77"), Sender::Panel).error().Text,
            "listen \"192.0.2.77\" is not usable on this host");
}

TEST_P(InboundsTest, AreSwitchedOnWhereTheirPortIsFree) {
  const std::int64_t id = added(vless(443)).Id;
  Calls();
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, true));
  EXPECT_THAT(Calls(), IsEmpty()) << "it is on";
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, false));
  // Moves the disabled inbound to a port of the panel behind its back. Switching it on has to
  // check the port again, as it may have been taken in the meantime.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 62789"));
  EXPECT_THAT(Inbounds().SetInboundEnable(id, true).error().Text, HasSubstr("already used by inbound 'api'"));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 443"));
  Calls();
  Router.Answer = [](const std::string& call) -> Result<void> {
    // The answer of a core that doesn't know the tag. The inbound is removed before it is added,
    // in case the core still has it, and this error means that there was nothing to remove.
    if (call.contains("DelInbound")) return Fail("not enough information for making a decision");
    return {};
  };
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, true));
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound in-443-tcp", "local: AddInbound in-443-tcp"));
  EXPECT_EQ(Restarts(), 0) << "the core didn't have it";
  Router.Answer = [](const auto&) { return Fail("broken"); };
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, false));
  // With any other error the core may still serve the disabled inbound, so it has to restart.
  EXPECT_EQ(Restarts(), 1);
}

// A new inbound of a node is stored and the node marked, but no server is called. The tag gets the
// number of the node in front, which keeps it apart from a local one with the same port, and is
// added to the tags selected for the node.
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
  // Puts a fallback into the settings alone. Setting an empty list has to remove it there as well,
  // even though the table has none to delete.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?",
                                 std::string(R"({"clients":[],"fallbacks":[{"dest":"80"}]})")));
  ASSERT_TRUE(Inbounds().SetFallbacks(stored.Id, {}));
  EXPECT_TRUE(IsDirty(node));
  EXPECT_THAT(StoredInbound(stored.Id).Settings.Text, testing::Not(HasSubstr("fallbacks")))
      << "they would come back from the node";
}

// The node can't be reached, yet each operation succeeds here. What it missed is kept for later: a
// reset of all traffic as a pending row and the deletion as a dirty mark.
TEST_P(InboundsTest, OfNodesAreSwitchedResetAndDeletedAtOnce) {
  const std::int64_t node = AddNode();
  const std::int64_t id =
      AddInbound({.UserId = 1, .Up = 5, .Protocol = "vless", .Tag = "web", .NodeID = node});
  Router.Answer = [](const auto&) { return Fail("no route"); };
  ASSERT_TRUE(Inbounds().SetInboundEnable(id, false));
  ASSERT_TRUE(Inbounds().ResetInboundTraffic(id));
  // The sum is 0 only if both are: the traffic is gone, and the reset of a single inbound doesn't
  // note its time, unlike the reset of all below.
  EXPECT_EQ(StoredInbound(id).Up + StoredInbound(id).LastTrafficResetTime, 0);
  // The reset of one inbound is handed to the hook, which is why the calls below don't contain it.
  EXPECT_EQ(resetOn_, std::vector{node});
  ASSERT_TRUE(Inbounds().ResetAllTraffics());
  EXPECT_EQ(Database().Query<std::int64_t>("SELECT inbound_id FROM node_pending_inbound_resets"),
            std::vector{id})
      << "the node has yet to make it";
  EXPECT_EQ(StoredInbound(id).LastTrafficResetTime, Now);
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
  EXPECT_EQ(Inbounds().DelInbounds({id}).Deleted, 1);
  EXPECT_THAT(Calls(),
              ElementsAre("node 1: UpdateInbound web", "node 1: ResetAllTraffics", "node 1: DelInbound web"));
  EXPECT_TRUE(IsDirty(node));
  EXPECT_EQ(Restarts(), 2) << "one for each reset, none for the switch and the deletion";
  EXPECT_TRUE(Inbounds().ResetInboundTraffic(id).error().Is(db::NotFound));
}

TEST_P(InboundsTest, LoseNoClientThatJoinsDuringAnEdit) {
  const std::int64_t id = added(vless(443)).Id;
  constexpr int rounds = 20;
  // Clients join in one thread while the other saves forms with an empty client list. If an edit
  // wrote back a state that it had read before a client joined, fewer than 20 would be left.
  std::thread joining([&] {
    for (int i = 0; i < rounds; ++i) EXPECT_TRUE(Add(id, {Named(std::to_string(i))}));
  });
  for (int i = 0; i < rounds; ++i) {
    Inbound edit = vless(1000 + i);
    edit.Id = id;
    EXPECT_TRUE(Inbounds().UpdateInbound(edit, Sender::Panel));
  }
  joining.join();
  EXPECT_EQ(EmailsOn(id).size(), rounds);
  // The last edit has i = 19, so the port has to be 1019. The clients that joined must not have
  // put an older one back.
  EXPECT_EQ(StoredInbound(id).Port, 1000 + rounds - 1);
}

TEST_ON_BOTH_ENGINES(InboundsTest);

}  // namespace
