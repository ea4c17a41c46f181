#include "store/clients/deletion.h"

#include "store/clients_fixture.h"

namespace {

constexpr UnixMs quarter = 15 * 60'000;

class SyncOrphansTest : public test::ClientsTest {
 protected:
  std::string Emails() { return Column("SELECT email FROM clients ORDER BY email"); }
};

TEST_P(SyncOrphansTest, AreReapedWhenNobodyTookThemBack) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}, {"email": "c"}, {"email": "d"}])");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "a"}));
  EXPECT_EQ(Put(1, R"([{"email": "d"}])"), "");
  const auto mark = [](const char* email) {
    return [=](store::Write& write) { return store::MarkSyncOrphan(write, email); };
  };
  for (const char* email : {"a", "b", "d", ""}) EXPECT_EQ(Write(mark(email)), "");  // c was detached by hand
  Now += quarter - 1;
  EXPECT_EQ(Write(mark("a")), "");  // does not begin anew
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 0);
  EXPECT_EQ(Put(1, R"([{"email": "b"}])"), "");
  EXPECT_EQ(Write(store::ClearSyncOrphanMarks), "");
  EXPECT_EQ(Put(1, "[]"), "");
  Now += 1;
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 2);
  EXPECT_EQ(Emails(), "b c");
  EXPECT_EQ(Column("SELECT email FROM client_traffics"), "");
}

TEST_P(SyncOrphansTest, AreReapedInParts) {
  std::string clients;
  for (int i = 0; i < 401; ++i) clients += fmt::format(R"({}{{"email": "c{}"}})", i ? ", " : "", i);
  AddInbound(1, "vless", "[" + clients + "]");
  EXPECT_EQ(Put(1, "[]"), "");
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sync_orphaned_at = 1"));
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 401);
  EXPECT_EQ(Emails(), "");
}

TEST_ON_BOTH_ENGINES(SyncOrphansTest);

}  // namespace
