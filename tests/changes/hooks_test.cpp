/*
 * Checks what the operations report through their hooks: which data the pages have to load again,
 * whether the core has to restart and how often subscription data is invalidated. The fixture puts
 * two hooks of its own over those of ChangesTest, one that keeps the last notification and one
 * that counts invalidations, and takes restarts from the base class. A test clears what it is
 * going to look at, runs an operation and compares.
 */
#include <gmock/gmock.h>

#include "changes/changes_fixture.h"

namespace {

using changes::Stale;

class HooksTest : public test::ChangesTest {
 protected:
  changes::Hooks Hooks() override {
    // Starts from the hooks of the base class, so that those not replaced here go on working,
    // Restarts() among them.
    changes::Hooks hooks = ChangesTest::Hooks();
    hooks.NotifyPages = [this](Stale stale) { notified = stale; };
    hooks.InvalidateSubData = [this](auto...) { ++invalidations; };
    return hooks;
  }

  std::optional<Stale> notified;  // the last notification
  std::atomic<int> invalidations = 0;
};

// Whoever calls an operation, a handler, a bot or a job, has nothing left to do after it.
TEST_P(HooksTest, OperationsNotifyThePagesAndTheCore) {
  const std::int64_t id = AddInbound({.Protocol = "vless"}, {Named("ann")});
  wiring::Changes& panel = Changes();
  // The cases run in this order on one panel and build on each other: the first creates bob for
  // the later ones, the group is joined before it is renamed, and the inbound is deleted last. A
  // case put in between can change what the next ones find.
  const struct {
    const char* Name;
    std::function<bool()> Run;
    std::optional<Stale> Notified;
    bool Restarts;
  } cases[] = {
      {"create", [&] { return !!panel.Directory.Create({.Client = Named("bob"), .InboundIds = {id}}); },
       Stale::Clients, false},
      {"refused", [&] { return !panel.Directory.Create({.Client = Named("eve")}); }, {}, false},
      {"one field", [&] { return !!panel.Directory.SetClientIpLimitByEmail("bob", 2); }, Stale::Clients,
       false},
      {"counters", [&] { return !!panel.ClientResets.UpdateClientTrafficByEmail("bob", 1, 2); },
       Stale::Clients, false},
      {"bulk reset", [&] { return !!panel.ClientResets.BulkResetTraffic({"bob"}); }, Stale::Clients, false},
      {"join a group", [&] { return !!panel.Groups.AddToGroup({"ann"}, "family"); }, Stale::Clients, false},
      {"nameless group", [&] { return !panel.Groups.AddToGroup({"ann"}, " "); }, {}, false},
      {"rename a group", [&] { return !!panel.Groups.RenameGroup("family", "kin"); }, Stale::Clients, false},
      {"sort", [&] { return !!panel.Inbounds.SetInboundSubSortIndex(id, 7); }, Stale::InboundFields, false},
      {"reset an inbound", [&] { return !!panel.Inbounds.ResetInboundTraffic(id); }, {}, true},
      {"empty an inbound", [&] { return !!panel.BulkClients.DelAllClients(id); }, Stale::Inbounds, false},
      {"delete an inbound", [&] { return !!panel.Inbounds.DelInbound(id); }, Stale::Inbounds, false},
  };
  for (const auto& [name, run, expected, restarts] : cases) {
    notified.reset();
    EXPECT_TRUE(run()) << name;
    EXPECT_EQ(notified, expected) << name;
    // Reading the restarts also clears them; otherwise the cases after "reset an inbound" would
    // still see its restart.
    EXPECT_EQ(Restarts() > 0, restarts) << name;
  }
}

TEST_P(HooksTest, AFailureNotifiesThePagesExactlyWhenItLeftAChange) {
  const std::int64_t id = AddInbound({.Protocol = "vless"});
  // Lets the first database statement fail, then the second and so on, until a run ends before the
  // chosen one is reached. The email is new in each round, as an earlier round may have stored its
  // client in spite of the failure.
  for (int statement = 0;; ++statement) {
    const auto before = test::Dump(Database());
    notified.reset();
    FailAt(statement);
    (void)Changes().Directory.Create(
        {.Client = Named(fmt::format("client{}", statement)), .InboundIds = {id}});
    const bool failed = FailNoMore();
    EXPECT_EQ(notified.has_value(), test::Dump(Database()) != before) << "statement " << statement;
    if (!failed) break;
  }
}

TEST_P(HooksTest, SubscriptionsHearOfEveryChangeOfHosts) {
  const HostGroup group{.GroupId = "cdn", .InboundIds = {AddInbound({.Protocol = "vless"})}};
  changes::Hosts& hosts = Changes().Hosts;
  // Cleared after the inbound was added, so that its creation doesn't count.
  invalidations = 0;
  EXPECT_TRUE(hosts.AddHostGroup(group));
  EXPECT_TRUE(hosts.UpdateHostGroup("cdn", group));
  EXPECT_TRUE(hosts.SetHostGroupsEnable({"cdn"}, false));
  EXPECT_TRUE(hosts.ReorderHostGroups({"cdn"}));
  EXPECT_TRUE(hosts.DeleteHostGroups({"cdn"}));
  // The group is gone by now, and a refused change invalidates nothing, which leaves five for the
  // calls before it.
  EXPECT_FALSE(hosts.UpdateHostGroup("cdn", group));
  EXPECT_EQ(invalidations, 5);
}

TEST_ON_BOTH_ENGINES(HooksTest);

}  // namespace
