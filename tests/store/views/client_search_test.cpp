#include "store/views/client_search.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/clients/record.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "store/clients_fixture.h"
#include "store/views/bots.h"

namespace {

using testing::ElementsAre;

class ClientSearchTest : public test::ClientsTest {
 protected:
  void SetUp() override {
    ClientsTest::SetUp();
    if (IsSkipped()) return;
    AddInbound(2, "vless", R"([{"email": "ann", "tgId": 5}, {"email": "Ümit", "tgId": 6}])");
    AddInbound(1, "vless", R"([{"email": "bob_1", "tgId": 5}, {"email": "ann", "tgId": 5}])");
    ASSERT_TRUE(Database().Execute("UPDATE inbounds SET remark = 'Home', enable = ? WHERE id = 1", true));
    ASSERT_TRUE(Database().Execute("UPDATE inbounds SET remark = 'Büro', enable = ? WHERE id = 2", false));
    ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "eve"}));
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "bob_1", .Up = 5, .Down = 6}));
  }
  std::vector<std::string> find(const store::ClientSearch& search) {
    std::vector<std::string> found;
    const auto clients = store::SearchClients(Database(), search, Now).value();
    for (const store::FoundClient& client : clients)
      found.push_back(fmt::format("{} on {}, {}", client.Email, client.Remark, client.Used));
    return found;
  }
};

TEST_P(ClientSearchTest, ListsEachClientOnceUnderItsFirstInbound) {
  EXPECT_THAT(find({}), ElementsAre("ann on Home, 0", "bob_1 on Home, 11", "Ümit on Büro, 0", "eve on , 0"));
  EXPECT_THAT(find({.Offset = 1, .Most = 1}), ElementsAre("bob_1 on Home, 11"));
  EXPECT_THAT(find({.InboundId = 2}), ElementsAre("ann on Büro, 0", "Ümit on Büro, 0"));
  EXPECT_THAT(find({.Text = " ANN home"}), ElementsAre("ann on Home, 0"));
  EXPECT_THAT(find({.Text = "eve"}), ElementsAre("eve on , 0"));
  EXPECT_THAT(find({.Text = "ümit"}), ElementsAre("Ümit on Büro, 0"));
  EXPECT_THAT(find({.Text = "b_1"}), ElementsAre("bob_1 on Home, 11"));
  EXPECT_THAT(find({.Text = "n_"}), ElementsAre());
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = 'k3j5' WHERE email = 'ann'"));
  EXPECT_THAT(find({.Text = "https://a.example/sub/k3j5"}), ElementsAre("ann on Home, 0"));
  ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "b"}));
  EXPECT_THAT(find({.Text = "b"}), ElementsAre("b on , 0", "bob_1 on Home, 11", "Ümit on Büro, 0"));
  EXPECT_EQ(store::CountClients(Database()).value(), 5);
}

TEST_P(ClientSearchTest, TelegramUsersAreListedOnce) {
  EXPECT_THAT(store::GetTelegramUsers(Database()).value(), ElementsAre(5, 6));
  EXPECT_THAT(store::GetTelegramUsersOfEnabledInbounds(Database()).value(), ElementsAre(5));
}

TEST_ON_BOTH_ENGINES(ClientSearchTest);

}  // namespace
