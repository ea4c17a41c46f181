#include "store/inbounds/rows.h"

#include "store/clients_fixture.h"

namespace {

class InboundRowsTest : public test::ClientsTest {};

TEST_P(InboundRowsTest, DetachingLeavesTheAttachmentsOfOtherInbounds) {
  AddInbound(1, "vless", R"([{"email": "Иван"}, {"email": "bob"}])");
  AddInbound(2, "vless", R"([{"email": "Иван"}, {"email": "Carl"}])");
  EXPECT_EQ(Write([](store::Write& write) { return store::DetachInbound(write, 2); }), "");
  EXPECT_EQ(Links(), "1:bob 1:Иван");
}

TEST_P(InboundRowsTest, ADeletedInboundLeavesOnlyWhatOutlivesIt) {
  AddInbound(1, "vless", R"([{"email": "ann"}])");
  FillTablesWith("inbound_id", "1");
  EXPECT_EQ(Write([](store::Write& write) { return store::DeleteInbound(write, 1); }), "");
  // Clients keep their traffic, and the others tell later that the inbound was there.
  EXPECT_EQ(TablesWith("inbound_id", "1"), "client_traffics host_tombstones node_seen_inbounds");
}

TEST_ON_BOTH_ENGINES(InboundRowsTest);

}  // namespace
