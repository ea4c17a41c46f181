// Panels that run on copies of one database, and the nodes from which they hear of each other.
#include "nodes/master_calls.h"

#include "base/text/text.h"
#include "db/record.h"
#include "model/node.h"
#include "runtime/node/leadership.h"
#include "store/schema/init.h"
#include "support/database_fixture.h"

namespace {

using store::Lead;

constexpr UnixMs second = 1000;
constexpr int hour = 3600;

struct Master {
  Master(db::Source source, const std::string& place, const UnixMs& now)
      : Place(place), Now(now), Database(std::move(source)), Writer(Database, [] { return SystemClock(); }) {
    EXPECT_TRUE(store::InitDB(Database));
    EXPECT_TRUE(db::Insert(Database, Node{.Name = "far", .Enable = true}));
    Start();
  }

  void Start() {
    Process = fmt::format("{} {}", Place, Now);
    Leadership.emplace(Database, Writer, Place, [this] { return Now; });
  }

  // Goes on with a copy of the other panel's database, as after a restore, or after its disk was cloned.
  void CopyFrom(Master& other, Lead lead) {
    store::Standing standing = store::GetStanding(other.Database).value();
    standing.Lead = lead;
    EXPECT_TRUE(store::SetStanding(Database, standing));
    Start();
  }

  void Expect(const char* lead, bool isAsked = false) {
    EXPECT_STREQ(store::NameOf(store::GetLead(Database)), lead) << Place;
    EXPECT_EQ(!Leadership->Contested().empty(), isAsked) << Place;
  }

  std::string Place;
  std::string Process;
  std::string Token = "token";
  const UnixMs& Now;
  db::Database Database;
  store::Writer Writer;
  std::optional<runtime::Leadership> Leadership;
};

class MasterCallsTest : public test::DatabaseTest {
 protected:
  // All ask the node how it is.
  void live(int seconds, const std::vector<Master*>& alive) {
    for (int i = 0; i < seconds; ++i) {
      now_ += second;
      for (Master* master : alive) {
        master->Leadership->Look();
        if (i % period_ || !isReached_) continue;
        const std::string others = node_.Meet({master->Token, master->Process, master->Leadership->Claim(1)});
        for (const std::string& claim : Split(others, ',')) told_.insert(claim);
        master->Leadership->Hear(1, isHacked_ ? Join({told_.begin(), told_.end()}, ",") : others);
      }
    }
  }

  void SetUp() override {
    DatabaseTest::SetUp();
    if (IsSkipped()) return;
    old_ = std::make_unique<Master>(Fresh(), "/old", now_);
    new_ = std::make_unique<Master>(Fresh(), "/new", now_);
    live(10, {old_.get()});
  }

  void TearDown() override {
    old_.reset();
    new_.reset();
    DatabaseTest::TearDown();
  }

  UnixMs now_ = 1'000'000;
  nodes::MasterCalls node_{[this] { return now_; }};
  int period_ = 5;
  bool isReached_ = true;
  bool isHacked_ = false;  // then it repeats all claims that it has ever heard
  std::set<std::string> told_;
  std::unique_ptr<Master> old_, new_;
};

TEST_P(MasterCallsTest, ARestoredPanelTakesOverOnceTheOldOneIsSilentAndKeepsThatWhenItComesBack) {
  live(30, {});
  new_->CopyFrom(*old_, Lead::Waits);
  live(8, {new_.get()});
  new_->Expect("waits");
  EXPECT_TRUE(new_->Leadership->MayLeadSoon());
  live(5, {new_.get()});
  new_->Expect("");
  EXPECT_FALSE(new_->Leadership->MayLeadSoon());
  for (int password = 0; password < 3; ++password) ASSERT_TRUE(store::AddSecret(new_->Database));
  live(7 * 24, {new_.get()});

  old_->Start();
  EXPECT_FALSE(old_->Leadership->IsReady()) << "its bots must not answer people yet";
  for (int i = 0; i < 15; ++i) {
    live(1, {old_.get(), new_.get()});
    EXPECT_FALSE(old_->Leadership->IsReady()) << "it changes nothing on the nodes meanwhile";
  }
  new_->Expect("");
  old_->Expect("replaced");
  EXPECT_FALSE(old_->Leadership->MayLeadSoon()) << "orders would wait for ever";

  ASSERT_TRUE(old_->Leadership->TakeOver());  // the operator moves back
  live(15, {old_.get(), new_.get()});
  old_->Expect("");
  new_->Expect("", true);  // it could be somebody who had the database before those passwords
  ASSERT_TRUE(new_->Leadership->StepBack());
  live(15, {old_.get(), new_.get()});
  old_->Expect("");
  new_->Expect("replaced");
}

TEST_P(MasterCallsTest, ARestoredPanelLeavesTheNodesToOneThatIsAliveUntilTheOperatorSaysOtherwise) {
  for (const int period : {5, 10}) {  // fleets can be slow
    period_ = period;
    new_->CopyFrom(*old_, Lead::Waits);
    live(40, {old_.get(), new_.get()});
    new_->Expect("rests");
    live(hour, {new_.get()});  // the other one restarts, and takes its time
    new_->Expect("rests");
    live(20, {old_.get(), new_.get()});
    old_->Expect("");
  }
  ASSERT_TRUE(new_->Leadership->TakeOver());
  live(40, {old_.get(), new_.get()});
  new_->Expect("");
  old_->Expect("replaced");
}

// Whoever clones his server mostly stops it for that, and starts either of the two first.
TEST_P(MasterCallsTest, ACloneNeverDisturbsThePanelAtHome) {
  const std::vector<std::vector<int>> lives{
      // how long the clone lives alone, both live, the clone lives alone again, and both live again
      {0, 60, 0, 60},    {60, 60, 0, 60}, {14, 60, 0, 0},
      {600, 30, 30, 60}, {5, 5, 10, 60},  {0, 8, hour / 2, 60}};
  for (const std::vector<int>& spans : lives) {
    SCOPED_TRACE(fmt::format("{}", fmt::join(spans, " ")));
    live(30, {old_.get()});
    new_->CopyFrom(*old_, Lead::Leads);
    for (std::size_t i = 0; i < spans.size(); i += 2) {
      live(spans[i], {new_.get()});
      if (spans[i]) old_->Start();
      for (int j = 0; j < spans[i + 1]; ++j) {
        live(1, {new_.get(), old_.get()});
        EXPECT_TRUE(old_->Leadership->Leads());
      }
    }
    old_->Expect("");
    if (spans[3]) new_->Expect("rests");
  }
}

TEST_P(MasterCallsTest, OfTwoPanelsWithTheSameRightBothGoOnUntilTheOperatorHasChosen) {
  for (const bool isOld : {true, false}) {
    new_->CopyFrom(*old_, Lead::Leads);
    live(hour + 1, {new_.get()});  // it is at home there now
    for (int i = 0; i < 60; ++i) {
      live(1, {new_.get(), old_.get()});
      EXPECT_TRUE(old_->Leadership->Leads() && new_->Leadership->Leads());
    }
    for (Master* master : {old_.get(), new_.get()}) master->Expect("", true);

    const auto& [one, other] = isOld ? std::pair(old_.get(), new_.get()) : std::pair(new_.get(), old_.get());
    if (isOld) ASSERT_TRUE(one->Leadership->TakeOver());
    else ASSERT_TRUE(other->Leadership->StepBack());
    live(30, {new_.get(), old_.get()});
    one->Expect("");
    other->Expect("replaced");
  }
}

TEST_P(MasterCallsTest, ARestoredPanelThatReachesNoNodeLeavesThemToTheOldOneOnceItDoes) {
  new_->CopyFrom(*old_, Lead::Waits);
  isReached_ = false;
  live(40, {old_.get(), new_.get()});
  new_->Expect("");
  isReached_ = true;
  live(1, {old_.get(), new_.get()});
  EXPECT_FALSE(new_->Leadership->Leads()) << "before it could change anything there";
  EXPECT_TRUE(new_->Leadership->MayLeadSoon());
  live(15, {old_.get(), new_.get()});
  new_->Expect("rests");
  old_->Expect("");
}

TEST_P(MasterCallsTest, APanelThatGoesOnWithAnOlderCopyOfItsOwnSaysSoUntilSomebodyHasSeenIt) {
  store::Standing before = store::GetStanding(old_->Database).value();
  for (const Lead lead :
       {Lead::Waits, Lead::Leads}) {  // after a restore by hand, and without anybody's doing
    ASSERT_TRUE(old_->Leadership->TakeOver());
    live(10, {old_.get()});
    before.Lead = lead;
    ASSERT_TRUE(store::SetStanding(old_->Database, before));
    old_->Start();  // its nodes still know the claims of the process that has just ended
    live(1, {old_.get()});
    EXPECT_TRUE(old_->Leadership->IsReady());
  }
  old_->Leadership->FoundOlder();
  old_->Start();
  live(60, {old_.get()});
  old_->Expect("older");
  ASSERT_TRUE(old_->Leadership->TakeOver());
  old_->Leadership->FoundOlder();  // of another node
  old_->Expect("");
}

TEST_P(MasterCallsTest, AHackedNodeCannotEndItsMasterWithOldClaims) {
  isHacked_ = true;
  new_->CopyFrom(*old_, Lead::Rests);
  ASSERT_TRUE(new_->Leadership->TakeOver());  // it is tried out as the main panel, and ended
  live(20, {old_.get(), new_.get()});
  old_->Expect("replaced");
  ASSERT_TRUE(old_->Leadership->TakeOver());
  for (int start = 0; start < 3; ++start) {
    for (int i = 0; i < 60; ++i) {
      live(1, {old_.get()});
      EXPECT_TRUE(old_->Leadership->Leads());
      old_->Expect("");
    }
    old_->Start();
  }
}

TEST_P(MasterCallsTest, NobodyWithoutTheTokenAndTheDatabaseTakesAPanelsPlace) {
  new_->CopyFrom(*old_, Lead::Rests);
  new_->Token = "another";
  ASSERT_TRUE(new_->Leadership->TakeOver());
  live(30, {new_.get(), old_.get()});
  old_->Expect("");

  new_->Token = "token";
  store::Standing standing = store::GetStanding(new_->Database).value();
  standing.Secrets = {"guessed"};
  ASSERT_TRUE(store::SetStanding(new_->Database, standing));
  new_->Start();
  live(30, {new_.get(), old_.get()});
  old_->Expect("");

  new_->CopyFrom(*old_, Lead::Rests);
  ASSERT_TRUE(store::AddSecret(old_->Database));  // with a new password
  ASSERT_TRUE(new_->Leadership->TakeOver());
  live(30, {new_.get(), old_.get()});
  EXPECT_TRUE(old_->Leadership->Leads());
  old_->Expect("", true);  // whoever had the database before can only have the operator asked
}

TEST_P(MasterCallsTest, ARestoredPanelWithoutNodesTakesOverAtOnce) {
  new_->CopyFrom(*old_, Lead::Waits);
  ASSERT_TRUE(new_->Database.Execute("UPDATE nodes SET enable = ?", false));
  isReached_ = false;
  live(1, {new_.get()});
  new_->Expect("");
  EXPECT_TRUE(new_->Leadership->IsReady());
}

TEST_ON_BOTH_ENGINES(MasterCallsTest);

}  // namespace
