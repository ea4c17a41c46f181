#include "runtime/node/resets.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/clients/record.h"
#include "model/inbounds/inbound.h"
#include "store/nodes/inbound_resets.h"
#include "support/recording_runtime.h"
#include "support/store_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class NodeResetsTest : public test::StoreTest {
 protected:
  void queue(const std::vector<std::string>& emails) {
    for (const std::string& email : emails)
      ASSERT_TRUE(db::Insert(Database(), NodePendingReset{.NodeId = 3, .Email = email, .QueuedAt = 1}));
  }
  std::vector<std::string> queued() {
    return Database().Query<std::string>("SELECT email FROM node_pending_resets ORDER BY id").value();
  }
  std::string deliver() {
    const auto node = router_.RuntimeFor(3).value();
    const auto done = resets_->DeliverNodeResets(Context(), 3, *node);
    return done ? "" : done.error().Text;
  }

  void SetUp() override {
    StoreTest::SetUp();
    if (!IsSkipped()) resets_.emplace(Database(), Writer(), router_, TestClock());
  }
  void TearDown() override {
    resets_.reset();
    StoreTest::TearDown();
  }

  test::RecordingRouter router_;
  std::optional<runtime::NodeResets> resets_;
};

TEST_P(NodeResetsTest, OneClientHoldsUpNoOther) {
  queue({"stubborn", "unknown", "ann"});
  router_.Answer = [](const std::string& call) -> Result<void> {
    if (call.ends_with("stubborn")) return FailAs(runtime::NodeRefused, "no");
    if (call.ends_with("unknown")) return FailAs(runtime::MissingOnNode, "not found");
    return {};
  };
  EXPECT_EQ(deliver(), "no");
  EXPECT_THAT(queued(), ElementsAre("stubborn"));
}

TEST_P(NodeResetsTest, WhatWasTakenIsNotSentAgainAfterTheNodeIsCutOff) {
  queue({"ann", "bob", "eve"});
  router_.Answer = [](const std::string& call) -> Result<void> {
    if (call.ends_with("bob")) return Fail("timeout");
    return {};
  };
  EXPECT_EQ(deliver(), "timeout");
  EXPECT_EQ(router_.Calls().size(), 2);
  EXPECT_THAT(queued(), ElementsAre("bob", "eve"));
}

TEST_P(NodeResetsTest, NobodyIsResetInPlaceOfAnother) {
  const auto addRow = [&](const char* email, const char* there) {
    ClientTraffic row{.Email = email};
    row.Id = db::Insert(Database(), row).value();
    ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = email}));
    ASSERT_TRUE(db::Insert(Database(),
                           NodeClientTraffic{.NodeId = 3, .Email = there, .ClientId = row.Id, .RowId = 1}));
  };
  addRow("ann", "ann");
  addRow("bob", "eve");
  addRow("eve", "bob");
  queue({"ann", "bob", "eve"});
  EXPECT_EQ(deliver(), "");
  EXPECT_THAT(router_.Calls(), ElementsAre("node 3: ResetClientTraffics of ann"));
  EXPECT_THAT(queued(), ElementsAre("bob", "eve")) << "until the node knows them by these names";
}

TEST_P(NodeResetsTest, InboundsAreResetToo) {
  for (const char* tag : {"stubborn", "unknown", "web"})
    ASSERT_TRUE(db::Insert(Database(), Inbound{.Tag = tag, .NodeID = 3}));
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Tag = "elsewhere", .NodeID = 4}));
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Tag = "here"}));
  ASSERT_TRUE(Writer().Run(store::QueueAllInboundResets));
  queue({"ann"});
  router_.Answer = [&](const std::string& call) -> Result<void> {
    if (call.ends_with("stubborn")) return FailAs(runtime::NodeRefused, "no");
    if (call.ends_with("unknown")) return FailAs(runtime::MissingOnNode, "not found");
    // Reset again meanwhile, in the same moment of the clock.
    if (call.ends_with("web")) {
      EXPECT_TRUE(Writer().Run([](store::Write& write) { return store::QueueInboundReset(write, 3); }));
    }
    return {};
  };
  EXPECT_EQ(deliver(), "no");
  EXPECT_THAT(queued(), IsEmpty());
  EXPECT_EQ(Database().Query<std::string>("SELECT tag FROM node_pending_inbound_resets queued "
                                          "JOIN inbounds ON inbounds.id = inbound_id ORDER BY tag"),
            (std::vector<std::string>{"elsewhere", "stubborn", "web"}));
}

TEST_P(NodeResetsTest, ManyGoInOneCall) {
  std::vector<std::string> emails(432);
  for (std::size_t i = 0; i < emails.size(); ++i) emails[i] = std::to_string(i);
  queue(emails);
  EXPECT_EQ(deliver(), "");
  EXPECT_THAT(router_.Calls(), ElementsAre("node 3: ResetClientTraffics of 400 clients",
                                           "node 3: ResetClientTraffics of 32 clients"));
  EXPECT_THAT(queued(), IsEmpty());
}

TEST_P(NodeResetsTest, AResetDuringADeliveryIsSentByIt) {
  queue({"ann"});
  bool isFirst = true;
  router_.Answer = [&](const auto&) -> Result<void> {
    if (!std::exchange(isFirst, false)) return {};
    // Reset again after the node has taken the first reset, and another client with it.
    EXPECT_TRUE(Database().Execute("UPDATE node_pending_resets SET queued_at = queued_at + 1"));
    queue({"bob"});
    EXPECT_EQ(deliver(), "");
    return {};
  };
  EXPECT_EQ(deliver(), "");
  EXPECT_THAT(router_.Calls(),
              ElementsAre("node 3: ResetClientTraffics of ann", "node 3: ResetClientTraffics of ann",
                          "node 3: ResetClientTraffics of bob"));
  EXPECT_THAT(queued(), IsEmpty());
}

TEST_ON_BOTH_ENGINES(NodeResetsTest);

}  // namespace
