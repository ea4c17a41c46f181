#include "nodes/sync/reconcile.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "support/small_node.h"
#include "support/store_fixture.h"

namespace {

using testing::ElementsAre;

constexpr const char* listCall = "GET /panel/api/inbounds/list";

class ReconcileTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    record_ = small_.Record();
    record_.InboundsAdoptedAt = 1;
    remote_.emplace(record_, transport_);
  }

  std::int64_t add(const std::string& tag, std::int64_t port, const std::string& origin = "") {
    return db::Insert(Database(), Inbound{.Enable = true,
                                          .Port = port,
                                          .Protocol = "vless",
                                          .Settings = {"{}"},
                                          .Tag = tag,
                                          .NodeID = record_.Id,
                                          .OriginNodeGuid = origin})
        .value();
  }

  // Returns the calls that change the node.
  std::vector<std::string> reconcile(const std::string& error = "") {
    const auto done = Combine(nodes::ReconcileNode(Context(), Database(), *remote_, record_)->Refusals);
    EXPECT_EQ(done ? "" : done.error().Text, error);
    std::vector<std::string> calls = small_.Calls();
    std::erase(calls, listCall);
    for (std::string& call : calls) call.erase(0, std::string("POST /panel/api/inbounds/").size());
    return calls;
  }

  test::SmallNode small_;
  const net::HttpClient http_;
  const Codec codec_;
  const runtime::NodeTransport transport_{{.Http = http_, .Codec = codec_}};
  Node record_;
  std::optional<runtime::Remote> remote_;
};

TEST_P(ReconcileTest, ComesToRest) {
  add("n7-web", 1);
  add("new", 2);
  small_.Succeed(listCall, R"([{"id":3,"tag":"web","port":1},{"id":4,"tag":"gone","port":2}])");
  EXPECT_THAT(reconcile(), ElementsAre("del/4", "update/3", "add")) << "the new one needs the port";
  small_.Succeed(listCall, R"([{"id":3,"tag":"web","port":1},{"id":5,"tag":"new","port":2}])");
  EXPECT_THAT(reconcile(), ElementsAre());
}

TEST_P(ReconcileTest, LeavesAloneWhatItDoesNotManage) {
  small_.Succeed(listCall, R"([{"id":3,"tag":"theirs"},{"id":4,"tag":"ours"}])");
  record_.InboundSyncMode = "selected";
  record_.InboundTags = {"n7-ours"};
  record_.InboundsAdoptedAt = 0;
  EXPECT_THAT(reconcile(), ElementsAre()) << "nothing was taken over yet";
  record_.InboundsAdoptedAt = 1;
  EXPECT_THAT(reconcile(), ElementsAre("del/4"));
}

TEST_P(ReconcileTest, OneRefusalHoldsUpNoOther) {
  add("bad", 1);
  add("good", 2);
  small_.Succeed(listCall, R"([{"id":3,"tag":"bad"},{"id":4,"tag":"good"}])");
  small_.Refuse("POST /panel/api/inbounds/update/3", "no certificate");
  const std::string error = R"(reconcile inbound "bad": remote: no certificate)";
  EXPECT_THAT(reconcile(error), ElementsAre("update/3", "update/4"));
  EXPECT_THAT(reconcile(error), ElementsAre("update/3"));
}

TEST_P(ReconcileTest, FollowsAnInboundWhoseTagTheNodeChanged) {
  const std::int64_t moved = add("was", 443, "far-guid");
  add("other", 443);  // the same port over UDP
  small_.Succeed(listCall, R"([{"id":3,"tag":"is","port":443,"protocol":"vless","listen":" "},
                               {"id":4,"tag":"other","port":443,"protocol":"vless"}])");
  EXPECT_THAT(reconcile(), ElementsAre("update/3", "update/4"));
  EXPECT_THAT(reconcile(), ElementsAre());

  // A later change follows it too, and the tag stays the node's.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 444 WHERE id = ?", moved));
  EXPECT_THAT(reconcile(), ElementsAre("update/3"));
  EXPECT_THAT(small_.LastRequest(), testing::HasSubstr("&tag=is&"));
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds WHERE id = ?", moved));
  EXPECT_THAT(reconcile(), ElementsAre("del/3"));
}

TEST_P(ReconcileTest, DeletesNoneOfTwoInboundsThatMayBeTheOne) {
  add("was", 443, "far-guid");
  small_.Succeed(listCall, R"([{"id":3,"tag":"a","port":443,"protocol":"vless"},
                               {"id":4,"tag":"b","port":443,"protocol":"vless"}])");
  EXPECT_THAT(reconcile(R"(reconcile inbound "was": ambiguous compatible remote inbounds)"), ElementsAre());
}

TEST_ON_BOTH_ENGINES(ReconcileTest);

}  // namespace
