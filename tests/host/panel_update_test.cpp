#include "host/panel_update.h"

#include <filesystem>
#include <fstream>
#include <future>

#include "base/files/files.h"
#include "support/http_server.h"
#include "support/store_fixture.h"
#include "support/temporary_folder.h"

namespace {

const Codec plain;

class PanelUpdateTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    if (!IsSkipped()) settings_.emplace(Database(), Writer(), plain, Environment());
  }

  std::unique_ptr<host::PanelUpdate> Open(host::PanelUpdate::Options options,
                                          host::PanelUpdate::Hooks hooks = {}) {
    if (options.Version.empty()) options.Version = "3.9.1";
    options.StatusFile = folder_ / "not-yet/update-status.json";
    return std::make_unique<host::PanelUpdate>(*settings_, documents_, TestClock(), std::move(options),
                                               std::move(hooks));
  }

  // A program that notes its argument, waits for the file "go", and ends with the status.
  std::string Updater(int status) {
    const std::string path = folder_ / "updater";
    std::ofstream(path) << "#!/bin/sh\ncd '" << folder_.Path() << "'\necho $1 > channel\n"
                        << "while [ ! -e go ]; do sleep 0.01; done\nexit " << status << "\n";
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    return path;
  }
  void Go() { std::ofstream(folder_ / "go"); }

  test::TemporaryFolder folder_;
  test::HttpServer source_;
  net::HttpClient client_;
  host::RemoteDocuments documents_{client_, nullptr, TestClock()};
  std::optional<store::Settings> settings_;
};

TEST_P(PanelUpdateTest, ComparesReleasesByNumberAndBuildsByCommit) {
  EXPECT_FALSE(Open({})->GetUpdateInfo({}));
  const struct {
    const char* Version;
    bool Development;
    const char* Latest;
    bool Available;
  } cases[] = {
      {"3.9.1", false, R"({"stable":{"version":"3.10.0"}})", true},
      {"3.9.1", false, R"({"stable":{"version":"3.9.1"}})", false},
      {"3.9.1", false, R"({"stable":{"version":"3.8.9"}})", false},
      {"dev+0123abcd", false, R"({"stable":{"version":"3.9.1"}})", true},
      {"dev+0123abcd", true, R"({"dev":{"commit":"0123abcdef"}})", false},
      {"dev+0123abcd", true, R"({"dev":{"commit":"99"}})", true},
      {"3.9.1", true, R"({"dev":{"commit":"99"}})", true},
  };
  source_.Serve("/login", "<html>Your room number?</html>");
  EXPECT_EQ(Open({.Releases = source_.Url("/login")})->GetUpdateInfo({}).error().Text,
            "another page has answered, as in networks that ask for a login first");
  int page = 0;
  for (const auto& [version, development, latest, available] : cases) {
    const std::string path = fmt::format("/{}", ++page);
    source_.Serve(path, latest);
    ASSERT_TRUE(settings_->SetBool("devChannelEnable", development));
    const auto info = Open({.Version = version, .Releases = source_.Url(path)})->GetUpdateInfo({});
    ASSERT_TRUE(info) << info.error().Text;
    EXPECT_EQ(info->Channel, development ? "dev" : "stable");
    EXPECT_EQ(info->CurrentVersion, version);
    EXPECT_EQ(info->UpdateAvailable, available) << version << " " << latest;
  }
}

TEST_P(PanelUpdateTest, RunsOneUpdaterAtATime) {
  EXPECT_EQ(Open({})->StartUpdate().error().Text, "no updater installed");

  std::promise<void> updated;
  const auto update = Open({.Updater = Updater(0)}, {.Updated = [&] { updated.set_value(); }});
  const std::string run = update->StartUpdateChannel(true).value();
  EXPECT_EQ(run, std::to_string(Now));
  EXPECT_EQ(update->StartUpdate().error().Text, "a panel update is already in progress");
  EXPECT_EQ(update->GetUpdateStatus().State, "pending");
  Go();
  updated.get_future().wait();
  const host::UpdateStatus status = update->GetUpdateStatus();
  EXPECT_EQ(status.State, "success");
  EXPECT_EQ(status.RunId, run);
  EXPECT_EQ(ReadFile(folder_ / "channel").value(), "dev\n");
}

TEST_P(PanelUpdateTest, TellsOfAFailureAndTriesAgain) {
  const auto update = Open({.Updater = Updater(3)}, {.Updated = [] { FAIL() << "must not restart"; }});
  ASSERT_TRUE(MakeFolder(folder_ / "not-yet"));
  ASSERT_TRUE(WriteFile(folder_ / "not-yet/update-status.json", R"({"state":"half"})"));
  EXPECT_EQ(update->GetUpdateStatus().State, "pending");

  ASSERT_TRUE(update->StartUpdate());
  Go();
  while (update->GetUpdateStatus().State == "pending") std::this_thread::yield();
  EXPECT_EQ(update->GetUpdateStatus().State, "failed");
  EXPECT_EQ(update->GetUpdateStatus().ExitCode, 3);
  EXPECT_EQ(ReadFile(folder_ / "channel").value(), "stable\n");
  while (!update->StartUpdate()) std::this_thread::yield();  // once the slot is free
}

TEST_ON_BOTH_ENGINES(PanelUpdateTest);

}  // namespace
