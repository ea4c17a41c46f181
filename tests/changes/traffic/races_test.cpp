// The charge takes no locks, so it can run in the middle of a change of the same client.
#include "changes/traffic/traffic_fixture.h"
#include "support/agreement.h"

namespace {

using test::Day;

class ChargeRacesTest : public test::TrafficTest {
 protected:
  void SetUp() override {
    TrafficTest::SetUp();
    // A skip in the base class ends only the base's SetUp, so it has to be checked here before
    // anything is used.
    if (IsSkipped()) return;
    ASSERT_TRUE(Settings().SetBool("restartXrayOnClientDisable", false));
    node_ = AddNode();
  }

  // Charges 10 bytes when the next change has read a node's inbound, and has yet to write it.
  void interrupt(const std::string& email) {
    // A std::function can be copied, so the copies share one flag, and exchange lets only the
    // first caller charge. Answering true lets the change go on to its write.
    Router.IsReachable = [this, email, done = std::make_shared<std::atomic<bool>>()](auto) {
      if (!done->exchange(true)) Use({{email, 10}});
      return true;
    };
  }

  std::int64_t node_ = 0;
};

TEST_P(ChargeRacesTest, NeitherUndoesTheOther) {
  // The charge of 10 bytes does something else in each step: it uses up a quota of 10, starts the
  // 5 days of a client whose negative expiry waits for his first use, and renews one who expired a
  // day ago, which leaves -1 + 30 = 29 days.
  const struct {
    Client Limits;
    const char* State;
    const char* StateWithADayMore;
  } steps[] = {
      {{.TotalGB = 10, .ExpiryTime = Now + Day, .Enable = true},
       "off, 1 days left, 10 bytes",
       "off, 2 days left, 10 bytes"},
      {{.ExpiryTime = -5 * Day, .Enable = true}, "on, 5 days left, 10 bytes", "on, 6 days left, 10 bytes"},
      {{.ExpiryTime = Now - Day, .Reset = 30, .ResetMax = 1},
       "on, 29 days left, 0 bytes",
       "on, 30 days left, 0 bytes"},
  };
  using Id = std::int64_t;
  const auto commented = [](Client client) {
    client.Comment = "edited";
    return client;
  };
  const auto spare = AddInbound({.Protocol = "vless", .NodeID = node_});
  const struct {
    const char* Name;
    std::function<bool(const Client& client, Id far)> Run;
  } changes[] = {
      {"one entry",
       [&](const Client& client, Id far) {
         return Update(far, client.Email, commented) && StoredClient(far, client.Email).Comment == "edited";
       }},
      {"the whole client",
       [&](const Client& client, Id far) {
         return Changes().Directory.UpdateByEmail(client.Email, {.Client = commented(client)}) &&
                StoredClient(far, client.Email).Comment == "edited";
       }},
      {"a neighbour",
       [&](const Client& client, Id far) {
         return Add(far, {Named("next to " + client.Email)}) && EmailsOn(far).size() == 2;
       }},
      {"an attachment",
       [&](const Client& client, Id) {
         return Changes().BulkClients.BulkAttach({client.Email}, {spare}).value().Attached.size() == 1;
       }},
      {"a day more",
       [&](const Client& client, Id) {
         return Changes().BulkClients.BulkAdjust({client.Email}, {.AddDays = 1}).value().Adjusted == 1;
       }},
  };
  // Gives each of the 15 rounds a client of its own, so no round sees what another has left.
  int count = 0;
  for (const auto& change : changes)
    for (const auto& step : steps) {
      SCOPED_TRACE(fmt::format("{}: {}", change.Name, step.State));
      const Client client = Limited(fmt::format("client{}", ++count), step.Limits);
      AddInbound({.Protocol = "vless"}, {client});
      const auto far = AddInbound({.Protocol = "vless", .NodeID = node_}, {client});
      // Set only after the inbounds are added, since adding the one on the node could already use
      // up the single charge.
      interrupt(client.Email);
      EXPECT_TRUE(change.Run(client, far));
      // Only the last change adds a day, so it must stay at the end of the list.
      EXPECT_EQ(State(client.Email), &change == std::end(changes) - 1 ? step.StateWithADayMore : step.State);
    }
}

TEST_P(ChargeRacesTest, AClientThatIsToppedUpAsItRunsOutStaysOn) {
  Client ann = Limited("ann", {.TotalGB = 10, .Enable = true});
  AddInbound({.Protocol = "vless", .NodeID = node_}, {ann});
  interrupt("ann");
  // The charge comes while the quota of 10 is still stored, and the edit then brings 20, so 10
  // bytes must leave her on.
  ann.TotalGB = 20;
  ASSERT_TRUE(Changes().Directory.UpdateByEmail("ann", {.Client = ann}));
  EXPECT_EQ(State("ann"), "on, 10 bytes");
}

TEST_P(ChargeRacesTest, TheCoreCatchesUpIfAChangeReachesItAfterALaterCharge) {
  const auto web = AddInbound({.Protocol = "vless"}, {Limited("ann", {.TotalGB = 10, .Enable = true})});
  std::atomic<bool> done = false;
  // Puts the charge in the middle of a call to the core, after the change has been decided and
  // before the call is answered.
  Router.Answer = [&](const std::string&) {
    if (!done.exchange(true)) Use({{"ann", 10}});
    EXPECT_EQ(Restarts(), 0) << "too early: the core would catch up before the change has reached it";
    return Result<void>();
  };
  ASSERT_TRUE(Update(web, "ann", [](Client client) {
    client.Comment = "edited";
    return client;
  }));
  EXPECT_EQ(Calls().back(), "local: AddAccount vless-1 ann");
  EXPECT_EQ(State("ann"), "off, 10 bytes");
  // The core was given ann after the charge had switched her off in the database, so the two agree
  // again only through a restart.
  EXPECT_EQ(Restarts(), 1);
}

TEST_ON_BOTH_ENGINES(ChargeRacesTest);

}  // namespace
