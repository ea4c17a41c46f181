/*
 * Runs the operations that change many clients at once and checks both what they report and what
 * they store. The tests share a pattern: one client or inbound is made to fail, often by breaking
 * its settings with SQL, and the others must still get their change. A client who cannot be
 * changed on one inbound is mostly left alone everywhere, so settings, record and traffic row keep
 * agreeing. Results are compared as text made by summary, calls to the core and nodes through the
 * recording router.
 */
#include "changes/clients/bulk.h"

#include <thread>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "changes/changes_fixture.h"
#include "db/record.h"
#include "store/directory/rows.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr UnixMs day = 86'400'000;

class BulkTest : public test::ChangesTest {
 protected:
  changes::BulkClients& bulk() { return Changes().BulkClients; }

  ClientTraffic traffic(const std::string& email) {
    // A missing row comes back as an empty one, so an empty Email means that there is no traffic
    // row. Likewise, an Id of 0 from record means no client.
    return db::First<ClientTraffic>(Database(), "WHERE email = ?", email).value_or(ClientTraffic());
  }
  ClientRecord record(const std::string& email) {
    return store::GetRecordByEmail(Database(), email).value_or(ClientRecord());
  }
  std::string adjust(const std::vector<std::string>& emails, const changes::BulkAdjustment& adjustment) {
    const auto result = bulk().BulkAdjust(emails, adjustment);
    // Tells two kinds of refusal apart: text that starts with a count lists skipped clients, while
    // text without one is the error of a call refused as a whole.
    return result ? summary(result->Adjusted, result->Skipped) : result.error().Text;
  }
  static std::string summary(std::int64_t count, const std::vector<changes::SkippedClient>& skipped) {
    std::string text = std::to_string(count);
    // One changed and bob skipped gives "1; bob: reason". Skipped clients keep the order of the
    // result, so tests also fix that order.
    for (const auto& client : skipped) text += fmt::format("; {}: {}", client.Email, client.Reason);
    return text;
  }
};

// Works on its own copy, so a client can be altered within an initializer list.
Client with(Client client, const std::function<void(Client&)>& change) {
  change(client);
  return client;
}

TEST_P(BulkTest, NewClientsJoinEachInboundInOneWrite) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("old")});
  const auto ssh = AddInbound({.Protocol = "trojan"});
  std::vector<std::size_t> created;
  // The second payload has spaces around its email and names ssh twice, and bob still joins once.
  // ANN and eve collide with ann, who is created in this same call and not yet in the database
  // when it begins. Inbound 9 does not exist, which keeps "gone" away from web as well.
  const auto result = bulk().BulkCreate(
      Changes().ClientLocks.LockAllClients(),
      {
          {.Client = Named("ann"), .InboundIds = {web, ssh}, .LimitHwid = 2},
          {.Client = {.Email = " bob "}, .InboundIds = {ssh, ssh}},
          {.Client = {.Email = "  "}, .InboundIds = {web}},
          {.Client = Named("ANN"), .InboundIds = {web}},
          {.Client = with(Named("eve"), [](Client& eve) { eve.SubID = "sub-ann"; }), .InboundIds = {web}},
          {.Client = {.Email = "old"}, .InboundIds = {ssh}},
          {.Client = {.Email = "old", .SubID = "sub-old"}, .InboundIds = {ssh}},
          {.Client = Named("lost")},
          {.Client = Named("gone"), .InboundIds = {web, 9}},
      },
      created);
  ASSERT_TRUE(result) << result.error().Text;
  EXPECT_EQ(
      summary(result->Created, result->Skipped),
      "2; (missing email): client email is required; ANN: email already in use: ANN; "
      "eve: subId already in use: sub-ann; old: email already in use: old; old: email already in use: old; "
      "lost: at least one inbound is required; gone: record not found");
  // Positions in the list of payloads, not ids, so a caller can match results to what he sent.
  EXPECT_THAT(created, ElementsAre(0, 1));
  EXPECT_THAT(EmailsOn(web), ElementsAre("old", "ann"));
  EXPECT_THAT(EmailsOn(ssh), ElementsAre("ann", "bob"));
  EXPECT_EQ(record("ann").LimitHwid, 2);

  // The last payload about old, now alone. With his SubID it means the existing client, who joins
  // another inbound; above, it came after another entry with the same email and was refused.
  const auto again =
      bulk().BulkCreate({{.Client = {.Email = "old", .SubID = "sub-old"}, .InboundIds = {ssh}}});
  EXPECT_EQ(again->Created, 1);
  // The payload had no password, and the one he already had is kept rather than a new one made.
  EXPECT_EQ(StoredClient(ssh, "old").Password, "password of old");
}

TEST_P(BulkTest, AnUnusableKeyStopsNobodyElseAndNoImport) {
  const auto modern =
      AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-128-gcm"})"}});
  // The method wants 16 bytes in base64, which "short" is not. Bob brings no password and gets a
  // fitting one.
  const std::vector<ClientCreatePayload> payloads{
      {.Client = {.Password = "short", .Email = "ann"}, .InboundIds = {modern}},
      {.Client = {.Email = "bob"}, .InboundIds = {modern}}};
  const auto created = bulk().BulkCreate(payloads).value();
  EXPECT_EQ(
      summary(created.Created, created.Skipped),
      "1; ann: shadowsocks client password: 2022-blake3-aes-128-gcm needs a 16-byte key, base64 encoded");
  // The very payload that was refused above is taken by an import.
  const auto imported = Changes().ClientTransfer.ImportClients({ExportedClient{payloads.front()}}).value();
  EXPECT_EQ(summary(imported.Created, imported.Skipped), "1");
}

TEST_P(BulkTest, AnEmailThatIsTakenStopsNobodyElse) {
  // An email outside ASCII must be recognized as taken like any other, and the refusal must quote
  // it unharmed.
  AddInbound({.Protocol = "vless"}, {Named("Иван")});
  const auto ssh = AddInbound({.Protocol = "trojan"});
  const auto result = bulk()
                          .BulkCreate({{.Client = {.Email = "Иван"}, .InboundIds = {ssh}},
                                       {.Client = Named("ann"), .InboundIds = {ssh}}})
                          .value();
  EXPECT_EQ(summary(result.Created, result.Skipped), "1; Иван: email already in use: Иван");
}

TEST_P(BulkTest, AClientThatIsDeletedMeanwhileStopsNobodyElse) {
  const auto quota = [](Client& client) { client.TotalGB = 100; };
  AddInbound({.Protocol = "tuic"}, {with(Named("ann"), quota), with(Named("bob"), quota)});
  // The router is called in the middle of the adjustment, which makes it the place to delete bob
  // between its steps.
  Router.Answer = [&](const std::string&) -> Result<void> {
    TRY(Database().Execute("DELETE FROM clients WHERE email = 'bob'"));
    return {};
  };
  ASSERT_TRUE(bulk().BulkAdjust({"ann", "bob"}, {.AddBytes = 50, .LimitHwid = 2}));
  // Shows that the deletion did happen, without which the test would prove nothing.
  EXPECT_EQ(record("bob").Id, 0);
  EXPECT_EQ(traffic("ann").Total, 150);
  EXPECT_EQ(record("ann").LimitHwid, 2);
}

TEST_P(BulkTest, AttachingTellsWhoWasThere) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  const auto ssh = AddInbound({.Protocol = "trojan"}, {Named("bob")});
  // Empty and repeated emails drop out, as does the second ssh. Going by inbounds in the given
  // order, ssh takes ann and has bob, then web has both, hence bob, ann, bob.
  const auto result = bulk().BulkAttach({"ann", "ANN", "", "bob", "eve"}, {ssh, 9, web, ssh}).value();
  EXPECT_THAT(result.Attached, ElementsAre("ann"));
  EXPECT_THAT(result.Skipped, ElementsAre("bob", "ann", "bob"));
  EXPECT_THAT(result.Errors, ElementsAre("eve: record not found", "inbound 9: record not found"));
  EXPECT_THAT(bulk().BulkAttach({"eve"}, {web})->Errors, ElementsAre("eve: record not found"));
  // Empty lists are written as null, not as [].
  EXPECT_EQ(ToJson(bulk().BulkAttach({}, {web}).value()).Text,
            R"({"attached":null,"skipped":null,"errors":null})");
}

TEST_P(BulkTest, AttachingTellsWhoHasComeAlthoughAnInboundRefusesAnother) {
  const std::string bob(256, 'b');  // longer than TUIC takes
  AddInbound({.Protocol = "trojan"}, {Named("ann"), Named(bob), Named("eve")});
  const auto web = AddInbound({.Protocol = "vless"}, {Named("eve")});
  const auto fast = AddInbound({.Protocol = "tuic"});
  const auto result = bulk().BulkAttach({"ann", bob, "eve"}, {web, fast}).value();
  // An email stands here once for each inbound joined: ann came to both, bob to web alone, and eve
  // to the TUIC inbound alone.
  EXPECT_THAT(result.Attached, UnorderedElementsAre("ann", bob, "ann", "eve"));
  EXPECT_THAT(result.Skipped, ElementsAre("eve"));
  EXPECT_THAT(result.Errors, ElementsAre(testing::StartsWith(bob + " -> inbound 3: ")));
  // The email that is too long is refused by itself; the others still join the inbound that
  // refused it.
  EXPECT_THAT(EmailsOn(fast), ElementsAre("ann", "eve"));
}

TEST_P(BulkTest, DetachingLeavesClientsAndTraffic) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob"), Named("eve")});
  const auto ssh = AddInbound({.Protocol = "trojan"}, {Named("bob")});
  const auto mail = AddInbound({.Protocol = "vmess"}, {Named("eve")});
  // Makes the settings unreadable, so bob cannot leave ssh. He then stays on web too, although
  // that inbound could let him go.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE id = ?", ssh));
  const auto result = bulk().BulkDetach({"eve", "bob", "ann", "lost"}, {web, ssh}).value();
  EXPECT_THAT(result.Detached, ElementsAre("eve", "ann"));
  EXPECT_THAT(result.Errors, ElementsAre(testing::StartsWith("bob: "), "lost: client not found"));
  EXPECT_THAT(EmailsOn(web), ElementsAre("bob"));
  // Without an inbound ann still has her traffic row, so attaching her again does not start from
  // zero.
  EXPECT_EQ(traffic("ann").Email, "ann");
  // Someone who was not on the inbound is skipped, which is no error.
  EXPECT_THAT(bulk().BulkDetach({"ann", "eve"}, {mail})->Skipped, ElementsAre("ann"));
}

TEST_P(BulkTest, SwitchesClientsWhereverTheyAre) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  const auto tunnel = AddInbound({.Protocol = "wireguard"}, {});
  ASSERT_TRUE(Changes().Directory.AttachByEmail("bob", {tunnel}));
  // Reading the calls also clears them, so those of the attaching do not show up below.
  Calls();
  // Bob is named twice and is on two inbounds, but counts as one changed client.
  auto result = bulk().BulkSetEnable({"ann", "bob", "bob", "eve"}, false).value();
  EXPECT_EQ(summary(result.Changed, result.Skipped), "2; eve: client not found");
  EXPECT_FALSE(StoredClient(web, "ann").Enable);
  EXPECT_FALSE(StoredClient(tunnel, "bob").Enable);
  EXPECT_FALSE(traffic("bob").Enable);
  EXPECT_FALSE(record("bob").Enable);
  EXPECT_THAT(Calls(),
              UnorderedElementsAre("local: RemoveAccount vless-1 ann", "local: RemoveAccount vless-1 bob",
                                   "local: RemoveAccount wireguard-2 bob"));
  // The accounts were changed in the running core, so it needs no restart.
  EXPECT_EQ(Restarts(), 0);

  result = bulk().BulkSetEnable({"bob"}, true).value();
  EXPECT_THAT(Calls(),
              UnorderedElementsAre("local: AddAccount vless-1 bob", "local: AddAccount wireguard-2 bob"));
  EXPECT_EQ(Restarts(), 0);
}

// Otherwise a master that repeats the entry's date would seem to be late.
TEST_P(BulkTest, AClientWhoIsSwitchedHasOneDateEverywhere) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  Now += 1500;
  ASSERT_TRUE(bulk().BulkSetEnable({"ann"}, false));
  // The clock moved by 1500 ms and the check allows 1000, so the date from before, at least 500 ms
  // too old, would fail.
  EXPECT_GE(record("ann").UpdatedAt, Now - 1000);
  EXPECT_EQ(record("ann").UpdatedAt, StoredClient(web, "ann").UpdatedAt);
}

// Otherwise what another panel has of him would count when he is on an inbound again.
TEST_P(BulkTest, WhatIsDecidedOfAClientWithoutInboundHasADate) {
  const auto web =
      AddInbound({.Protocol = "vless"}, {with(Named("ann"), [](Client& ann) { ann.TotalGB = 9; })});
  // From here on no inbound holds an entry of ann, and the decisions can leave their date in her
  // record alone.
  ASSERT_TRUE(Changes().Directory.DetachByEmailMany("ann", {web}));
  const std::function<bool()> decisions[] = {
      [&] { return bulk().BulkSetEnable({"ann"}, false).has_value(); },
      [&] { return bulk().BulkAdjust({"ann"}, {.AddBytes = 1}).has_value(); },
  };
  for (const auto& decide : decisions) {
    // Moved before each decision, so the date left by the first cannot pass for that of the
    // second.
    Now += 1500;
    ASSERT_TRUE(decide());
    EXPECT_GE(record("ann").UpdatedAt, Now - 1000);
  }
}

TEST_P(BulkTest, ANodeHearsOfEachPeerThatIsSwitchedOn) {
  AddInbound({.Protocol = "wireguard", .Tag = "far", .NodeID = AddNode()},
             {with(Named("ann"), [](Client& ann) { ann.Enable = false; })});
  ASSERT_TRUE(bulk().BulkSetEnable({"ann"}, true));
  // The order matters: the inbound is marked as pushed after the node has the client.
  EXPECT_THAT(Calls(), ElementsAre("node 1: UpdateClient far ann", "node 1: AdvancePushedInbound far"));
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(BulkTest, AnExceptionAfterTheWriteAsksForARestart) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  AddInbound({.Protocol = "vless"}, {Named("bob")});
  // Calls about bob throw instead of returning an error, at a time when the deletion is already
  // stored.
  Router.Answer = [](const std::string& call) -> Result<void> {
    if (call.ends_with("bob")) throw std::runtime_error("out of luck");
    return {};
  };
  const auto result = bulk().BulkDelete({"ann", "bob"}, false).value();
  // Both count as deleted, since the database has let them go. The restart makes up for the call
  // that failed.
  EXPECT_EQ(summary(result.Deleted, result.Skipped), "2");
  EXPECT_EQ(Restarts(), 1);
}

TEST_P(BulkTest, AClientThatAnInboundLacksIsReported) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  // The tables still say that ann is on the inbound while its settings have nobody, so the two
  // contradict each other.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{\"clients\": []}' WHERE id = ?", web));
  const auto result = bulk().BulkSetEnable({"ann"}, false).value();
  EXPECT_EQ(summary(result.Changed, result.Skipped), "0; ann: Client Not Found In Inbound");
  // The refusal must reach the traffic row too, or the places would disagree about whether she is
  // enabled.
  EXPECT_TRUE(traffic("ann").Enable);
  // For a deletion a missing entry is no obstacle, as there is nothing left to remove from the
  // inbound.
  EXPECT_EQ(bulk().BulkDelete({"ann"}, false)->Deleted, 1);
}

TEST_P(BulkTest, TheClientsOfAnInboundThatFailsChangeNowhereAndStopNobodyElse) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  const auto broken = AddInbound({.Protocol = "vmess"}, {Named("bob")});
  // Empty settings cannot be parsed. Bob is on this inbound and on web, ann on web alone, so web
  // has one client to change and one to leave.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '' WHERE id = ?", broken));
  const auto result = bulk().BulkSetEnable({"ann", "bob"}, false).value();
  EXPECT_EQ(summary(result.Changed, result.Skipped), "1; bob: inbound settings is empty\n");
  // All three places must have changed for ann, and for bob, in the next line, none.
  EXPECT_FALSE(StoredClient(web, "ann").Enable || record("ann").Enable || traffic("ann").Enable);
  EXPECT_TRUE(StoredClient(web, "bob").Enable && record("bob").Enable && traffic("bob").Enable);
}

TEST_P(BulkTest, AdjustsWhatCanBeAdjusted) {
  const auto client = [&](const char* email, UnixMs expiry, std::int64_t total) {
    return with(Named(email), [&](Client& client) {
      client.ExpiryTime = expiry;
      client.TotalGB = total;
    });
  };
  const auto web = AddInbound(
      {.Protocol = "vless"},
      {client("dated", Now + 10 * day, 100), client("delayed", -7 * day, 0), client("free", 0, 100)});
  // Whoever gets at least one part of the order counts as adjusted and is listed for the other
  // part: delayed gets the days and free the bytes. Zero means unlimited, and adding to it would
  // create a limit.
  EXPECT_EQ(adjust({"dated", "delayed", "free", "lost"}, {.AddDays = 3, .AddBytes = 50}),
            "3; delayed: unlimited traffic; free: unlimited expiry; lost: client not found");
  EXPECT_EQ(StoredClient(web, "dated").ExpiryTime, Now + 13 * day);
  // A delay is stored as a negative duration, so three days more make it smaller: -7 - 3 = -10
  // days.
  EXPECT_EQ(StoredClient(web, "delayed").ExpiryTime, -10 * day);
  EXPECT_EQ(traffic("free").Total, 150);
  EXPECT_EQ(record("free").TotalGB, 150);
  EXPECT_THAT(Calls(), IsEmpty()) << "the core knows no limits";

  // 150 plus INT64_MAX overflows, which must be noticed before adding.
  EXPECT_EQ(adjust({"free"}, {.AddBytes = INT64_MAX}), "0; free: addBytes is out of range");
  // -10 + 10 = 0 would turn the delay into no expiry at all. Nine days less leave -1 day, which is
  // fine.
  EXPECT_EQ(adjust({"delayed"}, {.AddDays = -10}), "0; delayed: reduction exceeds delay window");
  EXPECT_EQ(adjust({"delayed"}, {.AddDays = -9}), "1");
  EXPECT_EQ(adjust({"dated"}, {.AddDays = -30}), "1");  // into the past
  EXPECT_EQ(adjust({"dated"}, {.AddDays = 99'999'999}), "0; dated: addDays is out of range");
  // The end would fall below zero, where a value means a delay and not a date.
  EXPECT_EQ(adjust({"dated"}, {.AddDays = -100'000}), "0; dated: reduction exceeds remaining time");
  // 150 - 150 = 0 would make the traffic unlimited instead of used up.
  EXPECT_EQ(adjust({"free"}, {.AddBytes = -150}), "0; free: reduction exceeds remaining quota");
  // From here on the order itself is at fault, so nobody is looked at and the text has no count.
  EXPECT_EQ(adjust({"free"}, {}), "no adjustment specified\n");
  EXPECT_EQ(adjust({"free"}, {.AddDays = 1, .Flow = "XTLS-RPRX-VISION"}),
            "client flow \"XTLS-RPRX-VISION\" is unknown");
  EXPECT_EQ(adjust({"free"}, {.AdTag = "x"}), "mtproto client ad tag must be 32 hex characters\n");
  // With nobody to adjust, the same bad tag is not even checked.
  EXPECT_EQ(adjust({}, {.AdTag = "x"}), "0");
  // This many days overflow when turned into milliseconds, which is wrong for everybody. The
  // 99'999'999 above still fit and are refused per client, once added to his date.
  EXPECT_EQ(adjust({"free"}, {.AddDays = std::numeric_limits<std::int64_t>::max()}),
            "addDays is out of range\n");
}

// Whoever repeats an order needs to know what is still missing.
TEST_P(BulkTest, WhoeverIsSkippedIsToldWhyAndWhetherHeGotTheRest) {
  const auto client = [&](const char* email, UnixMs expiry, std::int64_t total) {
    return with(Named(email), [&](Client& client) {
      client.ExpiryTime = expiry;
      client.TotalGB = total;
    });
  };
  const UnixMs soon = Now + day;
  AddInbound({.Protocol = "vless"}, {client("dated", soon, 0), client("free", 0, 0),
                                     client("torn", soon, 100), client("stuck", soon, 100)});
  const auto torn = AddInbound({.Protocol = "trojan"}, {client("torn", soon, 100)});
  const auto broken = AddInbound({.Protocol = "vmess"}, {client("stuck", soon, 100)});
  // Torn is missing from one of his two inbounds, while stuck has one whose settings cannot be
  // read. The first can be adjusted on the other inbound, the second nowhere.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{\"clients\": []}' WHERE id = ?", torn));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '' WHERE id = ?", broken));

  const auto skipped = [&](const std::string& email, const changes::BulkAdjustment& adjustment) {
    std::vector<std::string> told;
    // Writes each skip as its field and rule, for example "totalGB unlimited", followed by a note
    // if the client was changed all the same.
    for (const auto& one : bulk().BulkAdjust({email}, adjustment).value().Skipped)
      told.push_back(
          fmt::format("{} {}{}", one.Fault.Field, one.Fault.Rule, one.Changed ? ", got the rest" : ""));
    return told;
  };
  const changes::BulkAdjustment order{.AddDays = 30, .AddBytes = 50};
  // He has an end but no quota, so the days are added and only the bytes are refused.
  EXPECT_THAT(skipped("dated", order), ElementsAre("totalGB unlimited, got the rest"));
  EXPECT_THAT(skipped("free", order), ElementsAre("expiryTime unlimited", "totalGB unlimited"));
  EXPECT_THAT(skipped("lost", order), ElementsAre("email unknown"));
  EXPECT_THAT(skipped("torn", order), ElementsAre("inboundIds refused, got the rest"));
  EXPECT_THAT(skipped("stuck", order), ElementsAre("inboundIds refused"));
  EXPECT_EQ(record("dated").ExpiryTime, soon + 30 * day);
  EXPECT_EQ(record("torn").ExpiryTime, soon + 30 * day);
  // What he is told matches what is stored: without "got the rest" his date has not moved.
  EXPECT_EQ(record("stuck").ExpiryTime, soon);
  // Two parts fail, and both skips say that he got the rest, which is the device limit.
  EXPECT_THAT(skipped("free", {.AddDays = 30, .Flow = "xtls-rprx-vision", .LimitHwid = 2}),
              ElementsAre("expiryTime unlimited, got the rest", "flow unsupported, got the rest"));
}

TEST_P(BulkTest, AClientWithoutInboundIsAdjustedInAllItsRows) {
  const auto web = AddInbound({.Protocol = "vless"}, {with(Named("ann"), [&](Client& ann) {
                                ann.ExpiryTime = Now;
                                ann.TotalGB = 100;
                              })});
  // Off every inbound, ann has only her record and her traffic row, and both must follow without
  // any settings to take the values from.
  ASSERT_TRUE(bulk().BulkDetach({"ann"}, {web}));
  EXPECT_EQ(adjust({"ann"}, {.AddDays = 1}), "1");
  EXPECT_EQ(adjust({"ann"}, {.AddBytes = 5}), "1");
  EXPECT_EQ(std::pair(record("ann").ExpiryTime, record("ann").TotalGB), std::pair(Now + day, 105L));
  EXPECT_EQ(std::pair(traffic("ann").ExpiryTime, traffic("ann").Total), std::pair(Now + day, 105L));
}

TEST_P(BulkTest, FlowAndAdTagNeedAnInboundThatTakesThem) {
  // Ann is on an inbound for the flow and on one for the tag, and bob on one that takes neither.
  // He gets a skip for each, and the count is ann's.
  const auto web = AddInbound(
      {.Protocol = "vless", .StreamSettings = {R"({"network":"tcp","security":"reality"})"}}, {Named("ann")});
  const auto chat =
      AddInbound({.Protocol = "mtproto"}, {with(Named("ann"), [](Client& client) { client.Secret = "ee"; })});
  AddInbound({.Protocol = "trojan"}, {Named("ann"), Named("bob")});
  const std::string tag(32, 'A');
  EXPECT_EQ(adjust({"ann", "bob"}, {.Flow = "xtls-rprx-vision", .AdTag = tag}),
            "1; bob: flow not supported on inbound; bob: adTag not supported on inbound");
  EXPECT_EQ(StoredClient(web, "ann").Flow, "xtls-rprx-vision");
  // The tag is stored in lower case, in the inbound's settings and in the record alike.
  EXPECT_EQ(StoredClient(chat, "ann").AdTag, std::string(32, 'a'));
  EXPECT_EQ(record("ann").AdTag, std::string(32, 'a'));
  EXPECT_EQ(Restarts(), 0);
  // The flow belongs to the account in the core, which is replaced by removing and adding it. The
  // MTProto inbound is applied as a whole server, and trojan, where nothing changed, gets no call.
  EXPECT_THAT(Calls(), UnorderedElementsAre("local: RemoveAccount vless-1 ann",
                                            "local: AddAccount vless-1 ann", "local: ApplyLocalServer 2"));

  // "none" clears the value, as an empty string would mean that nothing is asked for.
  EXPECT_EQ(adjust({"ann"}, {.Flow = "none", .AdTag = "none"}), "1");
  EXPECT_EQ(StoredClient(web, "ann").Flow, "");
  EXPECT_EQ(record("ann").AdTag, "");
  EXPECT_EQ(adjust({"bob"}, {.LimitHwid = -3}), "1");
  // A negative limit is stored as 0.
  EXPECT_EQ(record("bob").LimitHwid, 0);
}

TEST_P(BulkTest, ClientsGetTheNewDomainOfTheirInboundWithTheirOldKeys) {
  // A secret is "ee", 32 hex digits of key and the domain in hex. Each client here gets a key of
  // one repeated digit, so the test can see that the key stays while the domain behind it changes.
  const auto secret = [](const std::string& digit, const std::string& domain) {
    return "ee" + std::string(32, digit[0]) + HexEncode(domain);
  };
  const auto chat =
      AddInbound({.Protocol = "mtproto", .Settings = {R"({"fakeTlsDomain":"new.example"})"}},
                 {with(Named("ann"), [&](Client& ann) { ann.Secret = secret("1", "old.example"); }),
                  with(Named("bob"), [&](Client& bob) { bob.Secret = secret("2", "new.example"); })});
  // The same ann with the same old secret. She has one secret everywhere, so the new domain must
  // reach this inbound too.
  const auto other = AddInbound({.Protocol = "mtproto"}, {StoredClient(chat, "ann")});
  const auto web = AddInbound({.Protocol = "vless"}, {Named("carl")});
  Now += 5;
  EXPECT_TRUE(bulk().GiveDomain(chat));
  Now += 5;
  EXPECT_TRUE(bulk().GiveDomain(chat)) << "again, which cuts off nobody";
  // The date of a link tells when its client was cut off. Ann's became now + 5 in the first call,
  // and the second, at now + 10, found her up to date and left it. Bob had the domain from the
  // start.
  const auto cutOff = Database().Query<std::string>(
      "SELECT email FROM clients JOIN client_inbounds link ON client_id = clients.id "
      "WHERE inbound_id = ? AND link.created_at = ?",
      chat, Now - 5);
  EXPECT_EQ(cutOff, std::vector<std::string>{"ann"});
  for (const auto inbound : {chat, other})
    EXPECT_EQ(StoredClient(inbound, "ann").Secret, secret("1", "new.example"));
  EXPECT_EQ(record("ann").Secret, secret("1", "new.example"));
  EXPECT_EQ(StoredClient(chat, "bob").Secret, secret("2", "new.example"));
  // Two calls in all, both from the first round: one for each inbound that has ann.
  EXPECT_THAT(Calls(), UnorderedElementsAre("local: ApplyLocalServer 1", "local: ApplyLocalServer 2"));
  // A VLESS inbound has no such domain to give.
  EXPECT_FALSE(bulk().GiveDomain(web));
}

TEST_P(BulkTest, DeletesThoseWhomEveryInboundLetsGo) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob"), Named("eve")});
  const auto broken = AddInbound({.Protocol = "vmess"}, {Named("eve")});
  // Eve cannot be removed from this inbound, so she must also stay on web and keep her record.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '' WHERE id = ?", broken));
  const auto result = bulk().BulkDelete({"ann", "eve", "lost"}, false).value();
  EXPECT_EQ(summary(result.Deleted, result.Skipped),
            "1; eve: inbound settings is empty\n; lost: client not found");
  EXPECT_THAT(EmailsOn(web), ElementsAre("bob", "eve"));
  EXPECT_EQ(record("ann").Id, 0);
  EXPECT_EQ(traffic("ann").Email, "");
  EXPECT_NE(record("eve").Id, 0);
  // Ann is buried so that a late report does not revive her. Eve is not, as a tombstone would
  // strip a client who still exists.
  EXPECT_TRUE(IsBuried("ann"));
  EXPECT_FALSE(IsBuried("eve"));
  // The second argument keeps the traffic row, which went away with ann above.
  EXPECT_EQ(bulk().BulkDelete({"bob"}, true)->Deleted, 1);
  EXPECT_EQ(traffic("bob").Email, "bob");
}

TEST_P(BulkTest, ClientsWhoHaveRenewalsLeftAreNotOver) {
  const auto ended = [&](const char* email, std::int64_t reset, std::int64_t most = 0) {
    return with(Named(email), [&](Client& client) {
      client.ExpiryTime = Now;
      client.Reset = reset;
      client.ResetMax = most;
    });
  };
  // All but eve have ended. Ann has no renewal, and joe has used 2 of 2, so these two go. Zoe has
  // used 2 of 3, and for bob a maximum of 0 sets no bound.
  const auto web = AddInbound({.Protocol = "vless"}, {ended("ann", 0), ended("bob", 30), Named("eve"),
                                                      ended("joe", 30, 2), ended("zoe", 30, 3)});
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET reset_count = 2"));
  EXPECT_EQ(bulk().DelDepleted().value(), 2);
  EXPECT_THAT(EmailsOn(web), ElementsAre("bob", "eve", "zoe"));
}

TEST_P(BulkTest, AClientThatIsBeingExtendedIsNotDeletedAsOver) {
  // The node is what makes the adjustment ask whether it is reachable, which gives the test its
  // moment to step in. Ann is over at this point, and a cleaner that looked now would choose her.
  AddInbound({.Protocol = "vless", .NodeID = AddNode()},
             {with(Named("ann"), [&](Client& ann) { ann.ExpiryTime = Now; })});
  std::jthread cleaner;
  std::atomic<bool> isStarted = false;
  Router.IsReachable = [&](auto) {  // the adjustment has its locks, and has yet to write
    // Starts one cleaner at the first question and none later, whoever asks again.
    if (!isStarted.exchange(true))
      cleaner = std::jthread([&] { EXPECT_EQ(bulk().DelDepleted().value(), 0); });
    return true;
  };
  EXPECT_EQ(adjust({"ann"}, {.AddDays = 1}), "1");
  // Her record is read after the cleaner is done, or the check could pass before the deletion.
  cleaner.join();
  EXPECT_EQ(record("ann").ExpiryTime, Now + day);
}

TEST_ON_BOTH_ENGINES(BulkTest);

}  // namespace
