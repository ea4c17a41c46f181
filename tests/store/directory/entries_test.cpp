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
    return std::to_string(found->Inbound->Id);
  }
};

TEST_P(ClientLookupsTest, FindTheInboundThatHasTheClient) {
  AddInbound(1, "vless", R"([{"email": "b"}])");
  AddInbound(2, "vless", R"([{"email": "a", "comment": "two"}])");
  const std::int64_t gone = AddTraffic("a", 99);
  AddTraffic("b", 1);
  AddTraffic("lost", 99);
  EXPECT_EQ(InboundOf(store::GetClientInboundByTrafficID(Database(), gone)), "2");
  EXPECT_EQ(InboundOf(store::GetClientInboundByTrafficID(Database(), 12345)), "nobody");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "a")), "2");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "A")), "nobody");
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "lost")), "record not found");

  // The row's inbound no longer has the client.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET inbound_id = 1 WHERE email = 'a'"));
  EXPECT_EQ(InboundOf(store::GetClientInboundByEmail(Database(), "a")), "2");
  EXPECT_EQ(store::GetClientByEmail(Database(), "a")->Client.Comment, "two");
  EXPECT_EQ(store::GetClientByEmail(Database(), "x").error().Text, "Inbound Not Found For Email: x\n");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{}'"));
  EXPECT_EQ(store::GetClientByEmail(Database(), "a").error().Text,
            "Client Not Found In Inbound For Email: a\n");
}

TEST_P(ClientLookupsTest, ListTheEmailsOfAnInbound) {
  AddInbound(1, "vless", R"([{"email": " a "}, {}, {"email": "b"}, {"email": "a"}])");
  EXPECT_EQ(store::EmailsByInbound(Database(), 1), (std::vector<std::string>{"a", "b", "a"}));
  EXPECT_TRUE(store::EmailsByInbound(Database(), 2).error().Is(db::NotFound));
}

TEST_ON_BOTH_ENGINES(ClientLookupsTest);

}  // namespace
