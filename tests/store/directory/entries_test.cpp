#include "store/clients_fixture.h"
#include "store/directory/attachments.h"

namespace {

class EntriesTest : public test::ClientsTest {};

TEST_P(EntriesTest, ListTheEmailsOfAnInbound) {
  AddInbound(1, "vless", R"([{"email": " a "}, {}, {"email": "b"}, {"email": "a"}])");
  EXPECT_EQ(store::EmailsByInbound(Database(), 1), (std::vector<std::string>{"a", "b", "a"}));
  EXPECT_TRUE(store::EmailsByInbound(Database(), 2).error().Is(db::NotFound));
}

TEST_ON_BOTH_ENGINES(EntriesTest);

}  // namespace
