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

std::vector<std::string> written(const std::vector<core::Leaver>& leavers) {
  std::vector<std::string> lines;
  for (const core::Leaver& leaver : leavers)
    lines.push_back(fmt::format("{}@{}", leaver.Email.empty() ? "all" : leaver.Email, leaver.Door.Port));
  return lines;
}

class RosterTest : public testing::Test {
 protected:
  // What the core counts for a name, and who gets it: "present" or "former", or "replaced" once somebody else
  // has the name.
  std::string Counted(const std::string& email) {
    total_ += 10;
    counters.Take({{"user>>>" + email + ">>>traffic>>>uplink", total_}});
    const core::CoreTraffic owed = counters.Unbooked();
    counters.BookInbounds(owed);
    if (!owed.Former.empty()) return owed.Former.front().HasSuccessor ? "replaced" : "former";
    return owed.Clients.empty() ? "" : "present";
  }

  core::TrafficCounters counters;
  core::Roster roster{{.InboundConfigs = {inbound("in-1", 1, {user("ann", "A"), user("bob", "B")}),
                                          inbound("in-2", 2, {user("ann", "A")})}},
                      counters};

 private:
  std::int64_t total_ = 0;
};

TEST_F(RosterTest, WhoLeavesIsCutOffWhereHeWas) {
  roster.RemoveUser("in-1", "ann");
  roster.RemoveUser("in-1", "never there");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("ann@1"));
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty());
  roster.RemoveInbound("in-2");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("all@2"));
}

TEST_F(RosterTest, OnlyTheCredentialDecidesWhoMayStayConnected) {
  roster.RemoveUser("in-1", "ann");
  roster.AddUser("vless", "in-1", user("ann", "A"));  // other limits
  roster.RemoveUser("in-1", "bob");
  roster.AddUser("vless", "in-1", user("robert", "B"));
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty());

  roster.RemoveUser("in-1", "robert");
  EXPECT_THAT(written(roster.TakeLeavers()), UnorderedElementsAre("robert@1", "bob@1"))
      << "he may have connected under his earlier name";

  roster.RemoveUser("in-1", "ann");
  roster.AddUser("vless", "in-1", user("ann", "new"));
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("ann@1")) << "the old id may have leaked";
}

TEST_F(RosterTest, WhoComesBackWithHisCredentialIsReadmitted) {
  roster.RemoveUser("in-1", "ann");
  roster.RemoveUser("in-1", "bob");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("ann@1", "bob@1"));
  roster.AddUser("vless", "in-1", user("ann", "A"));
  roster.AddUser("vless", "in-1", user("bob", "new"));
  EXPECT_THAT(written(roster.TakeReturned()), ElementsAre("ann@1"));
  EXPECT_THAT(roster.TakeReturned(), IsEmpty());
}

TEST_F(RosterTest, AnInboundThatMovesKeepsItsClients) {
  roster.PutInbound(inbound("in-3", 3, {user("ann", "A"), user("eve", "E")}), "in-1");
  EXPECT_THAT(written(roster.TakeLeavers()), ElementsAre("bob@1"));
  roster.RemoveUser("in-3", "ann");
  EXPECT_THAT(written(roster.TakeLeavers()), UnorderedElementsAre("ann@3", "ann@1"));
}

TEST_F(RosterTest, WhoGivesUpHisNameIsCountedUntilItIsHandedOver) {
  EXPECT_EQ(Counted("ann"), "present");
  roster.RemoveUser("in-1", "ann");
  EXPECT_EQ(Counted("ann"), "present") << "she is still on another inbound";
  roster.RemoveUser("in-2", "ann");
  EXPECT_EQ(Counted("ann"), "former");
  roster.AddUser("vless", "in-1", user("ann", "A"));
  EXPECT_EQ(Counted("ann"), "present") << "she was only switched off for a while";

  roster.RemoveUser("in-1", "ann");
  const json::object other = user("ann", "X");
  const core::Roster::Handover handover = roster.BeforeUser("vless", other);
  EXPECT_THAT(written(handover.Holders), UnorderedElementsAre("ann@1", "ann@2"));
  roster.HandOver(handover);
  roster.AddUser("vless", "in-1", other);
  EXPECT_EQ(Counted("ann"), "former") << "nobody can tell them apart";
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty()) << "it would be the new one who is cut off";

  roster.Complete(handover);
  EXPECT_EQ(Counted("ann"), "present");
}

TEST_F(RosterTest, WhoGetsHisNameBackStaysConnectedThoughEachInboundKnowsHimByAnotherCredential) {
  roster.AddUser("trojan", "in-2", {{"email", "bob"}, {"password", "P"}});
  const auto rename = [&](const std::string& from, const std::string& to) {
    const std::pair<std::string, json::object> places[] = {{"in-1", {{"email", to}, {"id", "B"}}},
                                                           {"in-2", {{"email", to}, {"password", "P"}}}};
    for (const auto& [tag, user] : places) roster.RemoveUser(tag, from);
    for (const auto& [tag, user] : places) {
      const std::string protocol = user.contains("id") ? "vless" : "trojan";
      EXPECT_THAT(roster.BeforeUser(protocol, user).Emails, IsEmpty()) << from << " to " << to;
      roster.AddUser(protocol, tag, user);
    }
  };
  rename("bob", "bbo");
  rename("bbo", "bob");
  EXPECT_EQ(Counted("bob"), "present");
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty());
}

TEST_F(RosterTest, TrafficBeforeTheHandoverStaysWithTheFormerOwner) {
  counters.Take({{"user>>>bob>>>traffic>>>uplink", 100}});
  roster.RemoveUser("in-1", "bob");
  const std::vector<core::Leaver> leavers = roster.TakeLeavers();
  roster.NoteEnded(leavers);
  const json::object other = user("bob", "X");
  const core::Roster::Handover handover = roster.BeforeUser("vless", other);
  EXPECT_THAT(handover.Holders, IsEmpty());
  roster.Complete(handover);
  roster.AddUser("vless", "in-1", other);
  counters.Take({{"user>>>bob>>>traffic>>>uplink", 107}});
  const core::CoreTraffic owed = counters.Unbooked();
  ASSERT_EQ(owed.Former.size(), 1u);
  EXPECT_TRUE(owed.Former[0].HasSuccessor);
  EXPECT_EQ(owed.Former[0].Up, 100);
  ASSERT_EQ(owed.Clients.size(), 1u);
  EXPECT_EQ(owed.Clients[0].Up, 7);
}

TEST_F(RosterTest, ATagIsHandedOverLikeAnEmail) {
  const auto isFormer = [&](std::int64_t bytes) {
    counters.Take({{"inbound>>>in-2>>>traffic>>>uplink", bytes}});
    const core::CoreTraffic owed = counters.Unbooked();
    counters.BookInbounds(owed);
    return !owed.Former.empty();
  };
  roster.PutInbound(inbound("in-9", 9, {user("ann", "A")}), "in-2");
  EXPECT_TRUE(isFormer(5)) << "its downloads go on under the old tag";
  const core::InboundConfig successor = inbound("in-2", 2, {});
  const core::Roster::Handover handover = roster.BeforeInbound(successor);
  EXPECT_THAT(written(handover.Holders), ElementsAre("all@2"));
  roster.Complete(handover);
  roster.PutInbound(successor);
  EXPECT_FALSE(isFormer(9));
}

TEST_F(RosterTest, AnInboundMayHaveItsTagBackWithoutCuttingAnybodyOff) {
  const auto move = [&](const std::string& from, const std::string& to, std::int64_t port) {
    const core::InboundConfig moved = inbound(to, port, {user("ann", "A")});
    const core::Roster::Handover handover = roster.BeforeInbound(moved, from);
    roster.HandOver(handover);
    roster.Complete(handover);
    roster.PutInbound(moved, from);
    return written(handover.Holders);
  };
  EXPECT_THAT(move("in-2", "in-22", 22), IsEmpty());
  EXPECT_THAT(move("in-22", "in-222", 222), IsEmpty());
  EXPECT_THAT(move("in-222", "in-2", 2), IsEmpty()) << "two mistypes, and the first port again";
  counters.Take({{"inbound>>>in-2>>>traffic>>>uplink", 5}});
  EXPECT_THAT(counters.Unbooked().Former, IsEmpty());
  EXPECT_THAT(roster.TakeLeavers(), IsEmpty());
  EXPECT_THAT(move("in-1", "in-22", 22), ElementsAre("all@22")) << "and only what came in there ends";
}

}  // namespace
