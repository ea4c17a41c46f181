// A disk that others fill must neither take anybody offline nor keep a quota from ending.
#include <fstream>

#include <sys/mount.h>

#include "db/record.h"
#include "real_core/real_core_fixture.h"

namespace {

constexpr std::int64_t megabyte = 1 << 20;

// The whole panel lies on a small disk of its own, which takes root to make.
class FullDiskTest : public test::RealCoreTest {
 protected:
  void SetUp() override {
    if (mount("tmpfs", disk_.Path().c_str(), "tmpfs", 0, "size=400m") != 0) GTEST_SKIP() << "not root";
    setenv("TMPDIR", disk_.Path().c_str(), 1);
    RealCoreTest::SetUp();
  }
  void TearDown() override {
    RealCoreTest::TearDown();
    unsetenv("TMPDIR");
    umount2(disk_.Path().c_str(), MNT_DETACH);
  }

  wiring::Wings& wings() { return Panel().Panel->Wings; }
  std::string ballast() const { return disk_.Path() + "/ballast"; }

  void Fill() {
    std::ofstream file(ballast(), std::ios::app);
    const std::string page(4096, 'x');
    while (file << page << std::flush) continue;
  }

  bool IsEnabled(const std::string& email) {
    wings().Traffic.CoreTraffic.Run(Context());
    return db::First<ClientTraffic>(wings().Storage.Database, "WHERE email = ?", email).value().Enable;
  }

 private:
  const test::TemporaryFolder disk_;
};

TEST_P(FullDiskTest, QuotasEndAndEverythingStartsAgain) {
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann", {{"totalGB", megabyte}}));
  const test::ClientApp bob(AddClient(inbound, "bob"));
  wings().Storage.Reserve.Restore();
  EXPECT_FALSE(wings().Host.Monitor.RefreshStatus().DiskFull);

  Fill();
  ASSERT_TRUE(ann.Download(2 * megabyte));
  int charges = 0;
  while (IsEnabled("ann") && ++charges < 5) Fill();
  EXPECT_LT(charges, 5);
  EXPECT_TRUE(ann.IsLockedOut());

  Fill();
  Do("/server/restartXrayService");
  EXPECT_TRUE(bob.Download());
  Fill();
  RestartPanel();
  EXPECT_TRUE(bob.Download());
  EXPECT_TRUE(ann.IsLockedOut());
  EXPECT_TRUE(wings().Host.Monitor.RefreshStatus().DiskFull);

  std::filesystem::remove(ballast());
  wings().Storage.Reserve.Restore();
  EXPECT_FALSE(wings().Host.Monitor.RefreshStatus().DiskFull);
}

TEST_WITH_REAL_CORE(FullDiskTest);

}  // namespace
