/*
 * Runs the exchange with nodes against small HTTP nodes whose answers each test lays down, and
 * then looks into the panel's tables. A test inserts a record for each node, sets the answer to
 * the list request and starts a run, either of the job for all nodes or of Sync for one. Run may
 * return while a node has yet to answer, so WaitUntilIdle comes before checks that need the whole
 * exchange. Promises hold an answer back where a test is about waiting; they must be fulfilled
 * before anything waits for that node.
 */
#include "nodes/sync/job.h"

#include <future>

#include <gmock/gmock.h>

#include "db/record.h"
#include "support/small_node.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr const char* listCall = "GET /panel/api/inbounds/list";

class NodeJobTest : public test::WiringTest {
 protected:
  void add(const test::SmallNode& node, const std::string& name) {
    // The name serves as the guid too, so a report that is sorted by guid can call the node
    // "small".
    Node record = node.Record();
    record.Name = record.Guid = name;
    ASSERT_TRUE(db::Insert(Database(), record));
  }

  std::vector<std::string> tags() {
    return Database().Query<std::string>("SELECT tag FROM inbounds ORDER BY tag").value();
  }
};

TEST_P(NodeJobTest, ASlowNodeDelaysNoOtherAndNonsenseChangesNothing) {
  wiring::Wings wings(Storage(), {});
  nodes::NodeTrafficSyncJob& job = wings.Nodes.TrafficSyncJob;
  test::SmallNode good;
  test::SmallNode odd;
  std::promise<void> answers;
  test::SmallNode slow;
  add(good, "good");
  add(odd, "odd");
  add(slow, "slow");
  const char* first = R"([{"id":1,"tag":"web","port":443,"protocol":"vless","enable":true,"settings":"{}"}])";
  const char* second =
      R"([{"id":1,"tag":"web","port":444,"protocol":"vless","enable":true,"settings":"{}"}])";
  good.Succeed(listCall, first);
  odd.Succeed(listCall,
              R"([{"id":1,"tag":"theirs","port":1,"protocol":"vless","enable":true,"settings":"{}"}])");
  job.Run(Context());
  job.WaitUntilIdle();
  EXPECT_THAT(tags(), ElementsAre("theirs", "web"));

  // The handler waits on a shared_future because it may be asked more than once and may be copied,
  // neither of which a plain future allows.
  slow.Do(listCall, [&, wait = answers.get_future().share()](const auto&) {
    wait.wait();
    return test::HttpAnswer("{}");
  });
  for (const char* nonsense : {"[7]", R"([{"tag":""}])", R"([{"tag":["x"]}])", R"("web")", "null"}) {
    odd.Succeed(listCall, nonsense);
    good.Succeed(listCall, second);
    // There is no WaitUntilIdle in this loop, as it would wait for the slow node, which answers
    // only after the checks. What the other two report has to be in the tables without it.
    job.Run(Context());
    EXPECT_THAT(tags(), ElementsAre("theirs", "web")) << nonsense;
  }
  // The new port 444 shows that the good node was merged while the slow one was being waited for.
  // The odd node's inbound keeps port 1 from the first run, since none of its later answers can be
  // used.
  EXPECT_EQ(Database().Query<std::int64_t>("SELECT port FROM inbounds ORDER BY tag"),
            std::vector<std::int64_t>({1, 444}));
  // The slow node must be let go first, or WaitUntilIdle would never return.
  answers.set_value();
  job.WaitUntilIdle();
}

TEST_P(NodeJobTest, ThePagesTellAtOnceWhyAReportIsOfNoUse) {
  wiring::Wings wings(Storage(), {});
  test::SmallNode odd;
  add(odd, "odd");
  for (const auto& [report, reason] :
       {std::pair(R"("web")", "decode inbound list: "),
        {R"([{"port":"high"}])", "decode inbound list: port has a value of the"}}) {
    odd.Succeed(listCall, report);
    wings.Nodes.TrafficSyncJob.Run(Context());
    wings.Nodes.TrafficSyncJob.WaitUntilIdle();
    Node node = db::First<Node>(Database(), "").value();
    wings.Nodes.SyncStates.Fill(node, Now);
    EXPECT_THAT(node.SilentReason, testing::StartsWith(reason));
  }
}

// A shop may send many orders while the panel starts.
TEST_P(NodeJobTest, WhoeverWaitsForReportsLeavesThreadsToOthers) {
  wiring::Wings wings(Storage(), {});
  nodes::NodeTrafficSyncJob& job = wings.Nodes.TrafficSyncJob;
  test::SmallNode small;
  add(small, "small");
  small.Succeed(listCall, "[]");
  // From here until a run has brought reports, HasReports is false and AwaitReports has something
  // to wait for.
  job.ExpectReports();
  EXPECT_FALSE(job.HasReports());
  std::vector<std::future<bool>> callers;
  // With launch::async each caller has a thread of its own. A deferred call would never become
  // ready in wait_for, and the loop below would not end.
  for (int i = 0; i < 33; ++i)
    callers.push_back(std::async(std::launch::async, [&] { return job.AwaitReports(Context()); }));
  // Of 33 callers 32 may wait, and one is refused at once. The loop goes on until that has
  // happened. If the run came earlier, a late caller could find the reports already there and get
  // true as well, which would make 33.
  const auto isTurnedAway = [](auto& caller) { return caller.wait_for(1ms) == std::future_status::ready; };
  while (std::ranges::none_of(callers, isTurnedAway)) continue;
  job.Run(Context());
  EXPECT_TRUE(job.HasReports());
  EXPECT_EQ(std::ranges::count_if(callers, [](auto& caller) { return caller.get(); }), 32);
}

TEST_P(NodeJobTest, AClockThatIsSetBackDelaysNoExchange) {
  wiring::Wings wings(Storage(), {});
  test::SmallNode small;
  add(small, "small");
  small.Succeed(listCall, "[]");
  for (int run = 0; run < 2; ++run) {
    wings.Nodes.TrafficSyncJob.Run(Context());
    wings.Nodes.TrafficSyncJob.WaitUntilIdle();
    EXPECT_THAT(small.Calls(), testing::Contains("GET /panel/api/server/clientIps")) << run;
    // An hour back, so the second run takes place before the time of the first exchange. Whoever
    // only compared the time since then with an interval would now hold still for more than an
    // hour.
    Now -= 3'600'000;
  }
}

TEST_P(NodeJobTest, OnlyAddressesOfItsOwnClientsAreTakenFromANode) {
  wiring::Wings wings(Storage(), {});
  test::SmallNode small;
  add(small, "small");
  small.Succeed(listCall, R"([{"id":1,"tag":"web","port":1,"protocol":"vless","enable":true,
                               "settings":"{\"clients\":[{\"email\":\"ann\",\"enable\":true}]}",
                               "clientStats":[{"email":"ann","enable":true}]}])");
  // The node gives seconds, while Now counts milliseconds.
  const std::string ips = fmt::format(R"([{{"ip":"192.0.2.1","timestamp":{}}}])", Now / 1000);
  // The same address is reported three times: for ann, for somebody who is on no inbound, and for
  // ann under a guid that no node has. Only the first may be stored.
  small.Succeed("POST /panel/api/clients/clientIpsByGuid",
                fmt::format(R"({{"small":{{"ann":{0},"stranger":{0}}},"made up":{{"ann":{0}}}}})", ips));
  wings.Nodes.TrafficSyncJob.Run(Context());
  wings.Nodes.TrafficSyncJob.WaitUntilIdle();
  EXPECT_THAT(Database().Query<std::string>("SELECT node_guid || ' ' || email FROM node_client_ips").value(),
              ElementsAre("small ann"));
}

TEST_P(NodeJobTest, AnImportWaitsForNoSlowNode) {
  wiring::Wings wings(Storage(), {});
  test::SmallNode slow;
  Node record = slow.Record();
  record.ConfigDirty = true;
  record.ConfigDirtyAt = 1;
  ASSERT_TRUE(db::Insert(Database(), record));
  std::promise<void> isAsked;
  std::promise<void> answers;
  int calls = 0;
  slow.Do(listCall, [&, wait = answers.get_future().share()](const auto&) {
    // It is exactly the second call, since a promise can be fulfilled only once and a third call
    // would throw.
    if (++calls == 2) {  // by the reconcile, which may take 30 s
      isAsked.set_value();
      wait.wait();
    }
    return test::HttpAnswer(R"({"success":true,"obj":[]})");
  });
  // The run needs its own thread, as it is held up inside the second list request while this one
  // tries the import.
  const auto run = std::async(std::launch::async, [&] { wings.Nodes.TrafficSyncJob.Run(Context()); });
  isAsked.get_future().wait();
  EXPECT_TRUE(Database().Replace({.Replace = [] { return Result<void>(); }}));
  EXPECT_EQ(calls, 2) << "the rest is for the next run";
  // This must come before the end of the test: the destructor of a future from std::async waits
  // for its thread.
  answers.set_value();
}

TEST_P(NodeJobTest, ASelectedInboundStaysSelectedWhenItIsRenamedOnTheNode) {
  test::SmallNode small;
  Node record = small.Record();
  record.InboundSyncMode = "selected";
  record.InboundTags = {"in-443-tcp", "other"};
  record.Id = db::Insert(Database(), record).value();
  // Both reports give the inbound the id 1, while its tag and port change. Sync is called
  // directly, so the exchange is done when it returns.
  const auto sync = [&](wiring::Wings& wings, const char* tag, int port) {
    small.Succeed(listCall,
                  fmt::format(R"([{{"id":1,"tag":"{}","port":{},"protocol":"vless","settings":"{{}}"}},
                                            {{"id":2,"tag":"other","port":1,"protocol":"vless","settings":"{{}}"}}])",
                              tag, port));
    wings.Nodes.Sync.Run(Context(), record.Id, {});
  };
  {
    wiring::Wings wings(Storage(), {});
    sync(wings, "in-443-tcp", 443);
    sync(wings, "in-444-tcp", 444);
  }
  EXPECT_THAT(tags(), ElementsAre("in-443-tcp", "other"));
  // New wings have nothing in memory from the former ones, so the link between the two tags has to
  // come from the tables.
  wiring::Wings wings(Storage(), {});
  sync(wings, "in-444-tcp", 444);
  EXPECT_THAT(tags(), ElementsAre("in-443-tcp", "other")) << "after a restart";
  // The port follows the node although the tag here still says 443.
  EXPECT_EQ(Database().Query<std::int64_t>("SELECT port FROM inbounds WHERE tag <> 'other'"),
            std::vector<std::int64_t>{444});
}

TEST_P(NodeJobTest, WhatClientsUseWhileTheirNodeIsAwayIsChargedBeforeTheNodeIsChanged) {
  wiring::Wings wings(Storage(), {});
  test::SmallNode small;
  const std::int64_t id = db::Insert(Database(), small.Record()).value();
  std::atomic<int> up = 100;
  small.Do(listCall, [&](const auto&) {
    return test::HttpAnswer(fmt::format(
        R"({{"success":true,"obj":[{{"id":1,"tag":"web","port":1,"protocol":"vless","enable":true,)"
        R"("settings":"{{\"clients\":[{{\"email\":\"ann\",\"enable\":true}}]}}",)"
        R"("clientStats":[{{"email":"ann","enable":true,"up":{}}}]}}]}})",
        up.load()));
  });
  small.Do("POST /panel/api/inbounds/update/1", [&](const auto&) {
    // The node loses its count with the update, as if that restarted it. Whatever hasn't been read
    // by then is gone.
    up = 0;
    return test::HttpAnswer(R"({"success":true})");
  });
  wings.Nodes.Sync.Run(Context(), id, {});
  up = 500;
  Now += 3'600'000;
  // This goes past the store, which would note that the node has to hear of it, so the next
  // statement does that by hand.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET remark = 'changed'"));
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?, config_dirty_at = 1", true));
  wings.Nodes.Sync.Run(Context(), id, {});
  // The 0 proves that the update was sent, and the 500 that the count was read before it. The
  // other way round, the 400 since the first exchange would be lost.
  EXPECT_EQ(up, 0);
  EXPECT_EQ(Database().Query<std::int64_t>("SELECT up FROM client_traffics"), std::vector<std::int64_t>{500});
}

TEST_ON_BOTH_ENGINES(NodeJobTest);

}  // namespace
