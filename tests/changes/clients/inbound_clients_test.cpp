/*
 * Adds, edits, renames and removes clients on single inbounds and checks the three places that
 * must agree: the inbound's settings, the tables for records and traffic, and the core or node
 * that is told. Most tests change clients through the fixture and then compare the stored state
 * with the calls the fake router has recorded. Calls() and Restarts() empty what they return, so
 * their place between two steps matters. The last two tests make single statements fail and let
 * many threads work at once.
 */
#include <set>
#include <thread>

#include <gmock/gmock.h>

#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "changes/changes_fixture.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class InboundClientsTest : public test::ChangesTest {
 protected:
  // Gives up bytes, quota and state, such as "0 7 on", or "none" if there is no row for the email.
  std::string traffic(const std::string& email) {
    const auto row = store::GetClientTrafficByEmail(Database(), email, Now).value();
    return row ? fmt::format("{} {} {}", row->Up, row->Total, row->Enable ? "on" : "off") : "none";
  }
  // Writes the usage straight into the row, past the charge, so no limit is applied.
  void use(const std::string& email, std::int64_t bytes) {
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = ? WHERE email = ?", bytes, email));
  }
  // Edits a copy of the stored client, so fields that the edit leaves alone are sent back with
  // their stored values. Tests of a form that lacks fields call Update themselves.
  Result<void> update(std::int64_t inbound, const std::string& email,
                      const std::function<void(Client&)>& edit) {
    return Update(inbound, email, [&](Client client) {
      edit(client);
      return client;
    });
  }
};

std::string textOf(const auto& result) { return result ? "" : result.error().Text; }

TEST_P(InboundClientsTest, NewClientsAreStoredAndTold) {
  // "fancy" is a key the panel doesn't know. It has to survive when the settings are written anew.
  const auto web =
      AddInbound({.Protocol = "vless", .Settings = {R"({"decryption":"none","fancy":1})"}}, {Named("ann")});
  Client bob = Named("bob");
  // A blank counts as no subscription id, so one of 16 characters is made up.
  bob.SubID = " ";
  bob.Flow = "xtls-rprx-vision";
  bob.TotalGB = 7;
  Client off = Named("off");
  off.Enable = false;
  // Ann is on the inbound already and the second bob repeats the first. Both are passed over
  // without an error, and only those really added are returned.
  EXPECT_THAT(Add(web, {bob, Named("ann"), off, bob}).value(), ElementsAre("bob", "off"));

  EXPECT_THAT(EmailsOn(web), ElementsAre("ann", "bob", "off"));
  EXPECT_NE(StoredInbound(web).Settings.Text.find(R"("fancy": 1)"), std::string::npos);
  const Client stored = StoredClient(web, "bob");
  EXPECT_EQ(stored.SubID.size(), 16u);
  EXPECT_EQ(stored.Flow, "");  // plain TCP can't carry it
  // Times are cut to whole seconds: 1,234,567 ms would be stored as 1,234,000.
  EXPECT_EQ(stored.CreatedAt, Now / 1000 * 1000);
  EXPECT_EQ(traffic("bob"), "0 7 on");
  EXPECT_EQ(store::GetRecordByEmail(Database(), "bob")->SubID, stored.SubID);

  // The client who is off is stored, but the core doesn't hear of him.
  EXPECT_THAT(Calls(), ElementsAre("local: AddAccount vless-1 bob"));
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(InboundClientsTest, AnInboundThatHasThemAllIsLeftAlone) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  // A dump of the whole database also catches a mere new timestamp, which a look at the clients
  // would miss.
  const auto before = test::Dump(Database());
  Client ann = Named("ann");
  // Emails are compared without regard to case, so this is the ann who is there.
  ann.Email = "ANN";
  EXPECT_THAT(Add(web, {ann}).value(), IsEmpty());
  // Removing an unknown or empty email succeeds and changes nothing.
  EXPECT_TRUE(Remove(web, {"bob", ""}));
  EXPECT_TRUE(update(web, "ann", [](Client&) {}));
  EXPECT_EQ(test::Dump(Database()), before);
  EXPECT_THAT(Calls(), IsEmpty());
}

TEST_P(InboundClientsTest, AnEmailBelongsToOnePerson) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto ssh = AddInbound({.Protocol = "trojan"}, {Named("bob")});
  Client other = Named("ann");
  // The subscription id tells persons apart: the same email with another id is somebody else,
  // while with the same id, as further down, ann may join a second inbound.
  other.SubID = "another";
  // One bad entry refuses the whole list. Eve is valid, but she isn't stored either.
  EXPECT_EQ(textOf(Add(ssh, {Named("eve"), other})), "Duplicate email: ann\n");
  EXPECT_EQ(textOf(Add(web, {other})), "Duplicate email: ann\n");
  // The comparison ignores case, and the message repeats the email as it was typed.
  EXPECT_EQ(textOf(update(ssh, "bob", [](Client& bob) { bob.Email = "Ann"; })), "Duplicate email: Ann\n");
  EXPECT_THAT(EmailsOn(ssh), ElementsAre("bob"));

  EXPECT_TRUE(Add(ssh, {Named("ann")}));
  EXPECT_THAT(InboundsOf("ann"), ElementsAre(web, ssh));
}

TEST_P(InboundClientsTest, AChangeKeepsWhatItDoesNotName) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  // Puts a key into ann's raw entry that the form below doesn't mention. The callback's true,
  // behind the comma, reports the entry as changed.
  ASSERT_TRUE(Edit(web, [](changes::ClientsEdit& edit) -> Result<void> {
    edit.Settings.ChangeClients([](json::object& client) { return client["level"] = 3, true; });
    return {};
  }));
  // Moves the clock on by five seconds, so the new UpdatedAt can't be mistaken for an earlier one.
  Now += 5000;
  ASSERT_TRUE(Update(web, "ANN", [&](const Client& stored) {
    EXPECT_EQ(stored.Email, "ann");
    Client form = Named("ann");
    // An empty id in the form means that it isn't named, so the stored one stays.
    form.SubID = "";
    form.Comment = "new";
    return form;
  }));
  const Client ann = StoredClient(web, "ann");
  EXPECT_EQ(ann.SubID, "sub-ann");
  EXPECT_EQ(ann.Comment, "new");
  EXPECT_EQ(ann.UpdatedAt, Now / 1000 * 1000);
  EXPECT_NE(ann.CreatedAt, 0);
  const std::string text = StoredInbound(web).Settings.Text;
  EXPECT_EQ(text.find(R"("level": 3)") == text.npos, false);
  // Unlike a removal, an update needs its client to exist.
  EXPECT_EQ(textOf(update(web, "eve", [](Client&) {})), "empty client ID\n");
}

TEST_P(InboundClientsTest, ARenamedClientKeepsItsTraffic) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  use("ann", 5);
  // The id shows that the record itself is renamed and not replaced by a new one.
  const auto id = store::GetRecordByEmail(Database(), "ann")->Id;
  ASSERT_TRUE(update(web, "ann", [](Client& client) { client.Email = "anna"; }));
  EXPECT_EQ(traffic("anna"), "5 0 on");
  EXPECT_EQ(traffic("ann"), "none");
  EXPECT_EQ(store::GetRecordByEmail(Database(), "anna")->Id, id);
  // The core has no rename here, so the old account goes before the new one comes.
  EXPECT_THAT(Calls(), ElementsAre("local: RemoveAccount vless-1 ann", "local: AddAccount vless-1 anna"));
}

TEST_P(InboundClientsTest, AClientIsNoOrphanWhileItIsBeingRenamed) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const auto ssh = AddInbound({.Protocol = "trojan"}, {Named("ann"), Named("bob")});
  const auto rename = [](Client& client) { client.Email = "anna"; };
  // Renames her on one inbound only. Until the other follows, its settings hold an email that the
  // rest of the database has already given up.
  ASSERT_TRUE(update(web, "ann", rename));
  // Saving the other inbound in between must neither stumble over the old email nor spoil it for
  // the second rename.
  ASSERT_TRUE(Add(ssh, {Named("eve")}));
  ASSERT_TRUE(Remove(ssh, {"bob"}));
  // The new email exists by now, on the first inbound. It is the same person, so it is no
  // duplicate.
  EXPECT_EQ(textOf(update(ssh, "ann", rename)), "");
  EXPECT_THAT(EmailsOn(ssh), ElementsAre("anna", "eve"));
}

// How the core takes it -----------------------------------------------------------------------------------

TEST_P(InboundClientsTest, AFailureOfTheCoreAsksForItsRestart) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  // The router's answer stands for the core's: only calls that end with bob fail.
  Router.Answer = [](const std::string& call) -> Result<void> {
    if (call.ends_with("bob")) return Fail("busy");
    return {};
  };
  ASSERT_TRUE(Add(web, {Named("bob"), Named("eve")}));
  // The failure for bob doesn't keep eve from being told. The restart then makes up for what he
  // missed.
  EXPECT_THAT(Calls(), ElementsAre("local: AddAccount vless-1 bob", "local: AddAccount vless-1 eve"));
  EXPECT_EQ(Restarts(), 1);

  // If the core doesn't know the account, the removal has already reached its aim, so no restart
  // is needed.
  Router.Answer = [](const std::string&) -> Result<void> { return Fail("User ann not found."); };
  ASSERT_TRUE(Remove(web, {"ann"}));
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(InboundClientsTest, TheCoreHearsNothingOfAnInboundThatIsOff) {
  const auto web = AddInbound({.Protocol = "vless"}, {Named("ann")});
  // Switched off in the table itself, so that the switch leaves no calls of its own to be counted.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ?", false));
  ASSERT_TRUE(Add(web, {Named("bob")}));
  ASSERT_TRUE(Remove(web, {"ann"}));
  EXPECT_THAT(Calls(), IsEmpty());
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(InboundClientsTest, ThePanelsOwnServersTakeTheInboundAsItIs) {
  const auto tuic = AddInbound({.Protocol = "tuic"}, {Named("ann")});
  ASSERT_TRUE(Add(tuic, {Named("bob")}));
  ASSERT_TRUE(update(tuic, "ann", [](Client& client) { client.Enable = false; }));
  ASSERT_TRUE(Remove(tuic, {"ann"}));
  // Adding, editing and removing give one call each, which applies the whole inbound with the id 1
  // instead of a single account.
  EXPECT_EQ(Calls(), std::vector<std::string>(3, "local: ApplyLocalServer 1"));
  EXPECT_EQ(Restarts(), 0);
}

// How nodes take it ---------------------------------------------------------------------------------------

TEST_P(InboundClientsTest, ANodeIsToldOfEachClientAndMarkedDirty) {
  const std::int64_t node = AddNode();
  const auto web = AddInbound({.Protocol = "vless", .Tag = "web", .NodeID = node}, {Named("ann")});
  ASSERT_TRUE(Add(web, {Named("bob"), Named("eve")}));
  ASSERT_TRUE(update(web, "bob", [](Client& client) { client.Email = "rob"; }));
  ASSERT_TRUE(Remove(web, {"ann"}));
  ASSERT_TRUE(Edit(web, [](changes::ClientsEdit& edit) {
    // With this flag the node is told to delete the client altogether. The plain removal before it
    // only detaches him from the inbound.
    edit.DeletesClients = true;
    return RemoveClients(edit, {"eve"});
  }));
  // Each change ends with one AdvancePushedInbound, however many clients it had: bob and eve share
  // theirs. A rename goes out as one call with both emails.
  EXPECT_THAT(Calls(), ElementsAre("node 1: AddClient web bob", "node 1: AddClient web eve",
                                   "node 1: AdvancePushedInbound web", "node 1: UpdateClient web bob rob",
                                   "node 1: AdvancePushedInbound web", "node 1: DetachClient web ann",
                                   "node 1: AdvancePushedInbound web", "node 1: DeleteClient eve",
                                   "node 1: AdvancePushedInbound web"));
  // The mark is set even though every call has succeeded.
  EXPECT_TRUE(IsDirty(node));
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(InboundClientsTest, WhatANodeDidNotHearItFetches) {
  const std::int64_t node = AddNode();
  const auto web = AddInbound({.Protocol = "vless", .Tag = "web", .NodeID = node});
  std::vector<Client> many;
  // 33 at once are too many to be told one by one. The node gets no call, not even the closing
  // one, and has to fetch them.
  for (int i = 0; i < 33; ++i) many.push_back(Named(fmt::format("c{}", i)));
  ASSERT_TRUE(Add(web, many));
  EXPECT_THAT(Calls(), IsEmpty());

  Client off = Named("off");
  // A node is told of clients who are off too, unlike the local core.
  off.Enable = false;
  ASSERT_TRUE(Add(web, {off, Named("bob")}));
  EXPECT_THAT(Calls(), ElementsAre("node 1: AddClient web off", "node 1: AddClient web bob",
                                   "node 1: AdvancePushedInbound web"));

  Router.Answer = [](const std::string&) -> Result<void> { return Fail("no route"); };
  ASSERT_TRUE(Remove(web, {"c1", "c2"}));
  // After the first failure the rest is dropped: no call for c2, and no AdvancePushedInbound that
  // would claim the node is up to date.
  EXPECT_THAT(Calls(), ElementsAre("node 1: DetachClient web c1"));

  Router.IsReachable = [](auto) { return false; };
  // Nobody tries to call a node out of reach. The removal is still stored, and the dirty mark
  // remains for later.
  ASSERT_TRUE(Remove(web, {"c3"}));
  EXPECT_THAT(Calls(), IsEmpty());
  EXPECT_TRUE(IsDirty(node));
}

// Tunnels -------------------------------------------------------------------------------------------------

TEST_P(InboundClientsTest, PeersGetKeysAndAddressesOfTheirOwn) {
  const auto first = AddInbound({.Protocol = "wireguard"});
  const auto second = AddInbound({.Protocol = "wireguard"});
  Client withSecret = Named("ann");
  // Only the pre-shared key is given. The key pair and the address have to be made for her.
  withSecret.PreSharedKey = GenerateWireguardKeypair().PrivateKey;
  ASSERT_TRUE(Add(first, {withSecret}));
  ASSERT_TRUE(Add(second, {Named("bob")}));
  const Client ann = StoredClient(first, "ann");
  const Client bob = StoredClient(second, "bob");
  ASSERT_EQ(ann.AllowedIPs.size(), 1u);
  // The two are on different inbounds, so addresses are kept distinct over both tunnels and not
  // just within one.
  EXPECT_NE(ann.AllowedIPs, bob.AllowedIPs);
  EXPECT_FALSE(ann.PublicKey.empty());

  Client thief = Named("eve");
  thief.AllowedIPs = ann.AllowedIPs;
  EXPECT_EQ(textOf(Add(second, {thief})),
            fmt::format("wireguard: allowedIPs entry {0} overlaps {0} used by a client on inbound "
                        "'wireguard-1' (#1)\n",
                        ann.AllowedIPs[0]));

  // This form names neither keys nor address. Stored ones must stay, or the device already set up
  // with them would lose its tunnel.
  ASSERT_TRUE(Update(first, "ann", [](const Client&) {
    Client form = Named("ann");
    form.Comment = "keys are kept";
    return form;
  }));
  EXPECT_EQ(StoredClient(first, "ann").PrivateKey, ann.PrivateKey);
  EXPECT_EQ(StoredClient(first, "ann").PreSharedKey, withSecret.PreSharedKey);
  EXPECT_EQ(StoredClient(first, "ann").AllowedIPs, ann.AllowedIPs);
}

TEST_P(InboundClientsTest, NoNodeUsesUpTheAddressesInTheTunnelsOfOthers) {
  Client greedy = Named("eve");
  // The two halves together cover every IPv4 address. If the node's tunnels counted for this
  // machine, ann could get none.
  greedy.AllowedIPs = {"0.0.0.0/1", "128.0.0.0/1"};
  AddInbound({.Protocol = "wireguard", .NodeID = AddNode()}, {greedy});
  EXPECT_EQ(textOf(Add(AddInbound({.Protocol = "wireguard"}), {Named("ann")})), "");
}

TEST_P(InboundClientsTest, AShadowsocksKeySuitsItsInbound) {
  const auto modern =
      AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"2022-blake3-aes-256-gcm"})"}});
  const auto plain = AddInbound({.Protocol = "shadowsocks", .Settings = {R"({"method":"aes-256-gcm"})"}});
  ASSERT_TRUE(Add(modern, {Named("ann")}));
  ASSERT_TRUE(Add(plain, {Named("ann")}));
  const std::string key = StoredClient(modern, "ann").Password;
  // This method needs a key of 32 bytes, which is 44 characters in Base64. The fixture's password
  // is none, so a key is made for this inbound, while the plain method keeps the password.
  EXPECT_EQ(key.size(), 44u);
  EXPECT_EQ(StoredClient(plain, "ann").Password, "password of ann");
  EXPECT_NE(StoredInbound(plain).Settings.Text.find(R"("method": "aes-256-gcm",)"), std::string::npos);

  // An unfit password isn't an error: the update succeeds and the stored key stays.
  ASSERT_TRUE(update(modern, "ann", [](Client& client) { client.Password = "short"; }));
  EXPECT_EQ(StoredClient(modern, "ann").Password, key);
}

// Under stress --------------------------------------------------------------------------------------------

TEST_P(InboundClientsTest, AStepThatFailsLeavesEveryTableAsItWas) {
  // The inbound is on a node, so a call that went out before the data was stored would be
  // recorded.
  const auto web = AddInbound({.Protocol = "vless", .NodeID = AddNode()}, {Named("ann"), Named("bob")});
  const auto add = [&](const char* email) { return Add(web, {Named(email)}).has_value(); };
  const auto rename = [&](const char* old, const char* email) {
    return update(web, old, [&](Client& client) { client.Email = email; }).has_value();
  };
  const struct {
    const char* Name;
    std::function<bool()> Do;
    std::function<bool()> Undo;
  } operations[] = {
      {"add", [&] { return add("eve"); }, [&] { return Remove(web, {"eve"}).has_value(); }},
      {"rename", [&] { return rename("ann", "anna"); }, [&] { return rename("anna", "ann"); }},
      {"remove", [&] { return Remove(web, {"bob"}).has_value(); }, [&] { return add("bob"); }},
  };
  for (const auto& operation : operations) {
    int failures = 0;
    // Lets statement 0 fail, then 1 and so on, until the operation ends before it gets to the
    // failing one. That last run leaves its change in place.
    for (int statement = 0;; ++statement) {
      const auto before = test::Dump(Database());
      FailAt(statement);
      const bool done = operation.Do();
      // Tells whether the failure was met at all, and lets the statements that follow work again.
      const bool hadFailure = FailNoMore();
      const auto calls = Calls();
      if (!hadFailure) {
        EXPECT_TRUE(done) << operation.Name;
        break;
      }
      // The operation got over the failed statement. It is undone, so the next round starts from
      // the same clients, and the calls of both are thrown away.
      if (done) {  // without that step
        ASSERT_TRUE(operation.Undo()) << operation.Name << statement;
        Calls();
        continue;
      }
      ++failures;
      // A refused operation must leave every table as it was and, as checked next, must not have
      // told the node.
      EXPECT_EQ(test::Dump(Database()), before) << operation.Name << " fails at statement " << statement;
      EXPECT_THAT(calls, IsEmpty()) << operation.Name;
    }
    // Guards the test itself: if the injected failures hardly ever hit, the loop would end early
    // and prove little.
    EXPECT_GT(failures, 8) << operation.Name;
  }
}

// Each has clients of its own, and all of them count on in one that they share.
TEST_P(InboundClientsTest, ManyThreadsLoseNothing) {
  constexpr int threadCount = 32;
  const std::vector inbounds{AddInbound({.Protocol = "vless"}), AddInbound({.Protocol = "trojan"}),
                             AddInbound({.Protocol = "wireguard"}), AddInbound({.Protocol = "wireguard"})};
  // Ann is on all four inbounds, so the threads compete for her entry in each.
  for (const auto inbound : inbounds) ASSERT_TRUE(Add(inbound, {Named("ann")}));
  // Each call leaves one more client on the inbound: two are added, one of them is renamed and the
  // other is removed.
  const auto work = [&](std::int64_t inbound, const std::string& name) {
    const std::string email = fmt::format("{}@{}", name, inbound);
    EXPECT_EQ(textOf(Add(inbound, {Named(email + "0"), Named(email + "x")})), "");
    EXPECT_EQ(textOf(update(inbound, email + "0", [&](Client& client) { client.Email = email; })), "");
    // The edit raises the value it is given, so a read outside the lock would lose counts, and the
    // total below would be under 32.
    EXPECT_EQ(textOf(update(inbound, "ann", [](Client& client) { ++client.LimitIP; })), "");
    EXPECT_EQ(textOf(Remove(inbound, {email + "x"})), "");
  };
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < threadCount; ++i)
      threads.emplace_back([&, i] {
        // Every thread starts one inbound further on, wrapping around: thread 1 takes 1, 2, 3, 0.
        // So different inbounds are busy at the same time.
        for (std::size_t step = 0; step < inbounds.size(); ++step)
          work(inbounds[(i + step) % inbounds.size()], std::to_string(i));
      });
  }

  // Replays the recorded calls into the accounts the core would have. The words of a call are
  // target, action, tag and email.
  std::map<std::string, std::set<std::string>> inCore;  // by tag
  for (const std::string& call : Calls()) {
    const std::vector<std::string> words = Split(call, ' ');
    std::set<std::string>& users = inCore[words[2]];
    // An account added twice or removed while absent fails here, so calls that went out in the
    // wrong order are noticed.
    EXPECT_TRUE(words[1] == "AddAccount" ? users.insert(words[3]).second : users.erase(words[3])) << call;
  }
  std::set<std::vector<std::string>> addresses;
  for (const auto inbound : inbounds) {
    const std::vector<std::string> emails = EmailsOn(inbound);
    // One client per thread and ann: 33.
    EXPECT_EQ(emails.size(), threadCount + 1);
    EXPECT_EQ(StoredClient(inbound, "ann").LimitIP, threadCount);
    EXPECT_THAT(inCore[StoredInbound(inbound).Tag], testing::UnorderedElementsAreArray(emails));
    EXPECT_THAT(store::ListForInbound(Database(), inbound).value(), testing::SizeIs(emails.size()));
    for (const std::string& email : emails)
      if (const auto own = StoredClient(inbound, email).AllowedIPs; !own.empty() && email != "ann") {
        // No address may be given twice, over both WireGuard inbounds together. Ann is left out,
        // as she is on both.
        EXPECT_TRUE(addresses.insert(own).second) << email;
      }
  }
  // Removed clients keep their traffic row, so each thread leaves two per inbound: 2 * 4 * 32 =
  // 256, and one for ann, who is counted once for all inbounds.
  EXPECT_EQ(store::CountClientTraffics(Database()).value(), 2 * inbounds.size() * threadCount + 1);
}

TEST_ON_BOTH_ENGINES(InboundClientsTest);

}  // namespace
