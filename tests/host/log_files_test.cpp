#include "host/log_files.h"

#include <fstream>

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/json/json.h"
#include "base/logging/logger.h"
#include "support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

class LogFilesTest : public testing::Test {
 protected:
  void SetCoreLogs(const std::string& access, const std::string& error) {
    std::ofstream(folder / "config.json") << json::object{{"log", {{"access", access}, {"error", error}}}};
  }
  std::string Log(const std::string& name) { return ReadFile(folder / "log/" + name).value_or("missing"); }

  const test::TemporaryFolder folder;
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder.Path()}, {"TOLVI_LOG_FOLDER", folder / "log"}}};
};

TEST_F(LogFilesTest, LogsAreEmptiedUnderTheirWritersAndBansAreKeptForADay) {
  host::ClearLogs(environment);
  EXPECT_EQ(Log("koripl.log") + Log("koripl-banned.log") + Log("koripl-banned.prev.log"), "");

  SetCoreLogs(folder / "log/access.log", folder / "log/error.log");
  const char* names[] = {"koripl.log", "koripl-banned.log", "access.log", "error.log"};
  std::vector<std::ofstream> writers;
  for (const char* name : names)
    writers.emplace_back(folder / "log/" + name, std::ios::app) << name << std::flush;
  host::ClearLogs(environment);
  for (std::ofstream& writer : writers) writer << "today" << std::flush;
  for (const char* name : names) EXPECT_EQ(Log(name), "today") << name;
  EXPECT_EQ(Log("koripl-banned.prev.log"), "koripl-banned.log");

  fs::remove(folder / "log/koripl-banned.prev.log");
  fs::create_directory(folder / "log/koripl-banned.prev.log");
  host::ClearLogs(environment);
  EXPECT_EQ(Log("koripl-banned.log"), "today");
  EXPECT_EQ(Log("access.log"), "");
}

TEST_F(LogFilesTest, OnlyLargeLogsArePruned) {
  constexpr std::uintmax_t limit = 64 << 20;
  SetCoreLogs(folder / "access.log", folder / "error.log");
  for (const auto& [name, size] : {std::pair("access.log", limit), std::pair("error.log", limit + 1)}) {
    std::ofstream(folder / name).close();
    fs::resize_file(folder / name, size);
  }
  host::PruneXrayLogs(environment);
  EXPECT_EQ(fs::file_size(folder / "access.log"), limit);
  EXPECT_EQ(fs::file_size(folder / "error.log"), 0);
}

TEST_F(LogFilesTest, WhatIsNoLogFileIsLeftAloneQuietly) {
  logger::Debug("from here on");
  for (const std::string& path : std::vector<std::string>{"", "none", "/dev/null", folder / "missing.log"}) {
    SetCoreLogs(path, path);
    host::ClearLogs(environment);
    host::PruneXrayLogs(environment);
  }
  EXPECT_THAT(logger::GetLogs(1, "debug").at(0), testing::HasSubstr("from here on"));
}

}  // namespace
