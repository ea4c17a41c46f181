#include <gmock/gmock.h>

#include "changes/changes_test.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class InboundClientsTest : public test::ChangesTest {};

TEST_P(InboundClientsTest, AClientThatJoinsIsStoredAndTold) {
  const auto web = AddInbound({.Protocol = "vless", .Settings = {R"({"decryption": "none", "fancy": 1})"}},
                              {Named("ann")});
  EXPECT_THAT(Clients().AddInboundClient(web, {Named("bob"), Named("Ann"), Named("bob")}).value(),
              ElementsAre("bob"));
  EXPECT_THAT(EmailsOn(web), ElementsAre("ann", "bob"));
  EXPECT_THAT(Calls(), ElementsAre("local: AddUser vless-1 bob"));
  EXPECT_EQ(Restarts(), 0);
}

TEST_ON_BOTH_ENGINES(InboundClientsTest);

}  // namespace
