#include "core/service.h"

#include <csignal>
#include <filesystem>
#include <future>

#include "base/files/files.h"
#include "core/config/users.h"
#include "core/core_fixture.h"
#include "core/program/executable.h"
#include "support/small_server.h"

namespace {

using core::Force;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;
using testing::UnorderedElementsAre;

// Adds to the common fixture the helpers for editing inbounds and for a restart that can be held
// halfway. The restart runs on a second thread while the test body continues on the first.
class XrayServiceTest : public test::CoreTest {
 protected:
  // Slot 0 holds the API's inbound, so tests count their own from 1. An index past the end appends
  // just one entry: with one inbound stored, both 1 and 2 would land in slot 1, so slots have to
  // be filled in order.
  void EditInbound(std::size_t at, const core::InboundConfig& inbound) {
    Edit([&](core::Config& config) {
      if (config.InboundConfigs.size() <= at) config.InboundConfigs.push_back(inbound);
      else config.InboundConfigs[at] = inbound;
    });
  }

  // Stores these inbounds, and a rule that blocks the one with this tag.
  void StoreWithRule(const std::vector<core::InboundConfig>& inbounds, const std::string& tag) {
    Edit([&](core::Config& config) {
      // Keeps the first inbound, the API's, without which the service could not talk to the core,
      // and drops those of an earlier call, so that the helper can be used repeatedly in one test.
      config.InboundConfigs.resize(1);
      std::ranges::copy(inbounds, std::back_inserter(config.InboundConfigs));
      // Doubled braces are fmt's way to write literal ones; the single pair takes the tag. The
      // rule for the API is repeated because the whole router configuration is replaced here.
      config.RouterConfig = {
          fmt::format(R"({{"rules":[{{"inboundTag":["api"],"outboundTag":"api","type":"field"}},)"
                      R"({{"inboundTag":["{}"],"outboundTag":"blocked","type":"field"}}]}})",
                      tag)};
    });
  }

  // As test::Vless lists it.
  static json::object User(const std::string& email) {
    // The id is the same for each email, so two users made here differ by name alone. One with
    // another id, as some tests write out by hand, counts as changed data.
    return {{"email", email}, {"id", "d342d11e-d424-4583-b36e-524ab1f0afa4"}};
  }

  // Gives 0 when nothing runs, so an expectation that the id has stayed the same also fails if the
  // core has gone.
  int Id() const { return standin.Running().empty() ? 0 : standin.Running().front(); }

  // A restart that has read what is stored and waits for the core's check, until Resume.
  void PauseRestart(Force force = Force::Yes) {
    // The order has to be in place before the restart begins, or its check would end at once and
    // there would be nothing to hold.
    standin.Give("test", {.Hang = true});
    restart_ = std::async(std::launch::async, [this, force] { return xray.RestartXray(force); });
    // The record begins with "test " and goes on with the process id, so skipping 5 characters
    // leaves the number. The loop below then waits until the order to hang has been used up.
    check_ = std::stoi(standin.WaitFor("test").substr(5));
    while (standin.Get("orders").at("test") != json::array()) std::this_thread::yield();
  }
  // A wait of zero length merely polls. Since the restart was launched with std::launch::async, a
  // timeout means that it is still under way, not that it was deferred.
  bool IsPaused() const { return restart_.wait_for(std::chrono::seconds(0)) == std::future_status::timeout; }
  // Killing the hanging check lets the restart go on, as a check without a verdict refuses
  // nothing. The future is emptied by get, so this can be called once for each PauseRestart.
  Result<void> Resume() {
    kill(check_, SIGKILL);
    return restart_.get();
  }

 private:
  // The destructor of a future from std::async blocks until its task has ended. A test that pauses
  // a restart must therefore resume it, or it would hang here when the fixture is destroyed.
  std::future<Result<void>> restart_;
  int check_ = 0;
};

TEST_F(XrayServiceTest, StartsTheCoreWithWhatIsStored) {
  EXPECT_EQ(xray.GetXrayVersion(), "Unknown");
  EXPECT_EQ(xray.CurrentProcess(), nullptr);
  Start();
  EXPECT_TRUE(xray.IsXrayRunning());
  EXPECT_EQ(xray.GetXrayVersion(), "26.7.28");
  EXPECT_EQ(xray.CurrentProcess()->GetAPIPort(), Stored().InboundConfigs.front().Port);
  // The file that the core reads must be exactly what the stored configuration is written as;
  // later tests repeat this comparison after live changes.
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());
  EXPECT_THAT(standin.Running(), SizeIs(1));
}

// Whoever notes what is in files that a core reads must not note what came later.
TEST_F(XrayServiceTest, TellsOfAStartBeforeTheCoreReadsAnything) {
  // Notes who runs at the moment of each announcement: 0 before the first start, and the first
  // core's id before the second, which shows that the old core still serves when its successor is
  // announced.
  std::vector<int> running;
  beforeACoreStarts = [&] { running.push_back(Id()); };
  Start();
  const int first = Id();
  ASSERT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_THAT(running, ElementsAre(0, first));
}

TEST_F(XrayServiceTest, StoppedByTheOperatorItStaysSoUntilForced) {
  // Stopping nothing is an error of its own kind, which callers can tell from a stop that failed.
  EXPECT_TRUE(xray.StopXray().error().Is(core::XrayNotRunning));
  Start();
  EXPECT_TRUE(xray.StopXray());
  EXPECT_THAT(standin.Running(), IsEmpty());
  EXPECT_FALSE(xray.DidXrayCrash());
  // An unforced restart reports success although it starts nothing: the operator's stop is a wish
  // to respect, not a failure. The forced one below ends that state.
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_FALSE(xray.IsXrayRunning());
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_TRUE(xray.IsXrayRunning());
}

TEST_F(XrayServiceTest, LeavesACoreInStepAlone) {
  Start();
  const int id = Id();
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), id);
  // Reading the calls also empties the record, so each such expectation covers just what has
  // happened since the previous reading.
  EXPECT_THAT(standin.Calls(), IsEmpty());

  // A note that the core may lack something is merely a reason to compare. As the comparison finds
  // no difference, neither the unhurried note nor the one with AtOnce may lead to a new process.
  xray.MayLack("the new name of a group");
  EXPECT_TRUE(xray.RestartXray(Force::No));
  xray.MayLack("a template that was saved unchanged", core::Haste::AtOnce);
  xray.PayDebts();
  EXPECT_EQ(Id(), id);
}

TEST_F(XrayServiceTest, ChangesTheRunningCoreWhereItCan) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const int id = Id();
  // The port is passed on so that the list of users is the sole difference. Without it the helper
  // picks another port, and the inbound would have to be replaced instead.
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("AddUser in-1 b")));
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());

  EditInbound(2, test::Vless("in-2", {"c"}));
  Edit([](core::Config& config) {
    // Inserts before the last character, which has to be the closing bracket of the array. The
    // leading comma relies on there being an outbound already.
    config.OutboundConfigs.Text.insert(config.OutboundConfigs.Text.size() - 1,
                                       R"(,{"protocol":"freedom","tag":"other"})");
    config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api","type":"field"},)"
                           R"({"inboundTag":["in-2"],"outboundTag":"other","type":"field"}]})"};
  });
  EXPECT_TRUE(xray.RestartXray(Force::No));
  // The order counts: the outbound must exist before the rule that names it, and the rule before
  // the inbound, or the first connections to in-2 would take another way.
  EXPECT_THAT(standin.Calls(), ElementsAre("AddOutbound other", "AddRule #2", "AddInbound in-2"));
  EXPECT_EQ(Id(), id);
}

// Nobody else notices.
TEST_F(XrayServiceTest, ClientsThatLeaveCostNoRestart) {
  // Clients leave in three ways: by a comparison, by a live removal, and together with their whole
  // inbound. The process id at the end covers them together.
  const core::InboundConfig inbound = test::Vless("in-1", {"a", "b", "c"});
  EditInbound(1, inbound);
  Start();
  const int id = Id();
  standin.Flow("user>>>a>>>traffic>>>uplink", 1);
  EditInbound(1, test::Vless("in-1", {"b", "c"}, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 a"));
  // The store is changed first and the core second, so when the debts are paid both agree and
  // there is nothing left to do.
  EditInbound(1, test::Vless("in-1", {"c"}, inbound.Port));
  EXPECT_TRUE(xray.Live().RemoveUser(1, "b"));
  xray.PayDebts(core::XrayService::Pay::All);
  Edit([](core::Config& config) { config.InboundConfigs.pop_back(); });
  EXPECT_TRUE(xray.Live().DelInbound(1));
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_EQ(Id(), id);
}

// What the next "ann" moves is hers alone, though the old one's download goes on.
TEST_F(XrayServiceTest, ANameIsGivenOnceAsLongAsTheCoreRuns) {
  const json::object ann{{"email", "ann"}, {"id", "A"}};
  const json::object next{{"email", "ann"}, {"id", "B"}};
  const core::InboundConfig inbound = test::Vless("in-1", {});
  // Writes the client, and the row that belongs to the name, both into the fixture's table and
  // into the configuration. The row is what tells two owners of one name apart.
  const auto store = [&](std::int64_t row, const json::object& client) {
    core::InboundConfig stored = inbound;
    stored.Settings = {CompactJson({{"clients", json::array{client}}, {"decryption", "none"}})};
    EditInbound(1, stored);
    people = {{"ann", row}};
    Edit([&](core::Config& config) { config.People = std::make_shared<core::People>(people); });
  };
  store(7, ann);
  Start();
  standin.Flow("user>>>ann>>>traffic>>>uplink", 100);
  store(9, next);
  // Names in the core are not reused: the first ann leaves as "ann", and the next one, with row 9,
  // joins as "ann~2".
  EXPECT_TRUE(xray.Live().RemoveUser(1, "ann"));
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, next));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 ann", StartsWith("AddUser in-1 ann~2")));
  standin.Flow("user>>>ann~2>>>traffic>>>uplink", 7);
  // Traffic that still arrives under the old name, from a connection that outlives the removal,
  // must go to row 7.
  standin.Flow("user>>>ann>>>traffic>>>uplink", 10);
  std::map<std::int64_t, std::int64_t> owed;
  ASSERT_TRUE(xray.GetXrayTraffic());
  for (const ClientTraffic& client : xray.Counters().Collect().Clients) owed[client.TrafficID] = client.Up;
  // Row 7 is owed 100 + 10 = 110 and row 9 is owed 7. Had both shared a name in the core, the late
  // 10 would have been charged to the newcomer.
  EXPECT_THAT(owed, ElementsAre(testing::Pair(7, 110), testing::Pair(9, 7)));

  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), IsEmpty()) << "the comparison knows her by that name";
  // The suffix stays between the service and the core; the file holds the names as they are
  // stored.
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());
  // With a new process the earlier names are forgotten, so the removal below goes out as plain
  // "ann" again.
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_TRUE(xray.Live().RemoveUser(1, "ann"));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 ann")) << "a new core, a new name";
}

TEST_F(XrayServiceTest, ARelayGetsTheClientsOfItsServer) {
  const auto client = [](const std::string& email, int row) {
    // The id follows from the row: row 2 gives 31 zeros and a 2. Ben and bob, both of row 2, thus
    // have equal credentials. The level is the largest unsigned 32-bit number and must not turn
    // negative on its way.
    return json::object{{"email", email}, {"id", fmt::format("{:032x}", row)}, {"level", 4294967295}};
  };
  core::InboundConfig relay = test::Vless("in-1", {});
  relay.IsRelay = true;
  const auto store = [&](const core::People& known) {
    people = known;
    json::array clients;
    for (const auto& [email, row] : known) clients.push_back(client(email, static_cast<int>(row)));
    relay.Settings = {CompactJson({{"clients", clients}, {"decryption", "none"}})};
    EditInbound(1, relay);
    Edit([&](core::Config& config) { config.People = std::make_shared<core::People>(people); });
  };
  store({{"ann", 1}});
  Start();
  EXPECT_TRUE(xray.Live().HasInbound(1));
  EXPECT_FALSE(xray.Live().HasInbound(2));

  store({{"ben", 2}});
  // SetUsers takes the complete list and works out the difference itself: ann, row 1, is missing
  // from it and goes, ben, row 2, is new and comes.
  xray.Live().SetUsers("vless", 1, {client("ben", 2)});
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 ann", testing::EndsWith(" level 4294967295")));
  store({{"bob", 2}});
  // Another email with the same row and id is a renaming, so the core is told nothing.
  xray.Live().SetUsers("vless", 1, {client("bob", 2)});
  // There is no inbound 2; the list for it must not reach the core either.
  xray.Live().SetUsers("vless", 2, {client("bob", 2)});
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), IsEmpty()) << "he is the same, and the comparison knows";
}

// Rules, counters and connections that go on know an inbound by its tag.
TEST_F(XrayServiceTest, ATagIsGivenOnceAsLongAsTheCoreRuns) {
  core::InboundConfig staff = test::Vless("in-1", {"ann"});
  StoreWithRule({staff}, "in-1");
  Start();
  standin.Flow("inbound>>>in-1>>>traffic>>>uplink", 100);
  // The inbound changes tag and port but keeps its row, so to the service it is still the same
  // one.
  staff.Tag = "in-8443";
  staff.Port = test::FreePort();
  StoreWithRule({staff}, "in-8443");
  EXPECT_TRUE(xray.Live().ReplaceInbound(staff));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  // In the core it goes on as "in-1", so the rule and the counters there keep matching. Just the
  // port calls for replacing it.
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound in-1", "AddInbound in-1")) << "its rule holds";
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());

  core::InboundConfig next = test::Vless("in-1", {"eve"});
  // A different row makes this a newcomer that happens to want a tag which the core already knows,
  // hence "in-1~2" below.
  next.InboundID = 2;
  StoreWithRule({staff, next}, "in-8443");
  EXPECT_TRUE(xray.Live().AddInbound(next));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-1~2"));
  EXPECT_TRUE(xray.Live().DelInbound(1));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound in-1"));
  standin.Flow("inbound>>>in-1>>>traffic>>>uplink", 10);
  standin.Flow("inbound>>>in-1~2>>>traffic>>>uplink", 7);
  ASSERT_TRUE(xray.ReadCounters());
  std::map<std::int64_t, std::int64_t> owed;
  for (const core::Traffic& traffic : xray.Counters().Collect().Tags)
    if (traffic.IsInbound) owed[traffic.InboundID] = traffic.Up;
  // The first inbound is owed 100 + 10 = 110 even though it was deleted before the last 10 were
  // reported; the 7 under "in-1~2" belong to the second.
  EXPECT_THAT(owed, ElementsAre(testing::Pair(1, 110), testing::Pair(2, 7)));

  StoreWithRule({next}, "nobody");
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_NE(core::FindInbound(*xray.CurrentProcess()->GetConfig(), "in-1"), nullptr)
      << "a new core, a new name";
}

TEST_F(XrayServiceTest, RulesKnowAnInboundBeforeItIsThere) {
  core::InboundConfig inbound = test::Vless("in-1", {"ann"});
  StoreWithRule({inbound}, "in-2");
  Start();
  // Expects a live change to succeed without a call to the core, and the work to be done when
  // debts are paid. A comparison can bring rules and inbounds in the right order, which a single
  // live change cannot.
  const auto isLeftToAComparison = [&](const Result<void>& changed, const char* inbound) {
    EXPECT_TRUE(changed);
    EXPECT_THAT(standin.Calls(), IsEmpty());
    xray.PayDebts();
    EXPECT_THAT(standin.Calls(), testing::Contains(StartsWith(inbound)));
  };
  // The running core has had a rule for "in-2" from the start, while this inbound is known there
  // as "in-1". Renaming it in the store alone would leave the rule pointing at nobody, so the
  // rules must be written anew.
  inbound.Tag = "in-2";
  StoreWithRule({inbound}, "in-2");
  isLeftToAComparison(xray.Live().ReplaceInbound(inbound), "AddRule");

  // The panel guards private networks by rules for those who come over SOCKS.
  const core::InboundConfig proxy{.Listen = {R"("127.0.0.1")"},
                                  .Port = test::FreePort(),
                                  .Protocol = "socks",
                                  .Settings = {R"({"auth":"noauth"})"},
                                  .Tag = "in-3",
                                  .InboundID = 3};
  StoreWithRule({inbound, proxy}, "in-2");
  isLeftToAComparison(xray.Live().AddInbound(proxy), "AddInbound in-3");

  const core::InboundConfig awaited = test::Vless("in-4", {});
  // The refused configuration is the first whose rules name "in-4". Although it never took effect,
  // adding that inbound afterwards is still left to a comparison.
  StoreWithRule({inbound, proxy, test::Vless("in-2", {}, proxy.Port)}, "in-4");
  EXPECT_FALSE(xray.RestartXray(Force::No)) << "two want one port";
  StoreWithRule({inbound, proxy, awaited}, "in-4");
  isLeftToAComparison(xray.Live().AddInbound(awaited), "AddInbound in-4");
}

// Names in the core, whose owners have changed since the configuration was written, are told apart by their
// rows.
TEST_F(XrayServiceTest, WithoutItsDatabaseItServesWhomItServedLast) {
  const core::InboundConfig inbound = test::Vless("in-1", {"ann", "bob", "eve"});
  const core::InboundConfig gone = test::Vless("in-2", {"eve"});
  people = {{"ann", 7}, {"bob", 8}, {"eve", 9}};
  Edit([&](core::Config& config) {
    config.InboundConfigs.push_back(inbound);
    config.InboundConfigs.push_back(gone);
    config.People = std::make_shared<core::People>(people);
  });
  Start();
  // Ann's name has passed from row 7 to row 11, joe is new, and bob and eve are unchanged. The
  // core began with the earlier owners.
  people = {{"ann", 11}, {"bob", 8}, {"eve", 9}, {"joe", 12}};
  const auto join = [&](const char* email) {
    return xray.Live().AddUser("vless", 1, {{"email", email}, {"id", fmt::format("new {}", email)}});
  };
  for (const char* email : {"ann", "bob"}) ASSERT_TRUE(xray.Live().RemoveUser(1, email));
  for (const char* email : {"ann", "joe"}) ASSERT_TRUE(join(email));
  ASSERT_TRUE(xray.Live().DelInbound(2));
  // Zoe needs a row before the inbound that brings her is added, as the record of who is served is
  // checked by rows below.
  people["zoe"] = 13;
  ASSERT_TRUE(xray.Live().AddInbound(test::Vless("in-3", {"eve", "zoe"})));

  isDatabaseAway = true;
  // Lists each user as tag, name in the core and row. The lookup with at throws if a name has no
  // row, so a gap in the record fails the test.
  const auto served = [](const core::Config& config) {
    std::vector<std::string> users;
    for (const core::InboundConfig& one : config.InboundConfigs)
      core::VisitUsers(one, [&](const std::string& name, auto) {
        users.push_back(fmt::format("{} {} {}", one.Tag, name, config.People->at(name)));
      });
    return users;
  };
  // Bob and the ann of row 7 were removed and in-2 was deleted. Eve stayed, the new ann joined as
  // "ann~2", then came joe and the two users of in-3.
  const auto whom = ElementsAre("in-1 eve 9", "in-1 ann~2 11", "in-1 joe 12", "in-3 eve 9", "in-3 zoe 13");
  EXPECT_THAT(served(core::LastServed(environment).Read().value()), whom);
  // The second round starts from what the first one has left behind, so the record must survive
  // being read and served again.
  for (int start = 0; start < 2; ++start) {
    standin.Kill();
    while (!xray.DidXrayCrash()) std::this_thread::yield();
    // The call reports an error because the stored configuration could not be used, yet a core
    // runs afterwards. Callers must not take this failure to mean that nobody is served.
    EXPECT_FALSE(xray.RestartXray(Force::No)) << "what is stored doesn't run";
    EXPECT_TRUE(xray.IsXrayRunning());
  }
  EXPECT_THAT(served(core::LastServed(environment).Read().value()), whom);
  standin.Flow("user>>>ann~2>>>traffic>>>uplink", 5);
  ASSERT_TRUE(xray.ReadCounters());
  const auto owed = xray.Counters().Collect().Clients;
  ASSERT_EQ(owed.size(), 1u);
  // The traffic goes to row 11, the new ann; the name's first owner had row 7.
  EXPECT_EQ(owed.at(0).TrafficID, 11);
}

// Whoever is blocked must be so from his first connection on.
TEST_F(XrayServiceTest, RulesKnowAClientBeforeHeJoins) {
  const auto rule = [](const std::string& user) {
    return RawJson{fmt::format(R"({{"rules":[{{"inboundTag":["api"],"outboundTag":"api","type":"field"}},)"
                               R"({{"user":["{}"],"outboundTag":"blocked","type":"field"}}]}})",
                               user)};
  };
  const core::InboundConfig inbound = test::Vless("in-1", {"ann"});
  // Keeps the API's inbound and puts one user into in-1, on the same port, so that changes of name
  // and rule are what differs between calls.
  const auto store = [&](const std::string& email, const core::People& rows, const std::string& ruled) {
    people = rows;
    Edit([&](core::Config& config) {
      config.InboundConfigs.resize(1);
      config.InboundConfigs.push_back(test::Vless("in-1", {email}, inbound.Port));
      config.RouterConfig = rule(ruled);
      config.People = std::make_shared<core::People>(people);
    });
  };
  store("ann", {{"ann", 7}}, "ann");
  Start();
  // Row 7 is renamed from ann to anna while the rule still speaks of ann, who from now on is
  // somebody else.
  store("anna", {{"anna", 7}}, "ann");
  EXPECT_TRUE(xray.Live().RemoveUser(1, "ann"));
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, User("anna")));
  // Anna goes on as "ann" in the core, because her row is the same. The space at the end of the
  // expected text rules out "anna" and "ann~2".
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 ann", StartsWith("AddUser in-1 ann ")));
  xray.PayDebts();
  EXPECT_THAT(standin.Calls(), testing::Contains(StartsWith("AddRule"))) << "the rule means the next ann";
  store("ann", {{"ann", 9}, {"anna", 7}}, "ann");
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, {{"email", "ann"}, {"id", "B"}}));
  // The new ann, row 9, joins under the name that the renewed rule already knows, so there is no
  // moment at which she is connected and not blocked.
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("AddUser in-1 ann~2")));
}

TEST_F(XrayServiceTest, WhoUsesUpTheCoreAgainIsKeptOutOfIt) {
  people = {{"ann", 7}, {"bob", 8}};
  EditInbound(1, test::Vless("in-1", {"ann", "bob"}));
  Edit([&](core::Config& config) { config.People = std::make_shared<core::People>(people); });
  Start();
  isMemoryShort = true;
  // The cast gives null if the connections are of another type, and the flood below uses the
  // result unchecked.
  const auto connections =
      std::dynamic_pointer_cast<core::RunConnections>(xray.CurrentProcess()->GetConnections());
  // Feeds log lines in batches of 5000 and pays debts after each batch, until one more message has
  // been told. The test so depends on no exact limit, but it would loop forever if no message
  // came.
  const auto flood = [&] {
    for (const std::size_t before = told.size(); told.size() == before; xray.PayDebts())
      for (int i = 0; i < 5000; ++i)
        connections->Hear("2026/01/02 15:04:05 from 192.0.2.1:7 accepted tcp:a:1 [in-1 -> out] email: ann");
  };
  // The first time there is a message but no removal; the second time he is removed.
  flood();
  EXPECT_THAT(standin.Calls(), IsEmpty()) << "his apps connect again";
  flood();
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 ann"));
  EXPECT_THAT(told.back(), testing::AllOf(StartsWith("ann: "), HasSubstr("kept out for 10 minutes")));
  // Adding him again succeeds for the caller, though the core isn't told: the ban is bound to row
  // 7 and outlasts a change of his data.
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, User("ann")));
  EXPECT_THAT(standin.Calls(), IsEmpty()) << "as after a change of his data";
  EXPECT_THAT(xray.Live().KeptOut(), ElementsAre(7));
}

TEST_F(XrayServiceTest, LiveChangesThatCutNobodyOffCostNoRestart) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const int id = Id();
  const json::object user = User("a");
  EXPECT_TRUE(xray.Live().RemoveUser(1, "a"));
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, user));
  // These calls fail because there is no such user and no inbound 5. Nobody loses a connection by
  // that, so such errors must not lead to a restart.
  EXPECT_FALSE(xray.Live().RemoveUser(1, "never there"));
  EXPECT_FALSE(xray.Live().AddUser("vless", 5, user));
  // A restart between the commit and the call has brought these.
  EXPECT_FALSE(xray.Live().AddUser("vless", 1, user));
  EXPECT_FALSE(xray.Live().AddInbound(inbound));
  // Throws away the calls made so far; what follows is about the comparison alone.
  standin.Calls();
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), IsEmpty());
  EXPECT_EQ(Id(), id);
}

// What is stored went back to what the core began with, without a call: a reset of all clients, say.
TEST_F(XrayServiceTest, UndoesLiveChangesThatAreNoLongerStored) {
  restartOnClientDisable = false;
  EditInbound(1, test::Vless("in-1", {"a"}));
  Start();
  const int id = Id();
  // The live change is made while the argument is evaluated, without touching the store. The
  // second restart proves that the first has finished the work: otherwise the returned list would
  // hold more calls than expected.
  const auto undone = [&](const Result<void>& changed) {
    EXPECT_TRUE(changed);
    standin.Calls();
    EXPECT_TRUE(xray.RestartXray(Force::No));
    EXPECT_TRUE(xray.RestartXray(Force::No));
    return standin.Calls();
  };
  EXPECT_THAT(undone(xray.Live().RemoveUser(1, "a")), ElementsAre(StartsWith("AddUser in-1 a")));
  EXPECT_THAT(undone(xray.Live().AddUser("vless", 1, {{"email", "b"}, {"id", "x"}})),
              ElementsAre("RemoveUser in-1 b"));
  ASSERT_TRUE(xray.Live().RemoveUser(1, "a"));
  // The email is the same but the id and the flow are not, so a comparison by name alone would
  // miss it. Undoing it takes a removal and an addition.
  EXPECT_THAT(undone(xray.Live().AddUser("vless", 1, {{"email", "a"}, {"id", "x"}, {"flow", "other"}})),
              ElementsAre("RemoveUser in-1 a", StartsWith("AddUser in-1 a")));
  EXPECT_THAT(undone(xray.Live().DelInbound(1)), ElementsAre("AddInbound in-1"));
  EXPECT_THAT(undone(xray.Live().AddInbound(test::Vless("in-2", {}))), ElementsAre("RemoveInbound in-2"));
  EXPECT_EQ(Id(), id);
}

TEST_F(XrayServiceTest, ChangesManyUsersTogetherAndOneOfThemInOrder) {
  const core::InboundConfig inbound = test::Vless("in-1", {"ann", "ben", "carl"});
  EditInbound(1, inbound);
  Start();
  // Ann changes twice and must end with the last data. Ben goes, and carl then takes over his
  // name. Dora is added although the one she replaces was never there.
  std::vector<core::AccountChange> changes{
      {.Gone = "ann", .Next = json::object{{"email", "ann"}, {"id", "passing"}}},
      {.Gone = "ben"},
      {.Gone = "never there", .Next = User("dora")},
      {.Gone = "never there"},
      {.Gone = "ann", .Next = User("ann")},
      {.Gone = "carl", .Next = User("ben")},  // the name is free by now
  };
  std::vector<std::string> expected{"ann", "dora", "ben"};
  // emplace_back returns the new element, so each number becomes both an expected user and a
  // change. Together with the six above that makes 606 changes.
  for (int i = 0; i < 600; ++i) changes.push_back({.Next = User(expected.emplace_back(std::to_string(i)))});
  const std::vector<Result<void>> done = xray.Live().ChangeUsers("vless", 1, changes);
  // Only index 3 fails: it removes somebody who isn't there and adds nobody. A missing predecessor
  // is no error as long as there is a successor, as index 2 shows.
  for (std::size_t i = 0; i < changes.size(); ++i) EXPECT_EQ(done[i].has_value(), i != 3) << i;

  standin.Calls();
  // The store now gets the expected outcome. If the comparison has nothing to do, the core holds
  // these users with these data.
  EditInbound(1, test::Vless("in-1", expected, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), IsEmpty());
}

TEST_F(XrayServiceTest, AChangeThatAConcurrentPlanUndoesIsMadeAgain) {
  EditInbound(1, test::Vless("in-1", {"a"}));
  Start();
  const core::InboundConfig moved = test::Vless("in-1", {"a"});
  EditInbound(1, moved);
  // The plan is made with a new port and user a alone; b is stored and added live while the plan
  // waits.
  PauseRestart(Force::No);
  EditInbound(1, test::Vless("in-1", {"a", "b"}, moved.Port));
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, User("b")));
  EXPECT_TRUE(Resume());
  // The plan's replacement of the inbound wipes out b, who had been added to the old one. The
  // service has to remember this, and adds b again when debts are paid.
  EXPECT_THAT(standin.Calls(),
              ElementsAre(StartsWith("AddUser in-1 b"), "RemoveInbound in-1", "AddInbound in-1"));
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("AddUser in-1 b")));
}

// Otherwise whoever has connected to it meanwhile would be cut off.
TEST_F(XrayServiceTest, AnInboundIsSetUpOnceWhetherALiveChangeOrAComparisonIsFaster) {
  Start();
  const core::InboundConfig first = test::Vless("in-1", {"a"});
  EditInbound(1, first);
  // The waiting comparison has in-1 on its list as missing. When it goes on it must look again, or
  // it would set up the inbound a second time.
  PauseRestart(Force::No);
  EXPECT_TRUE(xray.Live().AddInbound(first));
  EXPECT_TRUE(Resume());
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-1"));

  const core::InboundConfig second = test::Vless("in-2", {"b"});
  EditInbound(2, second);
  EXPECT_TRUE(xray.RestartXray(Force::No));
  // Here the comparison came first, so the live call fails and must leave the existing inbound
  // alone.
  EXPECT_FALSE(xray.Live().AddInbound(second));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-2"));

  // The comparison has read an older form than the one that is there by now.
  EditInbound(1, test::Vless("in-1", {"a"}));
  // The plan holds a form with user a on one port, while the store and the core move on to the
  // latest form. The expected single replacement shows that the older form is not put back.
  PauseRestart(Force::No);
  const core::InboundConfig latest = test::Vless("in-1", {"a", "c"});
  EditInbound(1, latest);
  EXPECT_TRUE(xray.Live().ReplaceInbound(latest));
  EXPECT_TRUE(Resume());
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound in-1", "AddInbound in-1"));
}

TEST_F(XrayServiceTest, AChangeThatARestartOvertakesIsMadeUpFor) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  // Forced, so a new process will start from what was read before b was stored.
  PauseRestart();
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EXPECT_TRUE(xray.Live().AddUser("vless", 1, User("b")));
  // AddUser has returned while the check still hangs, so a live change goes to the old core at
  // once and isn't held up by a restart.
  EXPECT_TRUE(IsPaused()) << "the change has waited for the check";
  EXPECT_TRUE(Resume());
  standin.Calls();
  // The new core has never heard of b; the debt noted for the overtaken change brings him.
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("AddUser in-1 b")));
}

// What has one name in a core may have another in the next, where no rule would find it under the first.
TEST_F(XrayServiceTest, AChangeThatWasPreparedForAnEarlierCoreDoesNotReachTheNext) {
  core::InboundConfig inbound = test::Vless("in-1", {"a"});
  StoreWithRule({inbound}, "in-1");
  Start();
  inbound.Tag = "in-2";
  inbound.Port = test::FreePort();
  StoreWithRule({inbound}, "in-2");
  // The hook replaces the core in the middle of preparing the change, after which the names worked
  // out for the old process no longer hold.
  whileAChangeIsPrepared = [this] { Start(); };
  // The call has to fail rather than be sent on: in the new core the inbound began as "in-2", and
  // the prepared change would still speak of "in-1".
  EXPECT_FALSE(xray.Live().ReplaceInbound(inbound));
  whileAChangeIsPrepared = [this] { Start(); };
  EXPECT_FALSE(xray.Live().AddUser("vless", 1, User("b")));
  EXPECT_THAT(standin.Calls(), IsEmpty());
  StoreWithRule({test::Vless("in-2", {"a", "b"}, inbound.Port)}, "in-2");
  // What the failed calls left undone is still owed, and a comparison with the new core delivers
  // it.
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(), Not(IsEmpty()));
}

TEST_F(XrayServiceTest, TheOperatorDoesNotWaitForTheLoader) {
  Start();
  PauseRestart();
  // An error in the core's own words shows that the call got through while a restart was waiting.
  EXPECT_THAT(xray.OverrideBalancer("b", "direct").error().Text, HasSubstr("cannot find tag"));
  EXPECT_TRUE(xray.StopXray());
  EXPECT_TRUE(IsPaused());
  // The restart ends without an error but starts no core, since the stop was given after it.
  EXPECT_TRUE(Resume());
  EXPECT_THAT(standin.Running(), IsEmpty()) << "the stop came later than the restart";
}

TEST_F(XrayServiceTest, ACoreThatDoesNotAnswerIsAskedOnce) {
  const core::InboundConfig inbound = test::Vless("in-1", {});
  EditInbound(1, inbound);
  Start();
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  // Code 4 is gRPC's status for an exceeded deadline. Unlike a plain refusal, it suggests that
  // further calls would each have to wait as long.
  standin.Give("AddUser", {.Error = "Deadline Exceeded", .Code = 4});
  for (const char* email : {"a", "b"})
    EXPECT_FALSE(xray.Live().AddUser("vless", 1, {{"email", email}, {"id", "x"}}));
  // Both additions fail, but just the first was sent. Paying debts asks again and brings both
  // users.
  EXPECT_THAT(standin.Calls(), SizeIs(1));
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(),
              UnorderedElementsAre(StartsWith("AddUser in-1 a"), StartsWith("AddUser in-1 b")));
  EXPECT_TRUE(xray.Live().RemoveUser(1, "a"));
}

TEST_F(XrayServiceTest, RestartsWhenALiveChangeFailed) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const int id = Id();
  // The inbound is still stored, and after a failed removal it isn't certain what the core has. A
  // comparison could not rely on its picture, so even an unforced restart starts a new process.
  standin.Give("RemoveInbound", {.Error = "no"});
  EXPECT_FALSE(xray.Live().DelInbound(1));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(Id(), id);

  // What the next configuration makes up for costs no restart.
  const int second = Id();
  standin.Give("AddUser", {.Error = "no"});
  EXPECT_FALSE(xray.Live().AddUser("vless", 1, {{"email", "b"}, {"id", "x"}}));
  // Both failed additions are part of what is stored now, so the comparison simply makes them
  // again. The second restart below shows that no doubt about the core is left over.
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EditInbound(2, test::Vless("in-2", {}));
  standin.Give("AddInbound", {.Error = "no"});
  EXPECT_FALSE(xray.Live().AddInbound(Stored().InboundConfigs[2]));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), second);
}

TEST_F(XrayServiceTest, HoldsBackWhatTheCoreWouldRefuse) {
  Start();
  const int id = Id();
  const core::Config good = Stored();
  // A rule that names an outbound but no condition is refused.
  Edit([](core::Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  for (const Force force : {Force::Yes, Force::No}) {
    const Result<void> refused = xray.RestartXray(force);
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().Text, StartsWith("xray config refused: "));
    // The held-back text is the error without its "xray " prefix, and it must be the same whether
    // the restart was forced or not.
    EXPECT_EQ("xray " + xray.GetHeldBackConfig(), refused.error().Text);
  }
  EXPECT_EQ(Id(), id);
  EXPECT_THAT(standin.Calls(), IsEmpty());

  // Going back to the good configuration clears the held-back text and needs no new process,
  // because the core was never touched.
  Store(good);
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(xray.GetHeldBackConfig(), "");
  EXPECT_EQ(Id(), id);
}

TEST_F(XrayServiceTest, ARefusalThatShowsLateLeavesTheCoreRunning) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const core::Config old = Stored();
  const int id = Id();
  // The change of the running core fails first, and the check that precedes a restart then refuses
  // the configuration as well. With nothing better to start, the old process stays.
  standin.Give("AddUser", {.Error = "no"});
  standin.Give("test", {.Print = "Failed to start: no\n", .Status = 23});
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EXPECT_EQ(xray.RestartXray(Force::No).error().Text, "xray config refused: Failed to start: no");
  EXPECT_THAT(standin.Running(), ElementsAre(id));
  EXPECT_NE(xray.GetHeldBackConfig(), "");

  Store(old);
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(Id(), id) << "nobody knows how far the changes came";
}

TEST_F(XrayServiceTest, HoldsBackAnInboundThatWouldNotGetItsSocket) {
  EditInbound(1, test::Vless("in-1", {}));
  const core::InboundConfig good = test::Vless("in-2", {});
  EditInbound(2, good);
  Start();
  const int id = Id();
  // Holds a port for as long as the object lives, so that binding it again fails.
  const test::SmallServer other([](test::Peer&) {});
  core::InboundConfig inbound = test::Vless("in-2", {}, other.Port());
  EditInbound(2, inbound);
  EXPECT_FALSE(xray.Live().ReplaceInbound(inbound));
  EXPECT_EQ(xray.RestartXray(Force::No).error().Text,
            fmt::format(R"(xray config refused: inbound "in-2" can't bind 127.0.0.1:{} (tcp): )"
                        "address already in use",
                        other.Port()));
  // This address belongs to a range reserved for documentation, so the machine doesn't have it and
  // the bind fails for another reason than a taken port.
  inbound.Listen = {R"("192.0.2.1")"};
  EditInbound(2, inbound);
  EXPECT_THAT(xray.RestartXray(Force::Yes).error().Text, HasSubstr("cannot assign requested address"));
  EditInbound(2, good);
  const core::Config served = Stored();
  Edit([&](core::Config& config) {
    config.Metrics = {fmt::format(R"({{"listen":"127.0.0.1:{}"}})", other.Port())};
  });
  EXPECT_THAT(xray.RestartXray(Force::No).error().Text, HasSubstr("metrics: can't bind"));
  Store(served);
  EXPECT_THAT(standin.Calls(), IsEmpty());
  EXPECT_EQ(Id(), id);

  // The running core's own ports are free for its successor.
  Edit([](core::Config& config) {
    // The inbound that is left has a new tag but the port which the running core holds. A check
    // that merely tried to bind would refuse it, though the port is released before the successor
    // needs it.
    config.InboundConfigs.pop_back();
    config.InboundConfigs.back().Tag = "renamed";
  });
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
}

TEST_F(XrayServiceTest, AnInboundThatWasAddedLiveMovesToNoTakenPort) {
  Start();
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  ASSERT_TRUE(xray.Live().AddInbound(inbound));
  const test::SmallServer other([](test::Peer&) {});
  // The core has had in-1 only since the live call, not from its start. The check of ports must
  // still notice that the inbound moves to one that is taken.
  EditInbound(1, test::Vless("in-1", {"a"}, other.Port()));
  EXPECT_THAT(xray.RestartXray(Force::No).error().Text, HasSubstr("can't bind"));
}

TEST_F(XrayServiceTest, HoldsBackInboundsThatTakeEachOthersPort) {
  EditInbound(1, test::Vless("in-1", {}));
  Start();
  // Both ports are free for the successor when looked at singly, so the inbounds have to be
  // compared with one another too.
  EditInbound(2, test::Vless("in-2", {}, Stored().InboundConfigs[1].Port));
  const Result<void> refused = xray.RestartXray(Force::Yes);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().Text,
              StartsWith("xray config refused: inbounds \"in-1\" and \"in-2\" both bind"));
  EXPECT_TRUE(xray.IsXrayRunning());
}

TEST_F(XrayServiceTest, ACheckThatNobodyAnswersHoldsNothingBack) {
  Start();
  const int id = Id();
  // Status 139 is how a shell reports death by signal 11 (128 + 11). Such a check has given no
  // verdict on the configuration, so the restart goes ahead.
  standin.Give("test", {.Print = "segmentation fault\n", .Status = 139});
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_NE(Id(), id);
}

// A sound core serves on until somebody repairs the file.
TEST_F(XrayServiceTest, AnExecutableThatCannotBeRunStopsNoCore) {
  Start();
  const int id = Id();
  const std::string program = core::GetBinaryPath(environment);
  const std::string sound = program + ".sound";
  std::filesystem::rename(program, sound);
  // In turn: no file, a text without a format that can be run, a program cut off after 5000 bytes,
  // and a script without permission to execute.
  const std::function<void()> faults[] = {
      [] {},
      [&] { EXPECT_TRUE(WriteFile(program, "half a download", 0755)); },
      [&] { EXPECT_TRUE(WriteFile(program, ReadFile("/bin/true").value().substr(0, 5000), 0755)); },
      [&] { EXPECT_TRUE(WriteFile(program, "#!/bin/sh", 0644)); },
  };
  for (const auto& fault : faults) {
    // Removing the file first makes the empty fault mean a missing program and keeps one fault
    // from leaking into the next.
    std::filesystem::remove(program);
    fault();
    EXPECT_FALSE(xray.RestartXray(Force::Yes));
    EXPECT_NE(xray.GetHeldBackConfig(), "");
    EXPECT_EQ(Id(), id);
  }
  // On POSIX systems a rename replaces an existing target, so the last faulty file needn't be
  // removed first.
  std::filesystem::rename(sound, program);
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_NE(Id(), id);
}

TEST_F(XrayServiceTest, ACoreThatHangsIsReplaced) {
  Start();
  const int id = Id();
  Freeze(id);
  // Stops looking once the id has changed; four looks without a replacement fail the test.
  for (int look = 0; look < 4 && Id() == id; ++look) xray.CheckAnswer();  // one may still be answered
  EXPECT_NE(Id(), id);
  EXPECT_TRUE(xray.GetHealth().Serves);
}

TEST_F(XrayServiceTest, WhoSavesWaitsForNoCoreThatHangsOrIsDown) {
  Start();
  const int id = Id();
  Freeze(id);
  // Returns success without waiting for the frozen core: the id is unchanged, and the replacement
  // happens when debts are paid.
  EXPECT_TRUE(xray.CatchUp("a template"));
  EXPECT_EQ(Id(), id);
  xray.PayDebts();
  EXPECT_NE(Id(), id);

  standin.Crash();
  // The end of the process has to be noticed first, or CatchUp might still take the core for a
  // running one.
  ASSERT_TRUE(xray.CurrentProcess()->WaitForEnd(std::chrono::seconds(30)));
  EXPECT_TRUE(xray.CatchUp("a template"));
  EXPECT_FALSE(xray.IsXrayRunning());
  xray.PayDebts();
  EXPECT_TRUE(xray.IsXrayRunning()) << "what was saved may have repaired it";
}

// Another panel's core shares the port without an error, and would get half of the calls.
TEST_F(XrayServiceTest, ATakenApiPortIsExchanged) {
  const test::SmallServer other([](test::Peer&) {});
  Edit([&](core::Config& config) { config.InboundConfigs.front().Port = other.Port(); });
  Start();
  const int id = Id();
  EXPECT_NE(xray.CurrentProcess()->GetAPIPort(), other.Port());
  EXPECT_TRUE(xray.GetXrayTraffic());
  EXPECT_TRUE(xray.RestartXray(Force::No));
  // The port in use differs from the stored one, but the comparison must take the exchange into
  // account, or it would see a change each time.
  EXPECT_EQ(Id(), id) << "nothing has changed";
}

// With two panels on one server, the template of each proposes the same port for the metrics.
TEST_F(XrayServiceTest, TakenPortsOfTheCoreItselfLeaveNothingOutAndStayHidden) {
  const test::SmallServer api([](test::Peer&) {}), metrics([](test::Peer&) {});
  // Builds a rule that blocks the core's own two ports on local addresses, metrics first. Used
  // with the stored ports and later with the running ones, it shows what should have been
  // exchanged.
  const auto outbounds = [](std::int64_t metricsPort, std::int64_t apiPort) {
    return fmt::format(R"([{{"protocol":"freedom","settings":{{"finalRules":[{{"action":"block",)"
                       R"("ip":["0.0.0.0/8","127.0.0.0/8","::/127"],"port":"{},{}"}}]}}}}])",
                       metricsPort, apiPort);
  };
  Edit([&](core::Config& config) {
    config.InboundConfigs.front().Port = api.Port();
    config.Metrics = {fmt::format(R"({{"listen":"127.0.0.1:{}","tag":"metrics_out"}})", metrics.Port())};
    config.OutboundConfigs = {outbounds(metrics.Port(), api.Port())};
  });
  Start();
  const int id = Id();
  EXPECT_TRUE(xray.GetHealth().LeftOut.empty());
  const auto running = xray.CurrentProcess()->GetConfig();
  const std::string listen(FindText(ParseJson(running->Metrics.Text).value(), "listen"));
  // Takes the number after the last colon of the listening address.
  const std::int64_t port = std::stoi(listen.substr(listen.rfind(':') + 1));
  EXPECT_NE(port, metrics.Port());
  // The new ports must also replace the old ones in the blocking rule, or clients could reach the
  // metrics and the API through the outbound.
  EXPECT_EQ(running->OutboundConfigs.Text, outbounds(port, xray.CurrentProcess()->GetAPIPort()));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), id) << "nothing has changed";
}

TEST_F(XrayServiceTest, TellsWhyTheCoreDoesNotStart) {
  // The same refused rule as for a running core, but here there is none to keep, so the reason
  // must show in the result and the exit status, and the state counts as a crash.
  Edit([](core::Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  const Result<void> started = xray.RestartXray(Force::Yes);
  ASSERT_FALSE(started);
  EXPECT_THAT(started.error().Text, HasSubstr("a rule with no effective fields"));
  EXPECT_THAT(xray.GetXrayResult(), HasSubstr("a rule with no effective fields"));
  EXPECT_EQ(xray.GetXrayErr()->Text, "exit status 23");
  EXPECT_TRUE(xray.DidXrayCrash());
}

TEST_F(XrayServiceTest, WaitsForAPortThatIsStillHeld) {
  // Each order serves for one run: two starts fail on the held port and the third succeeds. Such
  // waiting must not be counted as a crash.
  standin.Give("run", {.Print = "Failed to start: bind: address already in use\n", .Status = 255});
  standin.Give("run", {.Print = "Failed to start: bind: address already in use\n", .Status = 255});
  Start();
  EXPECT_TRUE(xray.IsXrayRunning());
  EXPECT_EQ(crashes, 0);
}

TEST_F(XrayServiceTest, PendingRestartsAreMadeUpFor) {
  Start();
  xray.MayLack("an inbound");
  // The inbound wants the API's port, so the first payment is refused. The debt has to outlive
  // that refusal, for the second payment is made without another note.
  EditInbound(1, test::Vless("in-1", {}, Stored().InboundConfigs.front().Port));
  xray.PayDebts(core::XrayService::Pay::All);  // refused
  EditInbound(1, test::Vless("in-1", {}));
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-1"));
}

TEST_F(XrayServiceTest, LiveChangesTryAgainWhenTheConnectionWasLost) {
  EXPECT_EQ(xray.Live().RemoveUser(1, "a").error().Text, "local xray is not running");
  EditInbound(1, test::Vless("in-1", {"a"}));
  Start();
  // The connection breaks on the first call; the recorded repetition shows that the service sends
  // it once more and that the caller sees just the success.
  standin.Give("RemoveUser", {.Disconnect = true});
  EXPECT_TRUE(xray.Live().RemoveUser(1, "a"));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 a", "RemoveUser in-1 a"));
}

}  // namespace
