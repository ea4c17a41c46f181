/*
 * Tests how geofiles from three repositories are updated in a data folder, against a mirror on
 * loopback. An update asks for files newer than those installed, checks them against their
 * published digests, puts them in place and restarts the core if something has changed. When the
 * restart fails, the outcome of Reconcile decides whether the new files stay. The fixture's
 * callbacks return results that a test sets beforehand, and the folder is compared afterwards.
 */
#include "host/upkeep/geofiles.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/text/text.h"
#include "host/upkeep/mirror_fixture.h"
#include "support/full_disk.h"
#include "support/temporary_folder.h"

namespace {

using test::Files;
using test::HttpAnswer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* general = "Loyalsoldier/v2ray-rules-dat";
constexpr const char* iran = "Chocolate4U/Iran-v2ray-rules";
constexpr const char* russia = "runetfreedom/russia-v2ray-rules-dat";

class GeofilesTest : public testing::Test {
 protected:
  // The executable may be empty but has to exist, as nothing is restarted without it. The contents
  // name their source, such as "ip ir", so that a file from the wrong repository is noticed.
  GeofilesTest() {
    EXPECT_TRUE(WriteFile(core.Executable, ""));
    for (const auto& [repository, word] : {std::pair(general, "all"), {iran, "ir"}, {russia, "ru"}}) {
      mirror.PublishGeofile(repository, "geoip.dat", fmt::format("ip {}", word));
      mirror.PublishGeofile(repository, "geosite.dat", fmt::format("site {}", word));
    }
  }

  // Returns "" for success and the text of the error otherwise. An empty name stands for the
  // geofiles of all three repositories.
  std::string Update(const std::string& name) {
    const auto updated = geofiles.UpdateGeofile({}, name);
    return updated ? "" : updated.error().Text;
  }

  test::TemporaryFolder bin;
  test::TemporaryFolder data;
  test::Mirror mirror;
  const net::HttpClient client;
  const host::Downloads downloads{client, [] { return ""; }, mirror.Options()};
  int restarts = 0;
  // Called in the middle of an update, when the new files are in place but the restart has not yet
  // reported its result.
  std::function<void()> whileRestarting = [] {};
  Result<void> restarted;
  Result<void> reconciled;
  host::InstalledCore core{.Executable = bin / "core",
                           .GeodataFolder = data.Path(),
                           .Running = [process = std::make_shared<int>()] { return process; },
                           .Restart = [this] { return ++restarts, whileRestarting(), restarted; },
                           .Reconcile = [this] { return reconciled; }};
  host::Geofiles geofiles{downloads, core};
};

TEST_F(GeofilesTest, DownloadsWhatHasChangedAndRestartsTheCoreOnlyThen) {
  EXPECT_EQ(Update("geoip_IR.dat"), "");
  EXPECT_EQ(test::FilesIn(data.Path()), (Files{{"geoip_IR.dat", "ip ir"}}));
  // The installed file has the time of its release, which is sent along as If-Modified-Since. The
  // mirror answers 304, so there is nothing to install and no reason for a restart.
  EXPECT_EQ(Update("geoip_IR.dat"), "");
  EXPECT_EQ(restarts, 1);

  EXPECT_EQ(Update(""), "");
  EXPECT_EQ(test::FilesIn(data.Path()), (Files{{"geoip.dat", "ip all"},
                                               {"geoip_IR.dat", "ip ir"},
                                               {"geoip_RU.dat", "ip ru"},
                                               {"geosite.dat", "site all"},
                                               {"geosite_IR.dat", "site ir"},
                                               {"geosite_RU.dat", "site ru"}}));
  EXPECT_EQ(Update(""), "");
  // One restart for the single file, one for the five files that the full update added together,
  // and none for the repetition.
  EXPECT_EQ(restarts, 2);
}

TEST_F(GeofilesTest, ARepositoryIsInstalledWholeOrNotAtAllAndFailsAlone) {
  ASSERT_TRUE(WriteFile(data / "geoip.dat", "old"));
  // The path is returned after publishing, and Answer then replaces the content alone. The digest
  // is still that of "site all", so the file is refused, and with it geoip.dat from the same
  // repository, which therefore stays "old".
  mirror.Answer(mirror.PublishGeofile(general, "geosite.dat", "site all"), HttpAnswer("tampered"));
  mirror.Answer(fmt::format("/{}/releases/latest/download/geoip.dat", iran),
                HttpAnswer("", "302 Found", "Location: /login\r\n"));
  // The messages are joined by "\r\n", so splitting at the line feed leaves a carriage return on
  // the first one.
  EXPECT_THAT(
      Split(Update(""), '\n'),
      ElementsAre(
          fmt::format("Error resolving Geofile release from {}/{}: unexpected release redirect \"/login\"\r",
                      mirror.Options().Host, iran),
          StartsWith("Error downloading Geofile 'geosite.dat': does not match the published")));
  EXPECT_EQ(test::FilesIn(data.Path()),
            (Files{{"geoip.dat", "old"}, {"geoip_RU.dat", "ip ru"}, {"geosite_RU.dat", "site ru"}}));
}

TEST_F(GeofilesTest, FilesWithWhichTheCoreDoesNotStartDoNotStay) {
  ASSERT_TRUE(WriteFile(data / "geoip.dat", "old"));
  const auto released = std::filesystem::last_write_time(data / "geoip.dat");
  // Only the restart fails; Reconcile still succeeds. In this case the old files come back and
  // those that were not there before are removed.
  restarted = Fail("no such list");
  EXPECT_EQ(Update(""), "Failed to start Xray: no such list; the previous release was kept");
  EXPECT_EQ(test::FilesIn(data.Path()), (Files{{"geoip.dat", "old"}}));
  // The time must come back along with the content. With the time of the new release, the next
  // update would get a 304 and the old content would pass for current.
  EXPECT_EQ(std::filesystem::last_write_time(data / "geoip.dat"), released);
}

// The panel is killed while the core restarts, and started again.
TEST_F(GeofilesTest, AnInterruptedUpdateIsUndone) {
  ASSERT_TRUE(WriteFile(data / "geoip.dat", "old"));
  ASSERT_TRUE(WriteFile(data / "geosite.dat", "old, too"));
  // Clears up as a new start would, while the update still waits for its restart. The copies of
  // the old files have to be complete by then.
  whileRestarting = [this] { geofiles.RemoveLeftovers(); };
  EXPECT_EQ(Update(""), "");
  const Files left = test::FilesIn(data.Path());
  EXPECT_EQ(left.at("geoip.dat"), "old");
  EXPECT_EQ(left.at("geosite.dat"), "old, too");
}

TEST_F(GeofilesTest, AConfigurationThatLacksSeveralFilesGetsThemOneByOne) {
  // With both failing, the new file is not to blame and stays. If it were taken back, a
  // configuration that lacks two files could never get both, since each update would fail for want
  // of the other.
  reconciled = restarted = Fail("no geosite_RU.dat");
  EXPECT_EQ(Update("geoip_IR.dat"), "Updated Geofiles but Failed to start Xray: no geosite_RU.dat");
  restarted = {};
  EXPECT_EQ(Update("geosite_RU.dat"), "");
  EXPECT_EQ(test::FilesIn(data.Path()), (Files{{"geoip_IR.dat", "ip ir"}, {"geosite_RU.dat", "site ru"}}));
}

TEST_F(GeofilesTest, ABadDownloadOrAFullDiskChangesNothing) {
  ASSERT_TRUE(WriteFile(data / "geoip.dat", "old"));
  const std::string content(20'000, 'x');
  const std::tuple<const char*, std::string, const char*> cases[] = {
      {"", HttpAnswer(content).substr(0, 60), "timeout"},
      {"", HttpAnswer("", "503 Busy"), "received status code 503"},
      {".sha256sum", HttpAnswer("", "404 Not Found"), "download geofile checksum: unexpected HTTP 404"},
  };
  for (const auto& [suffix, response, error] : cases) {
    // Publishing renews the content and the digest, so a response replaced by the previous case
    // doesn't linger. The suffix then picks which of the two fails.
    mirror.Answer(mirror.PublishGeofile(general, "geoip.dat", content) + suffix, response);
    EXPECT_THAT(Update("geoip.dat"), HasSubstr(error));
  }
  // The last case left a 404 for the digest. Without publishing again, the update would fail on
  // that and never reach the full disk.
  mirror.PublishGeofile(general, "geoip.dat", content);
  const std::string error = (test::FullDisk(10'000), Update("geoip.dat"));
  EXPECT_THAT(error, HasSubstr("File too large"));
  EXPECT_EQ(test::FilesIn(data.Path()), (Files{{"geoip.dat", "old"}}));
  EXPECT_EQ(restarts, 0);
}

TEST_F(GeofilesTest, WhatTheCoreLacksComesWithoutARestart) {
  const std::pair<const char*, const char*> complaints[] = {
      {"illegal ip rule: ext:geoip_IR.dat:ir > failed to open geoip_IR.dat > stat /bin/geoip_IR.dat: no such",
       "geoip_IR.dat"},
      {"failed to open my-geoip.dat > stat /bin/my-geoip.dat: no such file", ""},
      {"failed to listen", ""},
  };
  // The name must match as a whole: my-geoip.dat ends in a known name but is a file of the
  // operator's, so nothing is to be fetched for it.
  for (const auto& [words, missing] : complaints)
    EXPECT_EQ(host::MissingGeofile(data.Path(), words), missing) << words;

  // The configuration lacks a second file as well, which must not keep the first from being
  // installed.
  reconciled = Fail("failed to open geosite_RU.dat");
  EXPECT_TRUE(geofiles.FetchMissing({}, "geoip_IR.dat"));
  EXPECT_EQ(test::FilesIn(data.Path()), (Files{{"geoip_IR.dat", "ip ir"}}));
  // The same words now name nothing, because the file is in the folder. So a complaint that is
  // repeated doesn't lead to the same download again.
  EXPECT_EQ(host::MissingGeofile(data.Path(), complaints[0].first), "");
  EXPECT_EQ(restarts, 0) << "the operator may have stopped the core";
}

TEST_F(GeofilesTest, WithoutACoreNothingIsStarted) {
  std::filesystem::remove(core.Executable);
  EXPECT_EQ(Update("geoip.dat"), "");
  EXPECT_EQ(restarts, 0);
}

TEST_F(GeofilesTest, OnlyKnownNamesAreAskedFor) {
  EXPECT_EQ(Update("mine.dat"), R"(Invalid geofile name: "mine.dat" not in allowlist)");
  // The name is refused before anything is sent.
  EXPECT_EQ(mirror.Requests(), 0);
  EXPECT_TRUE(host::IsValidGeofileName("geosite_RU.dat"));
  for (const char* name : {"", ".dat", "geo..ip.dat", "a/b.dat", "a\\b.dat", "/b.dat", "geoip.txt"})
    EXPECT_FALSE(host::IsValidGeofileName(name)) << name;
}

TEST(GeofileDigestTest, ReadsTheOutputOfSha256sum) {
  const std::string digest(64, 'a');
  // A digest in capitals is folded to lower case, and "*" or a folder before the name is ignored.
  // The line for mygeoip.dat must not pass for geoip.dat, nor may words follow the name. With 63
  // digits, or with letters that are not hexadecimal, the entry is found but malformed.
  const std::pair<std::string, std::string> cases[] = {
      {std::string(64, 'A') + " *geoip.dat\r\n", digest},
      {std::string(64, 'b') + "  mygeoip.dat\n" + digest + "  ./release/geoip.dat", digest},
      {digest + " geoip.dat more", "geofile checksum: no SHA-256 entry for geoip.dat"},
      {digest.substr(1) + " geoip.dat", "geofile checksum: malformed SHA-256 entry for geoip.dat"},
      {std::string(64, 'x') + " geoip.dat", "geofile checksum: malformed SHA-256 entry for geoip.dat"},
  };
  for (const auto& [text, expected] : cases) {
    const auto parsed = host::ParseGeofileDigest(text, "geoip.dat");
    EXPECT_EQ(parsed ? *parsed : parsed.error().Text, expected);
  }
}

}  // namespace
