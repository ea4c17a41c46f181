#include "store/clients/deletion.h"

#include "store/clients/renames.h"
#include "store/clients_fixture.h"
#include "store/schema/tables.h"

namespace {

class ClientDeletionTest : public test::ClientsTest {};

TEST_P(ClientDeletionTest, DeletesEverythingThatHangsOffAClient) {
  AddInbound(1, "vless", R"([{"email": "a", "subId": "s", "group": "g"}, {"email": "b", "subId": "t"}])");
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
  const auto rest = [&] {
    std::string rows;
    for (const char* of : {"email FROM clients", "email FROM client_traffics",
                           "email FROM client_global_traffics", "email FROM node_pending_resets",
                           "client_email FROM inbound_client_ips", "sub_id FROM client_hwids",
                           "client_id FROM client_external_links", "client_id FROM client_inbounds"})
      rows += Column(fmt::format("SELECT {} ORDER BY 1", of)) + ";";
    return rows;
  };
  const std::string b = std::to_string(Row("b").Id);
  WriteDespiteFaults([&](store::Write& write) {
    return store::DeleteClientRecords(write, leaving, store::TrafficData::Deleted);
  });
  EXPECT_EQ(rest(), fmt::format("b;b;b;b;b;t;{0};{0};", b));
  EXPECT_EQ(Column("SELECT reset_up FROM client_groups"), "-10");

  const std::vector<ClientRecord> last{Row("b")};
  EXPECT_EQ(Write([&](store::Write& write) {
              return store::DeleteClientRecords(write, last, store::TrafficData::Kept);
            }),
            "");
  EXPECT_EQ(rest(), ";b;b;;b;;;;");
}

TEST_P(ClientDeletionTest, EveryTableFollowsAClientToHisNewNameAndForgetsHim) {
  // These know him by his name on a node until that tells another, or for half an hour.
  const std::set<std::string> others{"node_client_traffics", "node_client_ips"};
  AddInbound(1, "vless", R"([{"email": "ann", "subId": "s"}])");
  struct Place {
    const db::Table& Table;
    std::string Condition;
  };
  const auto placesOf = [&](const std::map<std::string_view, std::string>& columns) {
    std::vector<Place> places;
    for (const db::Table* table : store::Tables())
      for (const Field& field : table->Columns)
        if (const auto found = columns.find(field.Column);
            found != columns.end() && !others.contains(table->Name))
          places.push_back({*table, fmt::format("{} = '{}'", found->first, found->second)});
    return places;
  };
  const auto rowsAt = [&](const std::vector<Place>& places) {
    std::string rows;
    for (const auto& [table, condition] : places)
      if (Column(fmt::format("SELECT COUNT(*) FROM {} WHERE {}", table.Name, condition)) != "0")
        rows += fmt::format("{}: {}; ", table.Name, condition);
    return rows;
  };
  const auto ofAnn = placesOf({{"email", "ann"}, {"client_email", "ann"}});
  const auto ofEve = placesOf({{"email", "eve"}, {"client_email", "eve"}});
  const auto ofBoth = placesOf({{"client_id", std::to_string(Row("ann").Id)}, {"sub_id", "s"}});
  for (const std::vector<Place>& places : {ofAnn, ofBoth})
    for (const auto& [table, condition] : places) {
      if (Column("SELECT COUNT(*) FROM " + table.Name) == "0") {
        ASSERT_TRUE(db::Insert(Database(), table, table.Blank, "")) << table.Name;
      }
      ASSERT_TRUE(Database().Execute(fmt::format("UPDATE {} SET {}", table.Name, condition)));
    }

  const auto run = [&](const auto& change) { EXPECT_EQ(Write(change), ""); };
  run([](store::Write& write) {
    return store::RenameClientRows(write, 1, "ann", {.Email = "eve", .SubID = "s"});
  });
  EXPECT_EQ(rowsAt(ofAnn), "");
  run([&, eve = Row("eve")](store::Write& write) {
    return store::DeleteClientRecords(write, {eve}, store::TrafficData::Deleted);
  });
  EXPECT_EQ(rowsAt(ofEve) + rowsAt(ofBoth), "");
}

TEST_ON_BOTH_ENGINES(ClientDeletionTest);

constexpr UnixMs quarter = 15 * 60'000;

class SyncOrphansTest : public test::ClientsTest {
 protected:
  std::string Emails() { return Column("SELECT email FROM clients ORDER BY email"); }
};

TEST_P(SyncOrphansTest, AreReapedWhenNobodyTookThemBack) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}, {"email": "c"}, {"email": "d"}])");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "a"}));
  EXPECT_EQ(Put(1, "[]"), "");
  const auto mark = [](const char* email) {
    return [=](store::Write& write) { return store::MarkSyncOrphans(write, {email}); };
  };
  for (const char* email : {"a", "b", "d", ""}) EXPECT_EQ(Write(mark(email)), "");  // c was detached by hand
  Now += quarter - 1;
  EXPECT_EQ(Write(mark("a")), "");  // does not begin anew
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 0);
  EXPECT_EQ(Put(1, R"([{"email": "b"}])"), "");
  EXPECT_EQ(Put(1, "[]"), "");
  Now += 1;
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
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sync_orphaned_at = 1"));
  EXPECT_EQ(store::ReapSyncOrphans(Database(), Writer(), Now), 2);
  EXPECT_EQ(Emails(), "linked");
  EXPECT_EQ(Column("SELECT sub_id FROM client_hwids"), "shared");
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
