/*
 * Tests how releases of the core are listed, cached and installed, against a mirror on loopback
 * and a temporary folder. An update looks for the tag in the list, fetches the archive and its
 * digest, puts the unpacked files into the folder and restarts the core through a callback. The
 * tests replace a response of the mirror or that callback to make one step fail. Then they compare
 * the whole folder, so a forgotten temporary file fails them too.
 */
#include "host/upkeep/core_releases.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/random.h"
#include "host/upkeep/mirror_fixture.h"
#include "support/full_disk.h"
#include "support/temporary_folder.h"

namespace {

using test::Files;
using test::HttpAnswer;
using testing::ElementsAre;
using testing::HasSubstr;

template <class T>
std::string errorOf(const Result<T>& result) {
  return result ? "no error" : result.error().Text;
}

// The core is a text file here; app/upkeep_test.cpp installs one that runs.
class CoreReleasesTest : public testing::Test {
 protected:
  // The executable starts out as "old", so its content tells whether an update replaced it, left
  // it alone or put it back.
  CoreReleasesTest() {
    EXPECT_TRUE(WriteFile(core.Executable, "old"));
    mirror.List({"v26.7.0"});
  }

  // The order of these members matters, as they are initialised in it: the paths in core need bin,
  // and downloads needs the port of a mirror that already listens.
  test::TemporaryFolder bin;
  test::Mirror mirror;
  const net::HttpClient client;
  const host::Downloads downloads{client, [] { return ""; }, mirror.Options()};
  int restarts = 0;
  host::InstalledCore core{.Executable = bin / "core",
                           .GeodataFolder = bin.Path(),
                           .Running = [process = std::make_shared<int>()] { return process; },
                           .Restart = [this] { return ++restarts, Result<void>(); }};
  // In milliseconds. It moves only when a test adds to it, so the age of the cached list is exact.
  UnixMs now = 1'000'000;
  host::CoreReleases releases{downloads, core, [this] { return now; }};
};

TEST_F(CoreReleasesTest, ListsTheVersionsThatThePanelWorksWith) {
  // The "v" may be missing, but three numbers are needed and no suffix is allowed. v26.6.27 passes
  // and v26.6.26 is too old.
  mirror.List({"v26.6.27", "v26.6.26", "26.5.99", "26.7.0", "v26.6", "v26.6.27-rc1", "v27.0.0"});
  EXPECT_THAT(releases.GetXrayVersions({}).value(), ElementsAre("v26.6.27", "26.7.0", "v27.0.0"));

  const std::pair<std::string, const char*> refusals[] = {
      {HttpAnswer(R"({"message": "rate limit"})", "403 Forbidden"), "GitHub API error: rate limit"},
      {HttpAnswer("<html>", "502 Bad Gateway"), "GitHub API returned status 502: Bad Gateway"},
      {HttpAnswer("\r\n<!DOCTYPE html><h1>Your room number?</h1>"),
       "another page has answered, as in networks that ask for a login first"},
      {HttpAnswer("{}"), "the list of releases is not a JSON array"},
  };
  // The list fetched above is no fallback here: GetXrayVersions leaves nothing behind that
  // GetXrayVersionsCached could return in place of the error.
  for (const auto& [response, error] : refusals) {
    mirror.Answer("/releases", response);
    EXPECT_EQ(errorOf(releases.GetXrayVersionsCached({})), error);
  }
}

TEST_F(CoreReleasesTest, KeepsTheListForAQuarterOfAnHourAndThroughFailures) {
  EXPECT_THAT(releases.GetXrayVersionsCached({}).value(), ElementsAre("v26.7.0"));
  mirror.List({"v26.8.0"});
  // 900'000 ms are exactly 15 minutes, at which the list is still kept; one second more and it is
  // fetched again.
  now += 900'000;
  EXPECT_THAT(releases.GetXrayVersionsCached({}).value(), ElementsAre("v26.7.0"));
  // An update doesn't rely on the cached list, which still has v26.7.0, but on what the mirror
  // lists now, which is v26.8.0 alone.
  EXPECT_EQ(errorOf(releases.UpdateXray({}, "v26.7.0")),
            R"(xray version "v26.7.0" is not in the fetched release list)");
  now += 1000;
  EXPECT_THAT(releases.GetXrayVersionsCached({}).value(), ElementsAre("v26.8.0"));
  mirror.Answer("/releases", HttpAnswer("", "500 Oops"));
  // The list is too old by now, but fetching a new one fails, and then an old list is better than
  // an error.
  now += 901'000;
  EXPECT_THAT(releases.GetXrayVersionsCached({}).value(), ElementsAre("v26.8.0"));
}

TEST_F(CoreReleasesTest, InstallsTheExecutableAndOnlyTheGeofilesThatAreMissing) {
  ASSERT_TRUE(WriteFile(bin / "geosite.dat", "mine"));
  // The entry xray replaces core, geoip.dat is added because it is missing, geosite.dat must not
  // overwrite the operator's file, and LICENSE is not installed.
  mirror.PublishCore(
      "v26.7.0",
      test::Zip({{"xray", "new"}, {"geoip.dat", "ip"}, {"geosite.dat", "site"}, {"LICENSE", "."}}));
  EXPECT_EQ(errorOf(releases.UpdateXray({}, "v26.7.0")), "no error");
  EXPECT_EQ(test::FilesIn(bin.Path()),
            (Files{{"core", "new"}, {"geoip.dat", "ip"}, {"geosite.dat", "mine"}}));
  EXPECT_EQ(std::filesystem::status(core.Executable).permissions(), std::filesystem::perms(0755));
  EXPECT_EQ(restarts, 1);
  // With the time of the install, it would pass for newer than the latest published geofile.
  EXPECT_LT(std::filesystem::last_write_time(bin / "geoip.dat"),
            std::filesystem::last_write_time(bin / "geosite.dat"));
}

TEST_F(CoreReleasesTest, ABadDownloadChangesNothing) {
  const std::string good = test::Zip({{"xray", RandomText(2000)}, {"geoip.dat", "ip"}});
  std::string damaged = good;
  // One flipped bit is enough. The entry geoip.dat holds just two bytes, so the middle of the
  // archive lies within the data of xray, and the archive can still be opened.
  damaged[good.size() / 2] ^= 1;
  // A null Suffix leaves everything as published, with a digest that fits even a damaged archive,
  // so the error has to come from unpacking. Otherwise "" replaces the response for the archive
  // and ".dgst" the one for the digest. The limit of 209715200 bytes is 200 << 20. It holds for
  // the announced length of the archive and also for the unpacked executable: zeros of one byte
  // more make a small archive that passes the first check and fails the second.
  const struct {
    std::string Archive;
    const char* Suffix;  // of the path whose response is replaced
    std::string Response;
    const char* Error;
  } cases[] = {
      {good, "", HttpAnswer(damaged), "does not match the official SHA-256 checksum"},
      {good, "", HttpAnswer("", "404 Not Found"), "download xray: unexpected HTTP 404"},
      {good, "", HttpAnswer(good).substr(0, 60), "download xray: timeout"},
      {good, "", "HTTP/1.1 200 OK\r\nContent-Length: 209715201\r\n\r\nPK", "archive exceeds 209715200 bytes"},
      {good, ".dgst", HttpAnswer("", "404 Not Found"), "download xray checksum: unexpected HTTP 404"},
      {good, ".dgst", HttpAnswer("SHA2-512= 00\n"), "xray checksum: no SHA2-256 entry in digest"},
      {good, ".dgst", HttpAnswer("SHA2-256=" + std::string(63, 'a')), "malformed SHA2-256 entry"},
      {"<html>", nullptr, "", "zip: Not a zip archive"},
      {damaged, nullptr, "", "zip: read xray"},
      {test::Zip({{"folder/xray", "new"}, {"geoip.dat", "ip"}}), nullptr, "", "zip: open xray: No such file"},
      {test::Zip({{"xray", std::string((200 << 20) + 1, 0)}}), nullptr, "",
       "xray binary exceeds 209715200 bytes"},
  };
  for (const auto& [archive, suffix, response, error] : cases) {
    // Publishing sets the responses for both the archive and its digest, which also undoes what
    // the previous case replaced. So it has to come before Answer.
    const std::string path = mirror.PublishCore("v26.7.0", archive);
    if (suffix) mirror.Answer(path + suffix, response);
    EXPECT_THAT(errorOf(releases.UpdateXray({}, "v26.7.0")), HasSubstr(error));
    EXPECT_EQ(test::FilesIn(bin.Path()), (Files{{"core", "old"}})) << error;
  }
  EXPECT_EQ(restarts, 0);
}

TEST_F(CoreReleasesTest, AFullDiskChangesNothing) {
  // Too little room for the archive, for the executable, and for a geofile.
  for (const Files& entries : {Files{{"xray", RandomBytes(20'000)}}, Files{{"xray", std::string(20'000, 0)}},
                               Files{{"xray", "new"}, {"geoip.dat", std::string(20'000, 0)}}}) {
    // Random bytes hardly shrink, so the first archive is itself larger than 10'000 bytes, while
    // 20'000 zeros pack small and fail only when unpacked. Zip writes a file of its own and
    // therefore runs before the limit is set.
    mirror.PublishCore("v26.7.0", test::Zip(entries));
    // The temporary FullDisk lives until the end of this statement, so it covers the update but
    // not the checks after it.
    const auto updated = (test::FullDisk(10'000), releases.UpdateXray({}, "v26.7.0"));
    EXPECT_THAT(errorOf(updated), HasSubstr("File too large"));
    EXPECT_EQ(test::FilesIn(bin.Path()), (Files{{"core", "old"}}));
  }
  EXPECT_EQ(restarts, 0);
}

TEST_F(CoreReleasesTest, AReleaseThatOnlyStartsInPartDoesNotRunOn) {
  auto process = std::make_shared<std::string>("old");  // holds the executable that it was started from
  // The first call reads "new" and fails, but leaves that process in place. The update then puts
  // the old file back and restarts once more, which reads "old" and succeeds. Without the second
  // restart the process would still be "new" at the end.
  const auto restart = [&]() -> Result<void> {
    process = std::make_shared<std::string>(ReadFile(core.Executable).value());
    return *process == "old" ? Result<void>() : Fail("held back");
  };
  host::InstalledCore moody{.Executable = core.Executable,
                            .GeodataFolder = bin.Path(),
                            .Running = [&] { return process; },
                            .Restart = restart};
  mirror.PublishCore("v26.7.0", test::Zip({{"xray", "new"}}));
  EXPECT_EQ(errorOf(host::CoreReleases(downloads, moody, SystemClock).UpdateXray({}, "v26.7.0")),
            "held back; the previous core was kept");
  EXPECT_EQ(*process, "old");
}

// On a slow line people reload the page, or their phone closes it, and then they click again.
TEST_F(CoreReleasesTest, AnUpdateGoesOnWithoutItsCallersAndTheyShareIt) {
  std::promise<void> bothLeft, restarted;
  host::InstalledCore slow{.Executable = core.Executable,
                           .GeodataFolder = bin.Path(),
                           .Running = core.Running,
                           .Restart = [&]() -> Result<void> {
                             // Keeps the update from finishing until both callers have left. A
                             // promise hands out its future once, so a second restart would throw
                             // here.
                             bothLeft.get_future().wait();
                             restarted.set_value();
                             return {};
                           }};
  mirror.PublishCore("v26.7.0", test::Zip({{"xray", "new"}}));
  {
    host::CoreReleases shared(downloads, slow, SystemClock);
    const Context gone;
    // Cancelled before the calls, so each of them returns without waiting for the update, which
    // has to go on by itself.
    gone.Cancel();
    for (int visit = 0; visit < 2; ++visit)
      EXPECT_EQ(errorOf(shared.UpdateXray(gone, "v26.7.0")), "context canceled");
    bothLeft.set_value();
    // Without this wait the block could end before the restart. What the update does after it must
    // be finished once shared is destroyed, as the folder is read right after the block.
    restarted.get_future().wait();
  }
  EXPECT_EQ(test::FilesIn(bin.Path()), (Files{{"core", "new"}}));
  // That is 1 for the list, 2 for the archive and 2 for the digest, as each of these is redirected
  // once. The second visit adds none, because it joins the update that is under way.
  EXPECT_EQ(mirror.Requests(), 5);  // for the list, and for the archive and its digest, which lie elsewhere
}

// The panel is killed while the new core starts, and started again.
TEST_F(CoreReleasesTest, AnInterruptedUpdateIsUndone) {
  // The fixture's releases is a second object on the same folder and plays the panel after its new
  // start. It finds the traces of the unfinished update and puts the old executable back.
  const auto restart = [&] { return releases.RemoveLeftovers(), Result<void>(); };
  host::InstalledCore killed{.Executable = core.Executable,
                             .GeodataFolder = bin.Path(),
                             .Running = core.Running,
                             .Restart = restart};
  mirror.PublishCore("v26.7.0", test::Zip({{"xray", "new"}}));
  // The callback reports success, so the update does as well, and its last steps must not disturb
  // what has been restored.
  ASSERT_TRUE(host::CoreReleases(downloads, killed, SystemClock).UpdateXray({}, "v26.7.0"));
  EXPECT_EQ(test::FilesIn(bin.Path()), (Files{{"core", "old"}}));
}

TEST(CoreDigestTest, IgnoresCaseAndBlanks) {
  // The MD5 line is passed over, the blanks and the carriage return around the value are dropped,
  // and the digits come back in lower case.
  EXPECT_EQ(host::ParseXrayDigestSHA256("MD5= 0\r\n SHA2-256= " + std::string(64, 'A') + "\r\n").value(),
            std::string(64, 'a'));
}

}  // namespace
