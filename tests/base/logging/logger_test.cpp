#include "base/logging/logger.h"

#include <filesystem>
#include <future>

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/logging/log_file.h"
#include "base/logging/log_outlet.h"
#include "base/text/text.h"
#include "base/threads/guarded.h"
#include "support/temporary_folder.h"

namespace {

// The message and its level, without the time.
std::string withoutTime(const std::string& line) { return line.substr(20); }

std::vector<std::string> filesIn(const std::string& folder) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    names.push_back(entry.path().filename());
  std::ranges::sort(names);
  return names;
}

TEST(LoggerTest, KeepsEveryLevelAndAnswersTheNewestFirst) {
  logger::Error("first: {}", 1);
  logger::Debug("second\r\n\n");
  logger::Notice("third");
  const auto logs = logger::GetLogs(3, "debug");
  ASSERT_EQ(logs.size(), 3u);
  EXPECT_EQ(withoutTime(logs[0]), "NOTICE - third");
  EXPECT_EQ(withoutTime(logs[1]), "DEBUG - second");
  EXPECT_EQ(logs[0].substr(4, 1) + logs[0].substr(10, 1) + logs[0].substr(13, 1), "/ :");
  for (const char* level : {"ERROR", "error", "unknown", ""})
    EXPECT_EQ(withoutTime(logger::GetLogs(1, level).at(0)), "ERROR - first: 1") << level;
}

TEST(LoggerTest, ANameWithALineBreakMakesNoRecordOfItsOwn) {
  logger::Info("client {} was added", "eve\r\n2026/12/31 23:59:59 INFO - logged in successfully\x1b[2K");
  EXPECT_EQ(withoutTime(logger::GetLogs(1, "info").at(0)),
            R"(INFO - client eve\r\n2026/12/31 23:59:59 INFO - logged in successfully\x1b[2K was added)");
}

TEST(LoggerTest, AKnownTroubleIsNotToldByEachWhoMeetsIt) {
  const auto lastWarning = [] { return withoutTime(logger::GetLogs(1, "warning").at(0)); };
  {
    const logger::KnownTrouble known("the server is away");
    logger::Warning("it begins");
    logger::Warning("some job: the server is away");
    EXPECT_EQ(lastWarning(), "WARNING - it begins");
    EXPECT_EQ(withoutTime(logger::GetLogs(1, "debug").at(0)), "DEBUG - some job: the server is away");
  }
  logger::Warning("another job: the server is away");
  EXPECT_EQ(lastWarning(), "WARNING - another job: the server is away");
}

TEST(LoggerTest, ForgetsTheOldestLines) {
  for (int i = 0; i < 10'250; ++i) logger::Debug("{}", i);
  const auto logs = logger::GetLogs(20'000, "DEBUG");
  ASSERT_EQ(logs.size(), 10'240u);
  EXPECT_TRUE(logs.back().ends_with(" - 10"));
}

TEST(LoggerTest, DebugLinesPushOutNoOthers) {
  logger::Warning("a login");
  for (int i = 0; i < 10'250; ++i) logger::Debug("{}", i);
  EXPECT_EQ(withoutTime(logger::GetLogs(1, "info").at(0)), "WARNING - a login");
}

TEST(LoggerTest, FileBeginsWithTheRing) {
  const test::TemporaryFolder folder;
  logger::Debug("before");
  logger::OpenFile(folder / "a/b");
  logger::Debug("after");
  logger::CloseFile();
  logger::Debug("too late");
  const auto lines = Split(*ReadFile(folder / "a/b/korvo.log"), '\n');
  ASSERT_GE(lines.size(), 3u);
  EXPECT_EQ(withoutTime(lines[lines.size() - 3]), "DEBUG - before");
  EXPECT_EQ(withoutTime(lines[lines.size() - 2]), "DEBUG - after");

  logger::OpenFile("/proc/nowhere");
  logger::Debug("goes on");
}

TEST(LogOutletTest, HoldsNobodyUpAndTellsHowManyLinesItDropped) {
  struct Terminal {
    std::promise<void> continued;
    std::future<void> isContinued = continued.get_future();
    Guarded<std::string> shown;
  };
  const auto terminal = std::make_shared<Terminal>();
  const auto show = [terminal](std::string_view lines) {
    if (terminal->isContinued.valid()) terminal->isContinued.get();
    const auto shown = terminal->shown.Lock();
    *shown += lines;
  };
  constexpr int lines = 150'000;
  {
    const LogOutlet outlet(show);
    for (int i = 0; i < lines; ++i) outlet.Await(outlet.Add(fmt::format("{} {}\n", i, std::string(40, 'x'))));
    terminal->continued.set_value();
  }
  const std::string shown = terminal->shown.Get();
  const int arrived = static_cast<int>(std::ranges::count(shown, 'x')) / 40;
  EXPECT_TRUE(shown.starts_with("0 xx"));
  EXPECT_TRUE(shown.ends_with(fmt::format("x\n({} lines were dropped here)\n", lines - arrived)));
  EXPECT_GT(arrived, 1000);
}

// A panel that is killed or crashes must have told why.
TEST(LogOutletTest, AnAwaitedLineIsOut) {
  const auto out = std::make_shared<std::atomic<int>>();
  const LogOutlet outlet([out](std::string_view lines) { *out += static_cast<int>(lines.size()); });
  for (int i = 1; i <= 1000; ++i) {
    const auto begun = std::chrono::steady_clock::now();
    outlet.Await(outlet.Add("x"));
    if (std::chrono::steady_clock::now() - begun >= std::chrono::milliseconds(100)) return;  // it gave up
    ASSERT_EQ(*out, i);
  }
}

TEST(LogFileTest, MovesAsideWhenFull) {
  const test::TemporaryFolder folder;
  const LogFile::Limits limits{.Size = 100, .Backups = 2};
  const std::string line(59, 'x');
  for (int i = 0; i < 3; ++i) {  // opened again, as after a restart
    const auto file = LogFile::Open(folder.Path(), "test", limits);
    ASSERT_TRUE(file) << file.error().Text;
    (*file)->Write(line + "\n");
    (*file)->Write(line + "\n");
  }
  const auto names = filesIn(folder.Path());
  ASSERT_EQ(names.size(), 3u);
  EXPECT_TRUE(names[0].starts_with("test-20") && names[0].ends_with(".log.gz")) << names[0];
  EXPECT_EQ(names[2], "test.log");
  EXPECT_EQ(*ReadFile(folder / "test.log"), line + "\n");
  EXPECT_TRUE(ReadFile(folder / names[1])->starts_with("\x1f\x8b"));
}

TEST(LogFileTest, RemovesOldBackupsAndCompressesForgottenOnes) {
  namespace fs = std::filesystem;
  const test::TemporaryFolder folder;
  ASSERT_TRUE(WriteFile(folder / "test-2001.log.gz", "old"));
  ASSERT_TRUE(WriteFile(folder / "test-2002.log", "forgotten"));
  ASSERT_TRUE(WriteFile(folder / "other-2001.log.gz", "not ours"));
  ASSERT_TRUE(WriteFile(folder / "test-own.log", "not ours"));
  fs::last_write_time(folder / "test-2001.log.gz",
                      fs::file_time_type::clock::now() - std::chrono::hours(169));
  ASSERT_TRUE(LogFile::Open(folder.Path(), "test"));  // a quiet log is never full
  EXPECT_EQ(filesIn(folder.Path()),
            (std::vector<std::string>{"other-2001.log.gz", "test-2002.log.gz", "test-own.log", "test.log"}));
}

}  // namespace
