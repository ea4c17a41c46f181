/*
 * Checks the bookkeeping of who is on which inbound and whose connections have to be cut. Removing
 * or replacing users records leavers together with the port they came in by; TakeLeavers hands
 * that record over and empties it, and TakeReturned does the same for those who came back. The
 * tests lead one roster through such steps and compare the results as short texts. Most steps
 * build on what the one before left behind, so their order matters.
 */
#include "core/live/roster.h"

#include "core/core_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

json::object user(const std::string& email, const std::string& id) { return {{"email", email}, {"id", id}}; }

core::InboundConfig inbound(const std::string& tag, std::int64_t port, const json::array& users) {
  return {.Port = port, .Protocol = "vless", .Settings = {CompactJson({{"clients", users}})}, .Tag = tag};
}

// A leaver without a name stands for everybody on the inbound: "ann@1" is one user at port 1,
// "all@2" is all of port 2.
std::vector<std::string> written(const std::vector<core::Leaver>& leavers) {
  std::vector<std::string> lines;
  for (const core::Leaver& leaver : leavers)
    lines.push_back(fmt::format("{}@{}", leaver.Name.empty() ? "all" : leaver.Name, leaver.Door.Port));
  return lines;
}

class RosterTest : public testing::Test {
 protected:
  // Ann has the same id on both inbounds and bob is on the first alone; the tests about former
  // names depend on this difference.
  core::Roster roster{{.InboundConfigs = {inbound("in-1", 1, {user("ann", "A"), user("bob", "B")}),
                                          inbound("in-2", 2, {user("ann", "A")})}}};
};

TEST_F(RosterTest, WhoLeavesIsCutOffWhereHeWas) {
  roster.RemoveUser("in-1", "ann");
  // Removing somebody unknown records nothing, so no connections are looked for in vain.
  roster.RemoveUser("in-1", "never there");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("ann@1"));
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty());
  roster.RemoveInbound("in-2");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("all@2"));
}

TEST_F(RosterTest, UsersAreComparedByTheirCredentials) {
  // Anna has the credential of ann, so she is neither surplus nor missing in spite of her other
  // name. Bob's id is new, which makes him both: the old entry goes and the new one comes. Eve is
  // simply missing.
  const std::vector wanted{user("anna", "A"), user("bob", "new"), user("eve", "E")};
  const auto [surplus, missing] = roster.Compare("vless", "in-1", wanted);
  EXPECT_THAT(surplus, ElementsAre("bob"));
  EXPECT_THAT(missing, ElementsAre(wanted[1], wanted[2]));
  EXPECT_THAT(roster.Compare("vless", "in-3", wanted).Missing, IsEmpty()) << "there is no such inbound";
}

TEST_F(RosterTest, OnlyTheOneWhoOpenedItMayKeepAConnection) {
  // Leavers are taken after the user was added again, since only then is it known whether the same
  // person is back and may keep his connection.
  const auto replace = [&](const char* name, const json::object& by) {
    roster.RemoveUser("in-1", name);
    roster.AddUser("vless", "in-1", by);
    return written(roster.TakeLeavers());
  };
  EXPECT_THAT(replace("ann", user("ann", "A")), IsEmpty()) << "other limits";
  EXPECT_THAT(replace("ann", user("ann", "new")), ElementsAre("ann@1")) << "the old id may have leaked";
  // The credential B stays valid, but under another name, so traffic on the old connection would
  // still count for bob.
  EXPECT_THAT(replace("bob", user("eve", "B")), ElementsAre("bob@1")) << "he would surf for nobody";
}

TEST_F(RosterTest, WhoComesBackWithHisCredentialIsReadmittedAndMayHaveHisName) {
  const auto formerName = [&](const char* id) { return roster.FormerName("vless", {{"id", id}}); };
  roster.RemoveUser("in-1", "ann");
  roster.RemoveUser("in-1", "bob");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("ann@1", "bob@1"));
  // Her id A is still in use on in-2, so it does not belong to somebody who has left.
  EXPECT_EQ(formerName("A"), "") << "she is still on another inbound";
  EXPECT_EQ(formerName("B"), "bob");
  EXPECT_EQ(formerName("new"), "");
  roster.AddUser("vless", "in-1", user("ann", "A"));
  // Bob returns with another id, so he is not reported as returned, and his old id B no longer
  // leads to his name.
  roster.AddUser("vless", "in-1", user("bob", "new"));
  EXPECT_THAT(written(roster.TakeReturned()), ElementsAre("ann@1"));
  EXPECT_THAT(roster.TakeReturned(), IsEmpty());
  EXPECT_EQ(formerName("B"), "");
}

TEST_F(RosterTest, WhoHasLeftOrIsKeptOutIsUnwelcomeUntilHeIsBack) {
  const auto unwelcome = [&](const char* name, const char* address = "192.0.2.1") {
    return written(roster.UnwelcomeAt({name, "in-1", address}));
  };
  // Being removed is not enough to be unwelcome; each leaver has to be handed to KeepAway too.
  const auto leave = [&](const char* name) {
    roster.RemoveUser("in-1", name);
    for (const core::Leaver& leaver : roster.TakeLeavers()) roster.KeepAway(leaver);
  };
  EXPECT_THAT(unwelcome("ann"), IsEmpty());
  EXPECT_THAT(unwelcome("never there"), IsEmpty());
  leave("ann");
  leave("bob");
  EXPECT_THAT(unwelcome("ann"), ElementsAre("ann@1"));
  // An expected user is welcome before he is added, and adding one, as with bob, has the same
  // effect.
  roster.Expect("in-1", "ann");
  roster.AddUser("vless", "in-1", user("bob", "new"));
  EXPECT_THAT(unwelcome("ann"), IsEmpty());
  EXPECT_THAT(unwelcome("bob"), IsEmpty());
  // A cut-off may be reported late, when the user is already back. It must not shut out his new
  // credential.
  roster.KeepAway({"bob", {.Tag = "in-1", .Port = 1}});
  EXPECT_THAT(unwelcome("bob"), IsEmpty()) << "he was cut off with his old password";

  // Unlike KeepAway this holds for one address: the same user may come in from 192.0.2.2.
  roster.KeepOut("bob", "192.0.2.1");
  EXPECT_THAT(unwelcome("bob"), ElementsAre("bob@1"));
  EXPECT_THAT(unwelcome("bob", "192.0.2.2"), IsEmpty());
  roster.LetIn("bob", "192.0.2.1");
  EXPECT_THAT(unwelcome("bob"), IsEmpty());
}

TEST_F(RosterTest, AnInboundThatMovesKeepsItsClients) {
  roster.PutInbound(inbound("in-1", 3, {user("ann", "A"), user("eve", "E")}));
  // The inbound keeps its tag and moves from port 1 to 3. Bob is no longer listed and leaves by
  // the old port; ann stays.
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("bob@1"));
  roster.RemoveUser("in-1", "ann");
  // Ann may have connections from before and after the move, so she has to be cut off at both
  // ports, in whatever order.
  EXPECT_THAT(written(roster.TakeLeavers()), UnorderedElementsAre("ann@3", "ann@1"));
}

// Nothing tells the connections of accounts apart.
TEST_F(RosterTest, OneAccountThatChangesTakesAllOfItsInboundAlong) {
  // The password given here is eve's; ann's account is the same each time.
  const auto proxy = [](const std::string& password) {
    const json::array accounts{json::object{{"user", "ann"}, {"pass", "a"}},
                               json::object{{"user", "eve"}, {"pass", password}}};
    return core::InboundConfig{
        .Port = 9, .Protocol = "socks", .Settings = {CompactJson({{"accounts", accounts}})}, .Tag = "socks"};
  };
  roster.PutInbound(proxy("b"));
  // Putting the same inbound again is no change and cuts nobody off.
  roster.PutInbound(proxy("b"));
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty());
  roster.PutInbound(proxy("new"));
  EXPECT_THAT(written(roster.TakeLeavers()), testing::Contains("all@9"));
}

}  // namespace
