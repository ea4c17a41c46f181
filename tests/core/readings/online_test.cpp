#include "core/readings/online.h"

#include <gmock/gmock.h>

#include "core/core_fixture.h"
#include "core/queries.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

TEST(OnlineClients, StayForLessThanOneWindow) {
  core::OnlineClients online;
  online.RefreshLocalOnline({"a"}, {"in-1"}, 0, 20'000);
  online.RefreshLocalOnline({"b"}, {}, 19'999, 20'000);
  EXPECT_THAT(online.GetOnlineClients(), UnorderedElementsAre("a", "b"));
  EXPECT_THAT(online.GetActiveInboundsByGuid("own"), ElementsAre(Pair("own", ElementsAre("in-1"))));
  online.RefreshLocalOnline({}, {}, 20'000, 20'000);
  EXPECT_THAT(online.GetOnlineClients(), ElementsAre("b"));
  EXPECT_THAT(online.GetActiveInboundsByGuid("own"), IsEmpty());
}

TEST(OnlineClients, OfAllPanelsAreListedOnce) {
  core::OnlineClients online;
  online.RefreshLocalOnline({"a"}, {}, 0, 1);
  online.SetNodeOnlineTree(1, {{"guid-1", {"a", "b"}}, {"", {"x"}}, {"guid-2", {}}});
  online.SetNodeOnlineTree(2, {{"guid-1", {"c", "b"}}});
  online.SetNodeActiveInboundTree(2, {{"guid-1", {"in-1", ""}}});
  EXPECT_EQ(online.GetOnlineClients().front(), "a");
  EXPECT_THAT(online.GetOnlineClients(), UnorderedElementsAre("a", "b", "c", "x"));
  EXPECT_THAT(online.GetOnlineClientsByGuid(""), ElementsAre(Pair("guid-1", ElementsAre("a", "b", "c"))));
  EXPECT_THAT(online.GetActiveInboundsByGuid(""), ElementsAre(Pair("guid-1", ElementsAre("in-1"))));
  EXPECT_THAT(online.GetOnlineClientsByGuid("own"),
              ElementsAre(Pair("guid-1", ElementsAre("a", "b", "c")), Pair("own", ElementsAre("a"))));

  online.SetNodeOnlineTree(1, {});
  EXPECT_THAT(online.GetOnlineClients(), UnorderedElementsAre("a", "b", "c"));
  online.RetainNodeOnlineClients([](std::int64_t node) { return node == 1; });
  EXPECT_THAT(online.GetOnlineClientsByGuid(""), IsEmpty());
  EXPECT_THAT(online.GetActiveInboundsByGuid(""), IsEmpty());
}

class OnlineTest : public test::CoreTest {};

TEST_F(OnlineTest, UsersAreAskedForUntilTheCoreCannotTell) {
  EXPECT_EQ(core::GetOnlineUsers(xray.Latest()).value(), std::nullopt);
  Start();
  standin.Set("online", {{"a", {{"192.0.2.1", 7}}}, {"b", json::object()}, {"", {{"192.0.2.1", 7}}}});
  const auto users = core::GetOnlineUsers(xray.Latest()).value().value();
  ASSERT_EQ(users.size(), 2);
  EXPECT_EQ(users[0].Email, "a");
  EXPECT_THAT(users[0].Ips, ElementsAre(FieldsAre("192.0.2.1", 7)));
  EXPECT_THAT(users[1].Ips, IsEmpty());

  standin.Give("GetUsersStats", {.Error = "busy"});
  EXPECT_FALSE(core::GetOnlineUsers(xray.Latest()));
  standin.Give("GetUsersStats", {.Error = "unknown method GetUsersStats", .Code = 12});
  EXPECT_EQ(core::GetOnlineUsers(xray.Latest()).value(), std::nullopt);
  const std::size_t asked = standin.Lines().size();
  EXPECT_EQ(core::GetOnlineUsers(xray.Latest()).value(), std::nullopt);
  EXPECT_EQ(standin.Lines().size(), asked);

  xray.Online().RefreshLocalOnline({"a"}, {}, 0, 1);
  ASSERT_TRUE(xray.RestartXray(core::Force::Yes));
  EXPECT_THAT(xray.Online().GetOnlineClients(), IsEmpty());
}

}  // namespace
