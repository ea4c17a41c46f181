/*
 * Checks what becomes of a client's rows across the tables that refer to him by email, client id
 * or subscription id. The first tests delete and rename clients and then read those tables back.
 * The others detach clients from an inbound with Put, mark them as orphans and move Now forward to
 * see whom the reaper takes. In all of them, Write returning "" stands for success.
 */
#include "store/clients/deletion.h"

#include "store/clients/renames.h"
#include "store/clients_fixture.h"

namespace {

class ClientDeletionTest : public test::ClientsTest {};

TEST_P(ClientDeletionTest, DeletesEverythingThatHangsOffAClient) {
  AddInbound(1, "vless", R"([{"email": "a", "subId": "s", "group": "g"}, {"email": "b", "subId": "t"}])");
  // Gives both clients a row in each table, so that whatever b loses along with a shows up.
  const auto fill = [&] {
    for (const char* email : {"a", "b"}) {
      ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = email, .Up = 10, .Down = 4}));
      for (const char* table : {"client_global_traffics", "node_pending_resets"})
        ASSERT_TRUE(Database().Execute(fmt::format("INSERT INTO {}(email) VALUES (?)", table), email));
      ASSERT_TRUE(Database().Execute("INSERT INTO inbound_client_ips(client_email) VALUES (?)", email));
      ASSERT_TRUE(db::Insert(Database(), ClientExternalLink{.ClientId = Row(email).Id}));
      ASSERT_TRUE(db::Insert(Database(), ClientHwid{.SubID = Row(email).SubID, .HwidHash = email}));
    }
  };
  fill();
  const std::vector<ClientRecord> leaving{Row("a")};
  // Joins one column of eight tables, each closed by ";", so an emptied table still keeps its
  // place in the string.
  const auto rest = [&] {
    std::string rows;
    for (const char* of : {"email FROM clients", "email FROM client_traffics",
                           "email FROM client_global_traffics", "email FROM node_pending_resets",
                           "client_email FROM inbound_client_ips", "sub_id FROM client_hwids",
                           "client_id FROM client_external_links", "client_id FROM client_inbounds"})
      rows += Column(fmt::format("SELECT {} ORDER BY 1", of)) + ";";
    return rows;
  };
  // Read up front because the expected text needs the id as a string.
  const std::string b = std::to_string(Row("b").Id);
  WriteDespiteFaults([&](store::Write& write) {
    return store::DeleteClientRecords(write, leaving, store::TrafficData::Deleted);
  });
  EXPECT_EQ(rest(), fmt::format("b;b;b;b;b;t;{0};{0};", b));
  // a was the only one in group g and had 10 up; his deletion leaves that amount in the group's
  // row with a minus sign.
  EXPECT_EQ(Column("SELECT reset_up FROM client_groups"), "-10");

  const std::vector<ClientRecord> last{Row("b")};
  EXPECT_EQ(Write([&](store::Write& write) {
              return store::DeleteClientRecords(write, last, store::TrafficData::Kept);
            }),
            "");
  // With Kept, b's rows stay in client_traffics, client_global_traffics and inbound_client_ips,
  // the second, third and fifth place. The other five tables are empty.
  EXPECT_EQ(rest(), ";b;b;;b;;;;");
}

TEST_P(ClientDeletionTest, EveryTableFollowsAClientToHisNewNameAndForgetsHim) {
  AddInbound(1, "vless", R"([{"email": "ann", "subId": "s"}])");
  const std::string id = std::to_string(Row("ann").Id);
  // The four columns through which tables refer to a client, each with the value that belongs to
  // ann.
  for (const auto& [column, value] :
       {std::pair("email", "ann"), {"client_email", "ann"}, {"client_id", id.c_str()}, {"sub_id", "s"}})
    FillTablesWith(column, value);
  const auto tablesNaming = [&](const char* email) {
    return TablesWith("email", email) + TablesWith("client_email", email);
  };
  const std::string byNodes = "node_client_traffics node_client_ips";  // until they report another name

  EXPECT_EQ(Write([](store::Write& write) {
              return store::RenameClientRows(write, 1, "ann", {.Email = "eve", .SubID = "s"});
            }),
            "");
  EXPECT_EQ(tablesNaming("ann"), byNodes);
  // Row is read while the lambda is made, before the write begins.
  EXPECT_EQ(Write([eve = Row("eve")](store::Write& write) {
              return store::DeleteClientRecords(write, {eve}, store::TrafficData::Deleted);
            }),
            "");
  // The node tables don't appear here because they still say ann, as the rename left them.
  EXPECT_EQ(tablesNaming("eve") + TablesWith("sub_id", "s"), "");
  EXPECT_EQ(TablesWith("client_id", id), "node_client_traffics") << "a node may still report him";
}

TEST_ON_BOTH_ENGINES(ClientDeletionTest);

// 900,000 ms, the time after which a marked client is due.
constexpr UnixMs quarter = 15 * 60'000;

class SyncOrphansTest : public test::ClientsTest {
 protected:
  std::string Emails() { return Column("SELECT email FROM clients ORDER BY email"); }
};

TEST_P(SyncOrphansTest, AreReapedWhenNobodyTookThemBack) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}, {"email": "c"}, {"email": "d"}])");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "a"}));
  // Detaches all four from the inbound but leaves their rows in clients.
  EXPECT_EQ(Put(1, "[]"), "");
  const auto mark = [](const char* email) {
    return [=](store::Write& write) { return store::MarkSyncOrphans(write, {email}); };
  };
  for (const char* email : {"a", "b", "d", ""}) EXPECT_EQ(Write(mark(email)), "");  // c was detached by hand
  // One millisecond short of due. If the second mark of a restarted his time, he would be missing
  // from the count of 2 below.
  Now += quarter - 1;
  EXPECT_EQ(Write(mark("a")), "");  // does not begin anew
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 0);
  // Being listed again clears b's mark, and detaching him once more does not bring it back, so he
  // outlives the reaping.
  EXPECT_EQ(Put(1, R"([{"email": "b"}])"), "");
  EXPECT_EQ(Put(1, "[]"), "");
  Now += 1;
  // Exactly a quarter of an hour counts as due. a and d go; b was taken back and c never marked.
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 2);
  EXPECT_EQ(Emails(), "b c");
  EXPECT_EQ(Column("SELECT email FROM client_traffics"), "");
}

TEST_P(SyncOrphansTest, TakeNothingOfOtherClientsWithThem) {
  AddInbound(1, "vless", R"([{"email": "alone", "subId": "own"}, {"email": "twin", "subId": "shared"}])");
  AddInbound(2, "vless", R"([{"email": "linked", "subId": "shared"}])");
  for (const char* subId : {"own", "shared"})
    ASSERT_TRUE(db::Insert(Database(), ClientHwid{.SubID = subId, .HwidHash = "phone"}));
  EXPECT_EQ(Put(1, "[]"), "");
  // Marks linked as well, although he is still in inbound 2, which has to protect him from the
  // reaper.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sync_orphaned_at = 1"));
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 2);
  EXPECT_EQ(Emails(), "linked");
  // twin is gone, but linked uses the same subscription id, so its device stays. Nobody is left
  // with "own".
  EXPECT_EQ(Column("SELECT sub_id FROM client_hwids"), "shared");
}

TEST_P(SyncOrphansTest, AreReapedInParts) {
  std::string clients;
  for (int i = 0; i < 401; ++i) clients += fmt::format(R"({}{{"email": "c{}"}})", i ? ", " : "", i);
  AddInbound(1, "vless", "[" + clients + "]");
  EXPECT_EQ(Put(1, "[]"), "");
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sync_orphaned_at = 1"));
  // A single call has to take all 401, however many parts it needs.
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 401);
  EXPECT_EQ(Emails(), "");
}

TEST_ON_BOTH_ENGINES(SyncOrphansTest);

}  // namespace
