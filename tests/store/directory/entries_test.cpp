#include "store/directory/entries.h"

#include "store/clients_fixture.h"

namespace {

class ClientLookupsTest : public test::ClientsTest {
 protected:
  std::int64_t AddTraffic(const char* email, std::int64_t inbound) {
    return db::Insert(Database(), ClientTraffic{.InboundId = inbound, .Email = email}).value();
  }
  std::string InboundOf(const Result<store::ClientInboundLookup>& found) {
    if (!found) return found.error().Text;
    if (!found->Traffic) return "nobody";
    return found->Inbound ? std::to_string(found->Inbound->Id) : "none";
  }
};

TEST_P(ClientLookupsTest, FindWhereAClientIsWhateverInboundHisRowNames) {
  AddInbound(1, "vless", R"([{"email": "b"}])");
  AddInbound(2, "vless", R"([{"email": "a"}])");
  const std::int64_t gone = AddTraffic("a", 99);
  AddTraffic("b", 2);
  AddTraffic("lost", 1);
  EXPECT_EQ(InboundOf(store::GetClientInboundByTrafficID(Database(), gone)), "2");
  EXPECT_EQ(InboundOf(store::GetClientInboundByTrafficID(Database(), 12345)), "nobody");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "a")), "2");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "b")), "1");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "A")), "nobody");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "lost")), "none");
}

TEST_P(ClientLookupsTest, ListTheEmailsOfAnInbound) {
  AddInbound(1, "vless", R"([{"email": " a "}, {}, {"email": "b"}, {"email": "a"}])");
  EXPECT_EQ(store::EmailsByInbound(Database(), 1), (std::vector<std::string>{"a", "b", "a"}));
  EXPECT_TRUE(store::EmailsByInbound(Database(), 2).error().Is(db::NotFound));
}

TEST_ON_BOTH_ENGINES(ClientLookupsTest);

}  // namespace
