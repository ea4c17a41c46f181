// Panels that run on copies of one database, and the nodes from which they hear of each other.
#include "nodes/master_calls.h"

#include "base/text/text.h"
#include "db/record.h"
#include "model/node.h"
#include "model/panel/rows.h"
#include "runtime/node/headers.h"
#include "runtime/node/leadership.h"
#include "store/schema/init.h"
#include "support/database_fixture.h"

namespace {

using store::Lead;

constexpr UnixMs second = 1000;

struct Master {
  Master(db::Source source, const std::string& process, const UnixMs& now)
      : Process(process),
        Now(now),
        Database(std::move(source)),
        Writer(Database, [] { return SystemClock(); }) {
    EXPECT_TRUE(store::InitDB(Database));
    set("leadSecrets", "secret");
    EXPECT_TRUE(db::Insert(Database, Node{.Name = "far", .Enable = true}));
    Start();
  }

  void Start() {
    const Clock now = [this] { return Now; };
    Leadership.emplace(Database, Writer, now, now);
  }

  void set(const std::string& key, const std::string& value) {
    EXPECT_TRUE(Database.Execute("DELETE FROM settings WHERE key = ?", key));
    EXPECT_TRUE(db::Insert(Database, Setting{.Key = key, .Value = value}));
  }

  // As a restore on the page does.
  void becomeCopy(Lead lead) {
    EXPECT_TRUE(store::SetLead(Database, lead));
    Leadership->Forget();
  }

  std::string State() { return store::NameOf(store::GetLead(Database)); }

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
    old_ = std::make_unique<Master>(Fresh(), "old", now_);
    now_ += second;
    copy_ = std::make_unique<Master>(Fresh(), "copy", now_);
  }

  void TearDown() override {
    old_.reset();
    copy_.reset();
    DatabaseTest::TearDown();
  }

  UnixMs now_ = 1'000'000;
  nodes::MasterCalls node_{[this] { return now_; }};
  int period_ = 5;
  bool isReached_ = true;
  bool isHacked_ = false;  // then it repeats all claims that it has ever heard
  std::set<std::string> told_;
  std::unique_ptr<Master> old_, copy_;
};

TEST_P(MasterCallsTest, ACopyTakesOverOnceTheOldPanelIsSilentAndKeepsThatWhenItComesBack) {
  live(60, {old_.get()});
  copy_->becomeCopy(Lead::Waits);
  live(25, {copy_.get()});
  EXPECT_EQ(copy_->State(), "waits");
  live(10, {copy_.get()});
  EXPECT_EQ(copy_->State(), "");

  old_->Start();
  EXPECT_FALSE(old_->Leadership->HasAsked()) << "its bots must not answer people yet";
  live(1, {old_.get(), copy_.get()});
  EXPECT_EQ(old_->State(), "doubts") << "it changes nothing on the nodes meanwhile";
  EXPECT_TRUE(old_->Leadership->HasAsked());
  live(15, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "");
  EXPECT_EQ(old_->State(), "replaced");

  ASSERT_TRUE(old_->Leadership->TakeOver());  // the operator moves back
  live(15, {old_.get(), copy_.get()});
  EXPECT_EQ(old_->State(), "");
  EXPECT_EQ(copy_->State(), "replaced");
}

TEST_P(MasterCallsTest, ACopyLeavesTheNodesToAPanelThatIsAliveUntilTheOperatorSaysOtherwise) {
  live(10, {old_.get()});
  copy_->becomeCopy(Lead::Waits);
  live(20, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "contested");
  live(3600, {copy_.get()});  // the other one restarts, and takes its time
  EXPECT_EQ(copy_->State(), "contested");
  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(old_->State(), "");

  ASSERT_TRUE(copy_->Leadership->TakeOver());
  live(20, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "");
  EXPECT_EQ(old_->State(), "replaced");
}

TEST_P(MasterCallsTest, ACopyHearsThePanelOfASlowFleet) {
  period_ = 10;
  live(60, {old_.get()});
  copy_->becomeCopy(Lead::Waits);
  live(60, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "contested");
  EXPECT_EQ(old_->State(), "");
}

// It leads at once, as it looks like the old panel after a power failure.
TEST_P(MasterCallsTest, ACopyThatSomebodyHasPutInPlaceByHandStepsBackToo) {
  live(10, {old_.get()});
  copy_->Leadership->FoundOlder();
  EXPECT_EQ(copy_->State(), "older");
  live(15, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "replaced");
  EXPECT_EQ(old_->State(), "");
}

TEST_P(MasterCallsTest, ACopyThatReachesNoNodeYieldsToTheOldPanelOnceItDoes) {
  copy_->becomeCopy(Lead::Waits);
  isReached_ = false;
  live(40, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "");
  isReached_ = true;
  live(1, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "waits") << "before it could change anything there";
  live(15, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "contested");
  EXPECT_EQ(old_->State(), "");
}

TEST_P(MasterCallsTest, APanelThatGoesOnWithAnOlderCopyOfItsOwnSaysSoUntilSomebodyHasSeenIt) {
  live(10, {old_.get()});
  old_->Process = "restarted";
  old_->Start();
  old_->Leadership->FoundOlder();
  live(60, {old_.get()});
  EXPECT_EQ(old_->State(), "older");
  ASSERT_TRUE(old_->Leadership->TakeOver());
  old_->Leadership->FoundOlder();  // of another node
  EXPECT_EQ(old_->State(), "");
}

// Its nodes still know the claims of the process that has just ended.
TEST_P(MasterCallsTest, ACopyFromBeforeTheLatestTakeoverIsCalledOlderAlsoRightAfterTheEndOfThePanel) {
  ASSERT_TRUE(old_->Leadership->TakeOver());
  live(10, {old_.get()});
  ASSERT_TRUE(store::SetTerm(old_->Database, 0));
  old_->Process = "restarted";
  old_->Start();
  live(1, {old_.get()});
  old_->Leadership->FoundOlder();
  live(10, {old_.get()});
  old_->Start();  // somebody is impatient
  live(60, {old_.get()});
  EXPECT_EQ(old_->State(), "older");
}

TEST_P(MasterCallsTest, AHackedNodeCannotEndItsMasterWithOldClaims) {
  isHacked_ = true;
  live(10, {old_.get()});
  copy_->becomeCopy(Lead::Rests);
  ASSERT_TRUE(copy_->Leadership->TakeOver());  // it is tried out as the main panel, and ended
  live(20, {old_.get(), copy_.get()});
  EXPECT_EQ(old_->State(), "replaced");
  ASSERT_TRUE(old_->Leadership->TakeOver());
  for (int start = 0; start < 3; ++start) {
    for (int i = 0; i < 60; ++i) {
      live(1, {old_.get()});
      EXPECT_EQ(old_->State(), "");
    }
    old_->Start();
  }
}

TEST_P(MasterCallsTest, NobodyWithoutTheTokenAndTheDatabaseTakesAPanelsPlace) {
  copy_->becomeCopy(Lead::Rests);
  copy_->Token = "another";
  ASSERT_TRUE(copy_->Leadership->TakeOver());
  live(20, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "");

  copy_->Token = "token";
  copy_->set("leadSecrets", "guessed");
  copy_->Leadership->Forget();
  live(20, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "");

  copy_->set("leadSecrets", "secret");
  copy_->Leadership->Forget();
  ASSERT_TRUE(store::AddSecret(old_->Database));  // with a new password
  live(20, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "") << "whoever had the database before isn't believed any more";

  ASSERT_TRUE(store::AddSecret(copy_->Database));
  old_->set("leadSecrets", "secret");
  live(20, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "replaced") << "the new panel has got a new password";
}

TEST_P(MasterCallsTest, ACopyWithoutNodesTakesOverAtOnce) {
  copy_->becomeCopy(Lead::Waits);
  ASSERT_TRUE(copy_->Database.Execute("UPDATE nodes SET enable = ?", false));
  EXPECT_TRUE(copy_->Leadership->HasAsked());
  live(1, {copy_.get()});
  EXPECT_EQ(copy_->State(), "");
}

TEST_ON_BOTH_ENGINES(MasterCallsTest);

}  // namespace
