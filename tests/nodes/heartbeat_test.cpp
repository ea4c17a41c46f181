/*
 * Runs the heartbeat job against small nodes whose answers the tests choose, and looks at what
 * comes of it: the node's row, the metric history, the events, the log and the tree of nodes. A
 * test adds a row that points to such a node, sets an answer, lets the job run once and reads the
 * row again. Events gather through the Publish hook and are handed over by the run that caused
 * them. The wings can be destroyed and built again on the same storage, which stands for a restart
 * of the panel.
 */
#include "nodes/heartbeat.h"

#include <boost/pfr.hpp>
#include <gmock/gmock.h>

#include "base/logging/logger.h"
#include "db/record.h"
#include "model/events.h"
#include "support/small_node.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* statusCall = "GET /panel/api/server/status";

std::string repeated(const char* text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

class HeartbeatTest : public test::WiringTest {
 protected:
  void SetUp() override {
    WiringTest::SetUp();
    // A skip in the base class ends just its own SetUp, so this one goes on and has to ask before
    // it uses the storage.
    if (!IsSkipped()) start();
  }
  void TearDown() override {
    // The wings work on the base class's storage, so they must go before it does. Their hook also
    // writes to events_, which is declared later and would be destroyed before them.
    wings_.reset();
    WiringTest::TearDown();
  }

  // Also serves as the second half of a restart, after wings_.reset(). An event is kept as type
  // and source in one string, such as "node.down far".
  void start() {
    wings_.emplace(Storage(), wiring::Wings::Hooks{.Publish = [this](const Event& event) {
                     events_.push_back(event.Type + " " + event.Source);
                   }});
  }

  // The status and the guid are set back, so that whatever a test finds there later was written by
  // a heartbeat.
  std::int64_t add(const test::SmallNode& small, const std::string& name) {
    Node node = small.Record();
    node.Name = name;
    node.Status = "unknown";
    node.Guid = "";
    return db::Insert(Database(), node).value();
  }
  Node stored(std::int64_t id) { return db::First<Node>(Database(), "WHERE id = ?", id).value(); }

  // Leaves events_ empty, so each call returns just the events of its own run.
  std::vector<std::string> run() {
    wings_->Nodes.HeartbeatJob.Run(Context());
    return std::exchange(events_, {});
  }

  // Counts points and ignores their values: it tells whether a metric was recorded at all.
  std::size_t points(std::int64_t id, std::string_view metric) {
    return wings_->Host.Monitor.SystemHistory.Aggregate(nodes::NodeMetricKey(id, metric), 2, 60, Now).size();
  }

  std::optional<wiring::Wings> wings_;
  std::vector<std::string> events_;
};

TEST_P(HeartbeatTest, StoresHowEachNodeIs) {
  test::SmallNode good, bad;
  // A memory use of 1 out of 4 is stored as 25 per cent. The cpu has a figure but is also listed
  // as unavailable, so it must get no point in the history. A member of the wrong type does no
  // harm if nobody reads it.
  good.Succeed(statusCall, R"({"cpu":12.5,"mem":{"current":1,"total":4},"uptime":60,"netIO":{"up":5,"down":6},
                               "xray":{"state":"running","version":"25.1"},"panelGuid":"g","panelVersion":"3.9",
                               "unavailableMetrics":["cpu"],"loads":"nonsense that nobody reads"})");
  const std::int64_t first = add(good, "good");
  const std::int64_t second = add(bad, "bad");
  run();
  const Node node = stored(first);
  EXPECT_EQ(fmt::format("{} {} {} {} {} {}", node.Status, node.MemPct, node.XrayVersion, node.Guid,
                        node.NetDown, node.LastHeartbeat),
            fmt::format("online 25 25.1 g 6 {}", Now / 1000));
  EXPECT_EQ(stored(second).LastError, "remote panel reported no status yet; it may still be starting up");
  EXPECT_EQ(points(first, "mem"), 1);
  EXPECT_EQ(points(first, "cpu"), 0);

  // The errors are compared by their beginning, since the parser may add details. In the last
  // answer the text before the question mark must be replaced by an asterisk, so that a token
  // repeated by the node doesn't get into the row.
  for (const auto& [answer, error] : {
           std::pair("<html>", "decode response: line 1, column 1: syntax error"),
           std::pair(R"({"success":true,"obj":{"cpu":"x"}})", "decode response: "),
           std::pair(R"({"success":false,"msg":"secret-token?"})", "remote returned success=false: *?"),
       }) {
    good.Do(statusCall, [answer = std::string(answer)](const auto&) { return test::HttpAnswer(answer); });
    run();
    EXPECT_THAT(stored(first).LastError, testing::StartsWith(error));
    // A failed probe sets the status to offline and empties the core's version, but the guid "g"
    // from the good answer stays.
    EXPECT_EQ(stored(first).Status + stored(first).XrayVersion + stored(first).Guid, "offlineg");
  }
}

TEST_P(HeartbeatTest, EveryFigureOfANodeArrives) {
  test::SmallNode small;
  small.Do(statusCall, [](const auto&) {
    // Without this delay a duration in whole milliseconds could be 0, which the loop below would
    // take for a member left out.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    return test::HttpAnswer(R"({"success":true,"obj":{
        "cpu":12.5,"mem":{"current":1,"total":4},"uptime":60,"netIO":{"up":5,"down":6},"panelVersion":"3.9",
        "xray":{"state":"running","version":"25.1","errorMsg":"left out"},"unavailableMetrics":["swap"]}})",
                            "200 OK", "Date: Thu, 01 Jan 2015 00:00:00 GMT\r\n");
  });
  const std::int64_t id = add(small, "far");
  run();
  NodeHealth health = stored(id);
  // After a success the error must be empty, which is also its default. It is checked here and
  // then replaced, or the loop below would report it as left out.
  EXPECT_EQ(std::exchange(health.LastError, "none"), "");
  // Goes through the members by reflection, so one that is added to NodeHealth later is checked
  // too, and fails here until the probe fills it from this answer.
  boost::pfr::for_each_field(health, [](const auto& value, std::size_t place) {
    EXPECT_NE(value, std::remove_cvref_t<decltype(value)>()) << "Prober::probe leaves out member " << place;
  });
  for (const std::string_view metric : nodes::NodeMetrics) EXPECT_EQ(points(id, metric), 1) << metric;
}

// Tags come from two places: the leftOut list, and the lines of a trouble's reason, each of which
// names an inbound before its own reason. The part "reality" counts, while "endedCertificate"
// doesn't, so "old" is missing from the result. The entries are expected in the order of their
// tags.
TEST_P(HeartbeatTest, ANodeTellsWhichInboundsServeNobody) {
  test::SmallNode small;
  small.Succeed(statusCall, R"({"xray":{"leftOut":[{"tag":"taken","reason":"port 5 is taken"}]},"troubles":[
      {"part":"reality","reason":"inbound \"web\": a.example:443: timeout\ninbound \"tv\": b.example:443: refused"},
      {"part":"endedCertificate","reason":"inbound \"old\": c.example"}]})");
  const std::int64_t id = add(small, "far");
  run();
  EXPECT_THAT(
      wings_->Nodes.Heartbeats.Services().at(id).LeftOut,
      ElementsAre(testing::Pair("taken", "port 5 is taken"), testing::Pair("tv", "b.example:443: refused"),
                  testing::Pair("web", "a.example:443: timeout")));
}

TEST_P(HeartbeatTest, NonsenseIsNeitherStoredNorSentToThePages) {
  test::SmallNode small;
  const std::int64_t id = add(small, "far");
  const std::string longText(100'000, 'x');
  // Each value is wrong in its own way: a negative figure, a quotient that overflows, a zero
  // character, a byte that isn't UTF-8, a text of 100,000 characters, and lists with thousands of
  // empty entries.
  small.Do(statusCall, [&](const auto&) {
    return test::HttpAnswer(
        fmt::format(R"({{"success":true,"obj":{{"cpu":-3,"mem":{{"current":1e308,"total":1e-9}},
                     "panelGuid":"{0}","panelVersion":"3.\u00009","xray":{{"state":"r{1}un","errorMsg":"{0}"}},
                     "unavailableMetrics":["{0}"{2}],"beyondIps":["ann"{2},"{0}"{2}]}}}})",
                    longText, '\xFF', repeated(R"(,"")", 10'000)));
  });
  run();
  const Node node = stored(id);
  // The cpu of -3 becomes 0 and the overflowing memory use 100. The bad characters are taken out
  // of the version and the state, which leaves "3.9" and "run", but the guid that is too long is
  // dropped as a whole, not cut.
  EXPECT_EQ(fmt::format("{} {} {} {} {} '{}'", node.Status, node.CpuPct, node.MemPct, node.PanelVersion,
                        node.XrayState, node.Guid),
            "online 0 100 3.9 run ''");
  EXPECT_LT(ToJson(node).Text.size(), 10'000);
  EXPECT_EQ(Join(wings_->Nodes.Heartbeats.Services().at(id).BeyondIPs, ""), "ann");

  // The message of a refusal comes from the node as well, so the stored error needs a limit of its
  // own.
  small.Refuse(statusCall, longText + "\xFF");
  run();
  EXPECT_EQ(stored(id).Status, "offline");
  EXPECT_LT(stored(id).LastError.size(), 10'000);
}

TEST_P(HeartbeatTest, WhatAnOldAddressAnswersSaysNothingAboutTheNewOne) {
  test::SmallNode small;
  const Node old = stored(add(small, "far"));
  const NodeHeartbeat late{{.LastHeartbeat = Now / 1000}, old.Id, "online", "old"};
  // The row now differs from the record that was probed, as if somebody had edited the node while
  // its answer was under way.
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET port = port + 1"));
  // A late result is no error: the call succeeds, but the row keeps its status and its empty guid,
  // and no point gets into the history.
  EXPECT_TRUE(wings_->Nodes.Heartbeats.UpdateHeartbeat(old, late));
  EXPECT_EQ(stored(old.Id).Status + stored(old.Id).Guid, "unknown");
  ASSERT_TRUE(Database().Execute("DELETE FROM nodes"));
  EXPECT_TRUE(wings_->Nodes.Heartbeats.UpdateHeartbeat(old, late)) << "it was deleted meanwhile";
  EXPECT_THAT(wings_->Host.Monitor.SystemHistory.Aggregate(nodes::NodeMetricKey(old.Id, "mem"), 2, 60, Now),
              IsEmpty());
}

TEST_P(HeartbeatTest, WhoeverHasAnsweredIsNotAwayForAnEarlierProbe) {
  test::SmallNode small;
  const Node node = stored(add(small, "far"));
  const auto statusAfter = [&](const NodeHeartbeat& heartbeat) {
    EXPECT_TRUE(wings_->Nodes.Heartbeats.UpdateHeartbeat(node, heartbeat));
    return stored(node.Id).Status;
  };
  // Must be made before the online heartbeat. It has the same fields set as the last one below, so
  // just the moment of making can tell them apart: this one comes too late to matter, and the last
  // one sets the node offline.
  const NodeHeartbeat early{.Id = node.Id};
  EXPECT_EQ(statusAfter({.Id = node.Id, .Status = "online"}), "online");
  EXPECT_EQ(statusAfter(early), "online");
  EXPECT_EQ(statusAfter({.Id = node.Id}), "offline");
}

TEST_P(HeartbeatTest, AnnouncesADownfallOnceAlsoOverARestart) {
  // With a threshold of 2 the first failure is silent, the second makes the event, and further
  // ones add nothing.
  ASSERT_TRUE(Settings().SetInt("nodeDownThreshold", 2));
  test::SmallNode small;
  add(small, "far");
  EXPECT_THAT(run(), IsEmpty());
  EXPECT_THAT(run(), ElementsAre("node.down far"));
  EXPECT_THAT(run(), IsEmpty());
  // The new wings remember nothing of the earlier runs. That the downfall was already announced,
  // and that "node.up" is still due, must follow from what is stored.
  wings_.reset();
  start();
  EXPECT_THAT(run(), IsEmpty());
  EXPECT_THAT(run(), IsEmpty());
  small.Succeed(statusCall, "{}");
  EXPECT_THAT(run(), ElementsAre("node.up far"));
  EXPECT_THAT(run(), IsEmpty());
}

TEST_P(HeartbeatTest, TheLogTellsOnceWhenANodeGoesAndComes) {
  test::SmallNode small;
  const auto answer = [&](const char* state) {
    small.Succeed(statusCall, fmt::format(R"({{"xray":{{"state":"{}","errorMsg":"no memory"}}}})", state));
  };
  add(small, "far");
  // Marks where this test begins, since the log may hold older lines. GetLogs gives the newest
  // first, so the loop below stops at this mark and puts each line in front to restore the order.
  logger::Info("from here on");
  const std::function<void()> steps[] = {
      [&] { answer("running"); }, [&] { small.Refuse(statusCall, "it is being updated"); },
      [&] { answer("running"); }, [&] { answer("stop"); },
      [&] { answer("error"); },   [&] { answer("running"); },
  };
  // Each state is probed twice to show that the second run logs nothing. The six steps give four
  // lines: the first "running" is no news, and neither is a core in the state "stop", unlike one
  // in "error".
  for (const auto& step : steps) {
    step();
    run();
    run();
  }
  std::vector<std::string> lines;
  for (const std::string& line : logger::GetLogs(100, "info")) {
    if (line.contains("from here on")) break;
    lines.insert(lines.begin(), line.substr(line.find(" - ") + 3));
  }
  EXPECT_THAT(lines, ElementsAre("Node far is away: remote returned success=false: it is being updated",
                                 "Node far is back", "The core of node far is down: no memory",
                                 "The core of node far runs again"));
}

TEST_P(HeartbeatTest, ManyNodesMakeOneEvent) {
  test::SmallNode small;
  // Twelve nodes, 10 to 21: the event names the first ten and counts the other two.
  for (int i = 10; i < 22; ++i) add(small, std::to_string(i));
  EXPECT_THAT(run(), ElementsAre("node.down 10, 11, 12, 13, 14, 15, 16, 17, 18, 19 (+2)"));
}

TEST_P(HeartbeatTest, ANodesOwnNodesAreInTheTreeWhileItIsThere) {
  test::SmallNode small;
  small.Succeed(statusCall, R"({"panelGuid":"g"})");
  // The node lists itself among its descendants; that entry must not appear a second time in the
  // tree.
  small.Succeed("GET /panel/api/server/descendants",
                R"([{"guid":"below","parentGuid":"g","name":"under far"},{"guid":"g","name":"itself"}])");
  add(small, "far");
  run();
  const auto names = [&] {
    const std::vector<Node> tree = wings_->Nodes.Tree.GetNodeTree().value();
    std::vector<std::string> names;
    for (const Node& node : tree)
      names.push_back(node.Name + (node.Transitive ? " below " + node.ParentGuid : ""));
    return names;
  };
  EXPECT_THAT(names(), ElementsAre("far", "under far below g"));
  // A name of 2 MiB makes the list too big to accept. The node is still online, so the tree keeps
  // the list from the run before.
  small.Succeed("GET /panel/api/server/descendants",
                fmt::format(R"([{{"guid":"h","name":"{}"}}])", std::string(2 << 20, 'x')));
  run();
  EXPECT_THAT(names(), ElementsAre("far", "under far below g")) << "every page would get that";
  EXPECT_EQ(wings_->Nodes.Tree.LocalDescendants()->at(0).Guid, "g") << "a master sees only the next level";
  // Once the node itself is offline, the nodes below it leave the tree, while its own row stays.
  small.Refuse(statusCall, "away");
  run();
  EXPECT_THAT(names(), ElementsAre("far"));
}

TEST_P(HeartbeatTest, AnotherPanelBehindTheSameAddressLosesNothing) {
  test::SmallNode small;
  const std::int64_t id = add(small, "n");
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Tag = "web", .NodeID = id, .OriginNodeGuid = "old"}));
  const auto report = [&](const char* guid) {
    small.Succeed(
        statusCall,
        fmt::format(R"({{"xray":{{"version":"25.1"}},"panelVersion":"3.9","panelGuid":"{}"}})", guid));
    // Cleared before each run, so a flag that is set afterwards comes from that run.
    ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
    run();
  };
  const auto origins = [&] {
    return Database().Query<std::string>("SELECT origin_node_guid FROM inbounds").value();
  };
  // Learning the guid for the first time, hearing it again and getting an answer without one are
  // no change of panel. Nothing is marked for another push, and the inbound keeps its origin.
  for (const char* guid : {"old", "old", ""}) {
    report(guid);
    EXPECT_FALSE(stored(id).ConfigDirty) << guid;
  }
  EXPECT_THAT(origins(), ElementsAre("old"));
  const auto remote = wings_->Runtime.Router.RemoteFor(id).value();
  // A different guid means another panel: the router must give out a new remote, the node is
  // marked dirty, and the origin noted for its inbound is emptied, as it named the old panel.
  report("new");
  EXPECT_NE(wings_->Runtime.Router.RemoteFor(id).value(), remote)
      << "it remembers what was pushed to the old panel";
  EXPECT_EQ(stored(id).Guid, "new");
  EXPECT_TRUE(stored(id).ConfigDirty);
  EXPECT_THAT(origins(), ElementsAre(""));
}

TEST_ON_BOTH_ENGINES(HeartbeatTest);

}  // namespace
