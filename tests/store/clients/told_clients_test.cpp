/*
 * Checks both ends of what panel and node tell each other about clients. ForNewcomers picks from a
 * message what concerns clients not yet in the directory, and TakeToldClients applies that once
 * they have arrived. ClientsToTell works out the message for a node from the renewals counted here
 * and those that the node last reported.
 */
#include "store/clients/told_clients.h"

#include "db/record.h"
#include "model/traffic/rows.h"
#include "store/clients_fixture.h"

namespace {

class ToldClientsTest : public test::ClientsTest {};

TEST_P(ToldClientsTest, WhoComesToANodeBringsHisRenewalsAndWhoWasDeletedIsGone) {
  AddInbound(1, "vless", R"([{"email": "here"}])");
  Now += 1000;
  for (const char* email : {"gone", "here", "more", "new"})
    ASSERT_TRUE(db::Insert(
        Database(),
        ClientTraffic{.Email = email, .Up = 7, .ResetCount = email == std::string("more") ? 5 : 1}));
  // Has to run before the second inbound is added, while "here" is the only client in the
  // directory. That one is left out, so neither its renewals nor its deletion take effect.
  const store::ToldClients told =
      store::ForNewcomers(Database(),
                          {.Renewals = {{"here", 3}, {"more", 3}, {"new", 3}}, .Deleted = {"gone", "here"}})
          .value();
  AddInbound(2, "vless", R"([{"email": "gone"}, {"email": "here"}, {"email": "more"}, {"email": "new"}])");
  EXPECT_EQ(Put(2, R"([{"email": "here"}, {"email": "more"}, {"email": "new"}])"), "");
  WriteDespiteFaults([&](store::Write& write) { return store::TakeToldClients(write, told); });
  // Reads as email, renewals, "/", upload. "here" keeps 1/7, "more" keeps its higher 5, and "new"
  // rises from 1 to 3, which starts its upload again at 0.
  EXPECT_EQ(Column("SELECT clients.email || reset_count || '/' || up FROM clients JOIN client_traffics ON "
                   "client_traffics.email = clients.email ORDER BY clients.email"),
            "here1/7 more5/7 new3/0");
}

TEST_P(ToldClientsTest, ANodeIsToldOfThoseWhomItCountsLowerAndOfTheDeletedOnesThatItHas) {
  constexpr std::int64_t node = 7;
  AddInbound(1, "vless", R"([{"email": "back"}, {"email": "known"}, {"email": "never"}, {"email": "new"}])",
             "", node);
  AddInbound(2, "vless", R"([{"email": "elsewhere"}])");
  for (const char* email : {"back", "known", "never", "new", "elsewhere", "gone"}) {
    const std::int64_t renewals = email == std::string("never") ? 0 : 2;
    const auto id = db::Insert(Database(), ClientTraffic{.Email = email, .ResetCount = renewals});
    const auto report = [&](std::int64_t counted) {
      const NodeClientTraffic told{
          .NodeId = node, .Email = email, .ClientId = *id, .RowId = *id, .ResetCount = counted};
      ASSERT_TRUE(db::Insert(Database(), told));
    };
    // The node counts 1 where 2 are known here, so it has to be told. "new" has no report at all
    // and is told too.
    if (email == std::string("back")) report(1);  // was taken off it, and renewed elsewhere since
    // "known" is level with the node, so there is nothing to say. "gone" is in no inbound, but the
    // node has reported it and must hear of its deletion.
    if (email == std::string("known") || email == std::string("gone")) report(2);
  }
  EXPECT_EQ(
      ToJson(store::ClientsToTell(Database(), node, 1).value()).Text,
      R"({"renewals":[{"email":"back","renewals":2},{"email":"new","renewals":2}],"deleted":["gone"]})");
  // Narrowed to one client who is up to date, the message is empty.
  EXPECT_EQ(ToJson(store::ClientsToTell(Database(), node, 1, "known").value()).Text, "{}");
}

TEST_ON_BOTH_ENGINES(ToldClientsTest);

}  // namespace
