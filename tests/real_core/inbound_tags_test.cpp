// Inbounds whose tags change, and pass to others, while their clients connect without a pause.
#include "base/json/json_members.h"
#include "real_core/real_core_fixture.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

// Moves, renames, deletes and adds inbounds while apps keep connecting, and checks that the rules
// of the routing go on meaning the same inbound. Rules know an inbound by its tag, and a tag that
// the panel chooses contains the port, so moving an inbound can change its tag and a deleted one's
// tag can pass to the next on that port. Requests only store a change; some tests reconcile at
// once, others put it off on purpose to see what holds in the meantime.
class InboundTagsTest : public test::RealCoreTest {
 protected:
  // Asks for the stored state, since the object that the test got when it added the inbound keeps
  // the old tag.
  std::string TagOf(const json::object& inbound) { return std::string(FindText(Stored(inbound), "tag")); }

  void Move(const json::object& inbound, std::int64_t port) {
    // Sends the whole inbound back with only the port changed, so the old tag goes along as it
    // would from a form.
    json::object edited = Stored(inbound);
    edited["port"] = port;
    Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), edited);
  }

  void Delete(const json::object& inbound) {
    Do(fmt::format("/inbounds/del/{}", inbound.at("id").as_int64()));
  }

  // Like AddInbound, with this port.
  json::object AddInboundAt(std::int64_t port, const std::string& tag = "") {
    // With an empty tag the panel chooses one itself from the port, such as in-8443-tcp for 8443.
    // A given tag is kept as it is.
    return Do("/inbounds/add", {{"enable", true},
                                {"tag", tag},
                                {"listen", "127.0.0.1"},
                                {"port", port},
                                {"protocol", "vless"},
                                {"settings", {{"decryption", "none"}, {"clients", json::array()}}},
                                {"streamSettings", {{"network", "tcp"}}}})
        .as_object();
  }

  // Adds a rule that blocks an inbound, behind others that are new each time.
  void Block(const std::string& tag) {
    // Starts from the current template, so rules from earlier calls stay. It doesn't reconcile,
    // which is left to the test.
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    json::array& rules = config.at_pointer("/routing/rules").as_array();
    // The number grows with each call, so two saves with the same tag still differ and the rule
    // that matters moves further down.
    rules.push_back(json::object{{"port", std::to_string(++saves_)}, {"outboundTag", "blocked"}});
    rules.push_back(json::object{{"inboundTag", json::array{tag}}, {"outboundTag", "blocked"}});
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
  }

 private:
  int saves_ = 0;
};

// The app finds the door as soon as it opens, on whatever port.
json::object at(json::object outbound, std::int64_t port) {
  // Works on a copy, so the credentials are shared while the port differs from app to app.
  outbound.at("settings").as_object()["port"] = port;
  return outbound;
}

TEST_P(InboundTagsTest, WhoeverIsBlockedNeverGetsThroughWhilePortsTagsAndRulesChange) {
  const json::object staff = AddInbound("vless"), guests = AddInbound("vless");
  // The inbound goes back and forth between these two, beginning at the first.
  const std::int64_t ports[] = {staff.at("port").as_int64(), test::FreePort()};
  Block(TagOf(staff));
  Reconcile();
  const json::object ann = AddClient(staff, "ann");
  const test::ClientApp bob(AddClient(guests, "bob"));
  ASSERT_TRUE(bob.Download());
  const auto core = CoreProcess();

  // Both apps count here. An attempt where nothing listens at the port counts as a try that didn't
  // get through.
  std::atomic<int> tries = 0, successes = 0;
  // Declared after what the threads use, so that they are stopped and joined before any of it goes
  // away. The port is copied, since the loop's variable is gone by the time they run.
  std::list<std::jthread> restless;
  for (const std::int64_t port : ports)
    restless.emplace_back([&, port](const std::stop_token& stop) {
      const test::ClientApp app(at(ann, port));
      for (; !stop.stop_requested(); ++tries) successes += !app.IsLockedOut();
    });
  const auto expectNoWayThrough = [&](const std::string& after) {
    // Waits for eight more tries of both apps together, so that some of them began after the
    // change. Then both counters return to zero, and a success is reported with the step it
    // belongs to.
    for (const int before = tries; tries < before + 8;) std::this_thread::yield();
    EXPECT_EQ(successes.exchange(0), 0) << after << ", of " << tries.exchange(0) << " tries";
  };
  expectNoWayThrough("at first");
  for (int round = 0; round < 6; ++round) {
    // Round 0 leads to the second port, round 1 back to the first, and so on.
    Move(staff, ports[1 - round % 2]);
    expectNoWayThrough(fmt::format("move {}", round));
    // Rounds 0 and 3 save the template, rounds 1 and 4 reconcile, and after rounds 2 and 5 nothing
    // follows. As three is odd, each of these happens once on either port. The rule itself fits no
    // inbound.
    if (round % 3 == 0) Block(TagOf(guests) + "-nobody");
    if (round % 3 == 1) Reconcile();
    expectNoWayThrough(fmt::format("what follows move {}", round));
  }
  json::object renamed = Stored(staff);
  // The rule was made for the old tag and has to follow the inbound to the new one.
  renamed["tag"] = "staff";
  Do(fmt::format("/inbounds/update/{}", staff.at("id").as_int64()), renamed);
  expectNoWayThrough("a tag of the operator's own");
  EXPECT_TRUE(bob.Download());
  // All this went on without a restart, which could have hidden a gap by closing the ports.
  EXPECT_EQ(CoreProcess(), core);
}

TEST_P(InboundTagsTest, WhoeverGetsADeletedInboundsTagNeitherObeysItsRulesNorPaysForItsClients) {
  // Ann's download has to outlive her inbound in this test, so that there are bytes which could be
  // charged to the wrong one.
  Do("/setting/update", {{"restartXrayOnClientDisable", false}});
  const json::object old = AddInbound("vless");
  const std::int64_t port = old.at("port").as_int64();
  const test::ClientApp ann(AddClient(old, "ann"));
  const test::SlowDownload download = ann.StartDownload();
  Block(TagOf(old));
  Delete(old);
  // Added on the same port before any reconciling, so the panel gives it the same tag while the
  // core still has the old inbound.
  const json::object next = AddInboundAt(port);
  EXPECT_EQ(TagOf(next), FindText(old, "tag"));
  const json::object eve = AddClient(next, "eve");
  Reconcile();
  EXPECT_TRUE(test::ClientApp(eve).Download());
  // Five megabytes on the old connection, after the new inbound has taken over the tag.
  EXPECT_TRUE(download.Fetch(5 << 20)) << "nobody ends it";

  EXPECT_TRUE(Panel().Panel->Wings.Core.Xray.ReadCounters());
  Panel().Panel->Wings.Traffic.Charge.SettleTraffic();
  // The bytes of ann's five megabytes would take the new inbound far above one. The lower bound
  // shows that eve's own download was counted, so the total isn't small just because counting
  // failed.
  EXPECT_LT(Stored(next).at("down").as_int64(), 1 << 20);
  EXPECT_GT(Stored(next).at("down").as_int64(), 100 << 10);
}

TEST_P(InboundTagsTest, WhoeverIsDeletedLosesHisConnectionsWhateverTheTagLooksLike) {
  // Brackets and arrows also stand around the tags in the lines of the core's log, so a careless
  // reading would take the tag or the name apart at the wrong place.
  const json::object inbound = AddInboundAt(test::FreePort(), "home [DE -> NL]");
  const test::ClientApp ann(AddClient(inbound, "ann[DE]")), bob(AddClient(inbound, "bob"));
  const test::SlowDownload ending = ann.StartDownload(), going = bob.StartDownload();
  Do("/clients/del/ann[DE]");
  EXPECT_TRUE(Ends(ending));
  EXPECT_TRUE(going.IsAlive());
  Block("home [DE -> NL]");
  Reconcile();
  EXPECT_TRUE(bob.IsLockedOut()) << "rules know it by its tag";
}

// The panel has rules that keep clients of such an inbound from the machine's own services.
TEST_P(InboundTagsTest, RulesKnowAnInboundBeforeItIsThere) {
  const json::object proxy = AddInbound("mixed", {}, {{"auth", "noauth"}});
  // The configuration before the reconciling. It is looked at again through a fresh call below.
  const auto config = CoreProcess()->GetConfig();
  EXPECT_EQ(core::FindInbound(*config, FindText(proxy, "tag")), nullptr);
  Reconcile();
  EXPECT_NE(core::FindInbound(*CoreProcess()->GetConfig(), FindText(proxy, "tag")), nullptr);

  const std::int64_t port = test::FreePort();
  // The name that the panel will give to an inbound on this port, so the rule is stored before
  // anything bears its tag.
  Block(fmt::format("in-{}-tcp", port));
  const json::object awaited = AddInboundAt(port);
  const test::ClientApp ann(AddClient(awaited, "ann"));
  EXPECT_TRUE(ann.IsLockedOut());
}

TEST_WITH_REAL_CORE(InboundTagsTest);

}  // namespace
