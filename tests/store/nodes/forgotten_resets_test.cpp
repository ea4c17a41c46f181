#include "store/nodes/forgotten_resets.h"

#include "store/clients_fixture.h"

namespace {

class ForgottenResetsTest : public test::ClientsTest {};

TEST_P(ForgottenResetsTest, OnlyAResetSinceTheCopyWasMadeTakesTheSumThatTheNodeWasTold) {
  using Told = ClientGlobalTraffic;
  using Baseline = NodeClientTraffic;
  struct Case {
    const char* Story;  // and the client's email
    std::optional<Baseline> Known;  // in the copy, in which he has used 100 bytes
    Told Sum;
    std::string After;  // his sum, and what is charged of what the node has counted
    std::int64_t Renewals = 0;  // on the node
  };
  const Case cases[] = {
      {"reset", Baseline{.Up = 10}, {.Up = 30, .OwnUp = 5}, "30 5"},
      {"has used more since", Baseline{.Up = 10}, {.Up = 140, .OwnUp = 120}, "140 120"},
      {"renewed there", Baseline{.Up = 10, .ResetCount = 0}, {.Up = 30, .OwnUp = 5}, "100 10", 1},
      {"reset, as another node has told", Baseline{.IsBaseline = false}, {.Up = 90, .OwnUp = 5}, "100 5"},
      {"reset and renamed",
       Baseline{.Email = "his name then", .RowId = 8, .Up = 10},
       {.Up = 30, .OwnUp = 5},
       "30 5"},
      {"put there and reset", {}, {.Up = 30, .OwnUp = 5}, "30 5"},
      {"put there", {}, {.Up = 130, .OwnUp = 5}, "100 "},
  };
  std::vector<Told> told;
  Inbound inbound;
  for (const auto& [story, known, sum, after, renewals] : cases) {
    ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = story, .Enable = true}));
    const std::int64_t id =
        db::Insert(Database(), ClientTraffic{.Enable = true, .Email = story, .Up = 100}).value();
    if (known) {
      Baseline row = *known;
      row.NodeId = 4;
      if (row.Email.empty()) row.Email = story;
      row.ClientId = id;
      ASSERT_TRUE(db::Insert(Database(), row));
    }
    const bool isRenamed = known && !known->Email.empty();
    told.emplace_back(sum).Email = isRenamed ? "his name there" : story;
    inbound.ClientStats.push_back(
        {.Id = isRenamed ? 8 : 7, .Enable = true, .Email = told.back().Email, .ResetCount = renewals});
  }
  told.push_back({.Email = "has left the node"});
  WriteDespiteFaults([&](store::Write& write) { return store::MakeUpForResets(write, 4, {inbound}, told); });
  for (const Case& one : cases)
    EXPECT_EQ(Column(fmt::format("SELECT client_traffics.up || ' ' || COALESCE(CAST(charged.up AS TEXT), '') "
                                 "FROM client_traffics LEFT JOIN node_client_traffics charged ON "
                                 "client_id = client_traffics.id AND is_baseline "
                                 "WHERE client_traffics.email = '{}'",
                                 one.Story)),
              one.After)
        << one.Story;
}

TEST_ON_BOTH_ENGINES(ForgottenResetsTest);

}  // namespace
