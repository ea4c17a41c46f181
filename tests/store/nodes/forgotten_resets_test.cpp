/*
 * Runs one correction over ten clients at once and compares each client's sum, and the part of it
 * charged to node 4, with what his case expects. The loop stores a client with 100 bytes, the copy
 * of node 4's count if the case has one, and the totals the node was told. A single
 * MakeUpForResets call then sees them together, so no two cases may share an email.
 */
#include "store/nodes/forgotten_resets.h"

#include "store/clients_fixture.h"

namespace {

class ForgottenResetsTest : public test::ClientsTest {};

TEST_P(ForgottenResetsTest, OnlyWhatAClientHasUsedBesideHisNodesSinceHisResetIsTakenFromWhatANodeWasTold) {
  using Told = ClientGlobalTraffic;
  using Baseline = NodeClientTraffic;
  struct Case {
    const char* Story;  // and the client's email
    std::optional<Baseline> Known;  // in the copy, in which he has used 100 bytes
    Told Rest;
    // Ends in a space if node 4 has no baseline row for him: "30 " is a sum of 30 with nothing
    // charged.
    std::string After;  // his sum, and what is charged of what the node has counted
    // Reported as the node's ResetCount. With 0 in the copy and 1 reported, the sum stays at 100
    // although only 30 bytes were told.
    std::int64_t Renewals = 0;  // on the node
    // Stored as a baseline of node 5. In the last case 5 told and 95 counted there make up the
    // 100, so nothing is taken off.
    std::int64_t Elsewhere = 0;  // of his bytes, those that another node counts
  };
  const Baseline ten{.RowId = 7, .Up = 10, .ResetCount = 0};
  const Case cases[] = {
      {"reset", ten, {.BesideUp = 30}, "30 0"},
      {"reset, and on another node, which has yet to report", ten, {.BesideUp = 30}, "30 0", 0, 20},
      {"reset, as another node has told", Baseline{.RowId = 7, .Up = 10}, {.BesideUp = 60}, "90 0"},
      {"reset, and another node has told less", Baseline{.RowId = 7, .Up = 10}, {.BesideUp = 95}, "95 0"},
      {"reset and renamed", Baseline{.Email = "then", .RowId = 8, .Up = 10, .ResetCount = 0}, {}, "0 0"},
      {"made anew", Baseline{.RowId = 6, .Up = 10, .ResetCount = 0}, {.BesideUp = 4}, "4 0"},
      {"renewed there", ten, {.BesideUp = 30}, "100 10", 1},
      {"put there and reset", {}, {.BesideUp = 30}, "30 "},
      {"put there", {}, {.BesideUp = 130}, "100 "},
      {"put there from another node", {}, {.BesideUp = 5}, "100 ", 0, 95},
  };
  const std::int64_t far = db::Insert(Database(), Inbound{.Tag = "far", .NodeID = 4}).value();
  std::vector<Told> told;
  Inbound inbound;
  for (const auto& [story, known, rest, after, renewals, elsewhere] : cases) {
    const std::int64_t client = db::Insert(Database(), ClientRecord{.Email = story, .Enable = true}).value();
    ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = client, .InboundId = far}));
    const std::int64_t id =
        db::Insert(Database(), ClientTraffic{.Enable = true, .Email = story, .Up = 100}).value();
    if (elsewhere) {
      ASSERT_TRUE(
          db::Insert(Database(), Baseline{.NodeId = 5, .Email = story, .ClientId = id, .Up = elsewhere}));
    }
    if (known) {
      Baseline row = *known;
      row.NodeId = 4;
      if (row.Email.empty()) row.Email = story;
      row.ClientId = id;
      ASSERT_TRUE(db::Insert(Database(), row));
    }
    const bool isRenamed = known && !known->Email.empty();
    told.emplace_back(rest).Email = isRenamed ? "his name there" : story;
    // A renamed client shares no email with his baseline; only Id 8, the RowId of that baseline,
    // links the two. The other ids start above 100 and so never meet RowId 6, 7 or 8.
    inbound.ClientStats.push_back(
        {.Id = isRenamed ? 8 : 100 + id, .Enable = true, .Email = told.back().Email, .ResetCount = renewals});
  }
  // A told entry for which the node reports no counter and this panel has no client.
  told.push_back({.Email = "has left the node"});
  WriteDespiteFaults(
      [&](store::Write& write) { return store::MakeUpForResets(write, 4, {inbound}, told, false); });
  for (const Case& one : cases)
    EXPECT_EQ(Column(fmt::format("SELECT client_traffics.up || ' ' || COALESCE(CAST(charged.up AS TEXT), '') "
                                 "FROM client_traffics LEFT JOIN node_client_traffics charged ON "
                                 "client_id = client_traffics.id AND is_baseline AND node_id = 4 "
                                 "WHERE client_traffics.email = '{}'",
                                 one.Story)),
              one.After)
        << one.Story;
}

TEST_ON_BOTH_ENGINES(ForgottenResetsTest);

}  // namespace
