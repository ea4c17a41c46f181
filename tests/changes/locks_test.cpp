#include "changes/locks.h"

#include <gtest/gtest.h>

#include "store/writer.h"
#include "support/temporary_folder.h"

namespace {

class InboundLocksDeathTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!HeldRanks::Checked) GTEST_SKIP() << "only debug builds check the lock order";
  }

  void inWrite(const std::function<void(store::Write&)>& body) {
    EXPECT_TRUE(writer_.Run([&](store::Write& write) -> Result<void> {
      body(write);
      return {};
    }));
  }

  const std::function<void()> lock_ = [this] { const auto lock = locks_.LockInbound(1); };
  const test::TemporaryFolder folder_;
  db::Database database_{db::Sqlite(folder_ / "panel.db")};
  store::Writer writer_{database_, SystemClock};
  changes::InboundLocks locks_;
};

TEST_F(InboundLocksDeathTest, AreTakenInOneCall) {
  const auto other = locks_.LockInbound(2);
  EXPECT_DEATH(lock_(), "taking Inbound while holding Inbound");
}

TEST_F(InboundLocksDeathTest, AreTakenBeforeOrAfterAWriteButNotInside) {
  constexpr const char* inside = "taking Inbound while holding Write";
  EXPECT_DEATH(inWrite([&](store::Write&) { lock_(); }), inside);
  EXPECT_DEATH(inWrite([&](store::Write& write) { write.OnCommit(lock_); }), inside);

  inWrite([&](store::Write& write) { write.AfterCommit(lock_); });
  const auto before = locks_.LockInbound(1);
  RankedMutex<LockRank::CoreLiveChange> liveChange;
  inWrite([&](store::Write&) { const std::lock_guard allowed(liveChange); });
}

}  // namespace
