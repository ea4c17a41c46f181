// A disk that others fill, and keep full, must neither take anybody offline nor keep a quota from ending.
#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "support/small_disk.h"

namespace {

// Puts the panel onto a small disk of its own, fills that disk and goes through the daily work: a
// quota runs out, a client is added, the core and then the panel start again. Apps and their files
// stay elsewhere, so that failures come from the panel's side. The reserve has to be laid in
// before the disk is filled and again after it is freed.
constexpr std::int64_t megabyte = 1 << 20;

class FullDiskTest : public test::RealCoreTest {
 protected:
  void SetUp() override {
    if (!disk_) GTEST_SKIP() << "not root";
    // Only while the base class sets up, so that what it creates lands on the small disk.
    setenv("TMPDIR", disk_.Path().c_str(), 1);
    RealCoreTest::SetUp();
    unsetenv("TMPDIR");  // the apps have a disk of their own
  }

  wiring::Storage& storage() { return Panel().Panel->Wings.Storage; }
  // The disk stays full for as long as the object lives.
  std::unique_ptr<test::Hog> fill() const { return std::make_unique<test::Hog>(disk_.Path()); }

  // Charges first, as a quota that is used up shows in the row only after the traffic job has run.
  bool IsEnabled(const std::string& email) {
    Panel().Panel->Wings.Traffic.CoreTraffic.Run();
    return db::First<ClientTraffic>(storage().Database, "WHERE email = ?", email).value().Enable;
  }

 private:
  // Limits the number of files as well as the bytes. It is a member, so it exists before the
  // set-up looks at it.
  const test::SmallDisk disk_{"size=400m,nr_inodes=1000"};
};

TEST_P(FullDiskTest, QuotasEndEditsWorkAndEverythingStartsAgain) {
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann", {{"totalGB", megabyte}}));
  const test::ClientApp bob(AddClient(inbound, "bob"));
  storage().Reserve.Restore();

  auto hog = fill();
  EXPECT_TRUE(Panel().Panel->Wings.Host.Monitor.RefreshStatus().DiskFull);
  ASSERT_TRUE(ann.Download(2 * megabyte));
  // A charge may need several runs on a full disk. If the third run disables her, the count is 2;
  // if she is still enabled after five, it reaches 5 and the check fails.
  int charges = 0;
  while (IsEnabled("ann") && ++charges < 5) continue;
  EXPECT_LT(charges, 5);
  EXPECT_TRUE(ann.IsLockedOut());

  Do("/server/restartXrayService");
  EXPECT_TRUE(bob.Download());
  const test::ClientApp cat(AddClient(inbound, "cat"));
  EXPECT_TRUE(cat.Download());
  RestartPanel();
  EXPECT_TRUE(bob.Download());
  EXPECT_TRUE(cat.Download());
  // That she is locked out even now shows that the end of her quota was stored and not merely
  // known to the old panel.
  EXPECT_TRUE(ann.IsLockedOut());

  hog.reset();
  storage().Reserve.Restore();
  EXPECT_FALSE(Panel().Panel->Wings.Host.Monitor.RefreshStatus().DiskFull);
}

TEST_WITH_REAL_CORE(FullDiskTest);

}  // namespace
