#include "nodes/sync/job.h"

#include <future>

#include <gmock/gmock.h>

#include "db/record.h"
#include "support/small_node.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using testing::ElementsAre;

constexpr const char* listCall = "GET /panel/api/inbounds/list";

class NodeJobTest : public test::WiringTest {
 protected:
  void add(const test::SmallNode& node, const std::string& name) {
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

  slow.Do(listCall, [&, wait = answers.get_future().share()](const auto&) {
    wait.wait();
    return test::HttpAnswer("{}");
  });
  for (const char* nonsense : {"[7]", R"([{"tag":""}])", R"([{"tag":["x"]}])", R"("web")", "null"}) {
    odd.Succeed(listCall, nonsense);
    good.Succeed(listCall, second);
    job.Run(Context());
    EXPECT_THAT(tags(), ElementsAre("theirs", "web")) << nonsense;
  }
  EXPECT_EQ(Database().Query<std::int64_t>("SELECT port FROM inbounds ORDER BY tag"),
            std::vector<std::int64_t>({1, 444}));
  answers.set_value();
  job.WaitUntilIdle();
}

TEST_ON_BOTH_ENGINES(NodeJobTest);

}  // namespace
