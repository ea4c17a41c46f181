/*
 * Checks what becomes of the lines a core prints. Each is passed to the panel's logger at a
 * fitting level, a line without a time stamp is kept as the possible reason for an end, and a
 * panic is written with its trace to a report in the log folder. The writer keeps state between
 * lines, so their order matters in both tests.
 */
#include "core/program/log_writer.h"

#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "support/temporary_folder.h"

namespace {

constexpr const char* time = "2024/01/31 23:59:59.123456 ";

// Sorted because a folder is listed in no particular order, while the test picks reports by
// position.
std::vector<std::string> reportsIn(const std::string& folder) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    names.push_back(entry.path().filename());
  std::ranges::sort(names);
  return names;
}

TEST(LogWriter, PassesLinesOnAtTheirLevel) {
  const test::TemporaryFolder folder;
  core::LogWriter writer(folder.Path());
  const std::string stamp = time;
  // One writer handles all rows, so LastLine depends on the rows before: a stamped line clears it,
  // while an empty line or an exit status leaves "Xray 26" in place. The word "failed" raises a
  // line to ERROR, except for TLS handshakes, which go down to DEBUG. A line of unknown level is
  // logged whole.
  const struct {
    std::string Line;
    std::string Logged;  // level and text; "" when nothing is
    std::string LastLine;
  } cases[] = {
      {"Failed to start: no", "ERROR - XRAY: Failed to start: no", "Failed to start: no"},
      {stamp + "[Warning] core: started", "WARNING - XRAY: core: started", ""},
      {stamp + "[Info] it failed", "ERROR - XRAY: it failed", ""},
      {stamp + "[Info] fine", "INFO - XRAY: fine", ""},
      {stamp + "[Error] TLS handshake error: failed", "DEBUG - XRAY: TLS handshake error: failed", ""},
      {stamp + "[Error] bad", "ERROR - XRAY: bad", ""},
      {stamp + "[Debug] fine", "DEBUG - XRAY: fine", ""},
      {stamp + "[Notice] odd", "DEBUG - XRAY: " + stamp + "[Notice] odd", ""},
      {"  Xray 26\r", "DEBUG - XRAY: Xray 26", "Xray 26"},
      {"process ended with Exit Status 1", "", "Xray 26"},
      {"", "", "Xray 26"},
  };
  for (const auto& expected : cases) {
    // The newest entry before and after the call is compared, which shows whether the line was
    // logged at all.
    const std::string before = logger::GetLogs(1, "DEBUG").empty() ? "" : logger::GetLogs(1, "DEBUG").front();
    writer.Write(expected.Line);
    const std::string after = logger::GetLogs(1, "DEBUG").empty() ? "" : logger::GetLogs(1, "DEBUG").front();
    if (expected.Logged.empty()) EXPECT_EQ(after, before) << expected.Line;
    else EXPECT_THAT(after, testing::EndsWith(expected.Logged));
    EXPECT_EQ(writer.LastLine(), expected.LastLine) << expected.Line;
  }
}

TEST(LogWriter, KeepsACrashWithItsTrace) {
  const test::TemporaryFolder folder;
  for (int day = 10; day < 22; ++day)
    std::ofstream(folder / fmt::format("core_crash_202401{}_000000_x.log", day)) << "old";
  std::ofstream(folder / "other.log") << "stays";
  core::LogWriter writer(folder.Path());
  // From the panic on, everything belongs to the trace, even blank and stamped lines; "Xray 26"
  // came before and is left out.
  for (const char* line :
       {"Xray 26", "panic: no", "", "goroutine 1:", "2024/01/31 23:59:59.123456 [Info] late"})
    writer.Write(line);
  EXPECT_EQ(writer.LastLine(), "panic: no");
  writer.Flush();
  EXPECT_EQ(writer.LastLine(), "panic: no");

  const std::vector<std::string> reports = reportsIn(folder.Path());
  // With the new report there are 13, of which the newest ten stay, so the days 10 to 12 go. The
  // eleventh file is other.log, which is no report and sorts last; the new one is therefore at
  // index 9.
  ASSERT_EQ(reports.size(), 11);
  EXPECT_EQ(reports.front(), "core_crash_20240113_000000_x.log");
  EXPECT_EQ(ReadFile(folder / reports[9]).value(),
            "panic: no\n\ngoroutine 1:\n2024/01/31 23:59:59.123456 [Info] late\n");
}

}  // namespace
