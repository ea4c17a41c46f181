// Panels that run on copies of one database, and the node from which they hear of each other.
#include "nodes/master_calls.h"

#include "db/record.h"
#include "model/node.h"
#include "model/panel/rows.h"
#include "runtime/node/leadership.h"
#include "store/schema/init.h"
#include "support/database_fixture.h"

namespace {

using store::Lead;

constexpr UnixMs second = 1000;

struct Master {
  Master(db::Source source, const std::string& process, const UnixMs& now)
      : Process(process),
        Database(std::move(source)),
        Writer(Database, [] { return SystemClock(); }),
        Leadership(Database, Writer, SystemClock, [&now] { return now; }) {
    EXPECT_TRUE(store::InitDB(Database));
    set("panelGuid", "main");
    set("dataId", "secret");
    EXPECT_TRUE(db::Insert(Database, Node{.Name = "far", .Enable = true}));
  }

  void set(const std::string& key, const std::string& value) {
    EXPECT_TRUE(Database.Execute("DELETE FROM settings WHERE key = ?", key));
    EXPECT_TRUE(db::Insert(Database, Setting{.Key = key, .Value = value}));
  }

  // As a restore on the page does.
  void becomeCopy(Lead lead) {
    EXPECT_TRUE(store::KeepLine(Database));
    set("panelGuid", Process);
    set("dataId", Process);
    EXPECT_TRUE(store::SetLead(Database, lead));
  }

  std::string State() { return store::NameOf(store::GetLead(Database)); }

  std::string Process;
  std::string Token = "token";
  db::Database Database;
  store::Writer Writer;
  runtime::Leadership Leadership;
};

class MasterCallsTest : public test::DatabaseTest {
 protected:
  // Those who lead work on the node, and all ask how it is.
  void live(int seconds, const std::vector<Master*>& alive) {
    for (int i = 0; i < seconds; ++i) {
      now_ += second;
      for (Master* master : alive) {
        master->Leadership.Look();
        if (i % 5) continue;
        const nodes::MasterCalls::Caller caller{master->Token, master->Process, master->Leadership.Claim()};
        if (store::Leads(master->Database)) node_.Note(caller);
        master->Leadership.Hear(node_.OthersOf(caller), now_);
      }
    }
  }

  void SetUp() override {
    DatabaseTest::SetUp();
    if (IsSkipped()) return;
    old_ = std::make_unique<Master>(Fresh(), "old", now_);
    copy_ = std::make_unique<Master>(Fresh(), "copy", now_);
  }

  void TearDown() override {
    old_.reset();
    copy_.reset();
    DatabaseTest::TearDown();
  }

  UnixMs now_ = 0;
  nodes::MasterCalls node_{[this] { return now_; }};
  std::unique_ptr<Master> old_, copy_;
};

TEST_P(MasterCallsTest, ACopyTakesOverOnceTheOldPanelIsSilentAndKeepsThatWhenItComesBack) {
  live(60, {old_.get()});
  copy_->becomeCopy(Lead::Waits);
  live(25, {copy_.get()});
  EXPECT_EQ(copy_->State(), "waits");
  live(10, {copy_.get()});
  EXPECT_EQ(copy_->State(), "");
  EXPECT_EQ(old_->State(), "");

  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "");
  EXPECT_EQ(old_->State(), "replaced");

  ASSERT_TRUE(old_->Leadership.TakeOver());  // the operator moves back
  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(old_->State(), "");
  EXPECT_EQ(copy_->State(), "replaced");
}

TEST_P(MasterCallsTest, ACopyLeavesTheNodesToAPanelThatIsAliveUntilTheOperatorSaysOtherwise) {
  live(10, {old_.get()});
  copy_->becomeCopy(Lead::Waits);
  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "contested");
  live(3600, {copy_.get()});  // the other one restarts, and takes its time
  EXPECT_EQ(copy_->State(), "contested");
  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(old_->State(), "");

  ASSERT_TRUE(copy_->Leadership.TakeOver());
  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "");
  EXPECT_EQ(old_->State(), "replaced");
}

// It has the same GUID, and leads at once, as it looks like the old panel after a power failure.
TEST_P(MasterCallsTest, ACopyThatSomebodyHasPutInPlaceByHandStepsBackToo) {
  live(10, {old_.get()});
  copy_->Leadership.FoundOlder();
  EXPECT_EQ(copy_->State(), "older");
  live(10, {old_.get(), copy_.get()});
  EXPECT_EQ(copy_->State(), "contested");
  EXPECT_EQ(old_->State(), "");
}

TEST_P(MasterCallsTest, APanelThatGoesOnWithAnOlderCopyOfItsOwnSaysSoUntilSomebodyHasSeenIt) {
  live(10, {old_.get()});
  old_->Process = "restarted";
  old_->Leadership.FoundOlder();
  live(60, {old_.get()});
  EXPECT_EQ(old_->State(), "older");
  ASSERT_TRUE(old_->Leadership.TakeOver());
  old_->Leadership.FoundOlder();  // of another node
  EXPECT_EQ(old_->State(), "");
}

TEST_P(MasterCallsTest, NobodyWithoutTheTokenAndTheDatabaseTakesAPanelsPlace) {
  copy_->becomeCopy(Lead::Rests);
  copy_->Token = "another";
  ASSERT_TRUE(copy_->Leadership.TakeOver());
  live(10, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "");

  copy_->Token = "token";
  copy_->set("leadSecret", "guessed");
  live(10, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "") << "a node that was taken over could say anything";

  copy_->set("leadSecret", "secret");
  live(10, {copy_.get(), old_.get()});
  EXPECT_EQ(old_->State(), "replaced");
}

TEST_P(MasterCallsTest, ACopyWithoutNodesTakesOverAtOnce) {
  copy_->becomeCopy(Lead::Waits);
  ASSERT_TRUE(copy_->Database.Execute("UPDATE nodes SET enable = ?", false));
  live(1, {copy_.get()});
  EXPECT_EQ(copy_->State(), "");
}

TEST_ON_BOTH_ENGINES(MasterCallsTest);

}  // namespace
