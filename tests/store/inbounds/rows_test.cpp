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

TEST_ON_BOTH_ENGINES(InboundRowsTest);

}  // namespace
