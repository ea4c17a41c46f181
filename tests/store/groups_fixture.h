// ClientsTest with a group "g" of the clients a and b, who have used traffic, and a client c in no group.
// Inbound 1 has all three, inbound 2 is on a node and has a, inbound 3 has c.
#pragma once

#include "model/node.h"
#include "store/clients_fixture.h"
#include "store/traffic/group_totals.h"

namespace test {

class GroupMembersTest : public ClientsTest {
 protected:
  void SetUp() override {
    ClientsTest::SetUp();
    if (IsSkipped()) return;
    const std::int64_t node = db::Insert(Database(), Node{.Name = "n"}).value();
    AddInbound(1, "vless",
               R"([{"email": "a", "group": "g", "x": 1}, {"email": "b", "group": "g"}, {"email": "c"}])");
    AddInbound(2, "vless", R"([{"email": "a", "group": "g"}])", "", node);
    AddInbound(3, "vless", R"([{"email": "c"}])");
    for (const auto& [email, up, down] : {std::tuple("a", 100, 50), {"b", 30, 20}})
      ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = email, .Up = up, .Down = down}));
  }

  // Returns "name clients up down;" for each group.
  std::string List() {
    std::string text;
    const auto groups = store::ListGroups(Database()).value();
    for (const store::GroupSummary& group : groups) {
      text += fmt::format("{} {} {} {};", group.Name, group.ClientCount, group.Up, group.Down);
      EXPECT_EQ(group.TrafficUsed, group.Up + group.Down);
    }
    return text;
  }
};

}  // namespace test
