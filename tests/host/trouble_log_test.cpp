#include "host/trouble_log.h"

#include <gmock/gmock.h>

#include "base/logging/logger.h"

namespace {

// Returns what the log says of the status, oldest first and without the time.
std::vector<std::string> told(host::TroubleLog& log, const host::Status& status) {
  logger::Info("from here on");
  log.Note(status);
  std::vector<std::string> lines;
  for (const std::string& line : logger::GetLogs(100, "info")) {
    if (line.contains("from here on")) break;
    lines.insert(lines.begin(), line.substr(line.find(" - ") + 3));
  }
  return lines;
}

TEST(TroubleLogTest, EachTroubleIsToldOnceAndSoIsItsEnd) {
  using Lines = std::vector<std::string>;
  const auto site = [](const char* reason) {
    return host::Trouble{"reality", std::string("inbound \"web\": a.example:443: ") + reason};
  };
  const host::Trouble leftOut{"leftOut",
                              "inbound \"oslo\": port 5 is taken\ninbound \"rome\": port 6 is taken"};
  const host::Trouble oslo{"leftOut", "inbound \"oslo\": port 5 is taken"};
  const struct {
    host::Status Status;
    Lines Expected;
  } steps[] = {
      {{}, {}},
      {{.DiskFull = true, .Troubles = {site("refused"), {"telegram", "it logs that itself"}}},
       {"Clients can't connect: inbound \"web\": a.example:443: refused", "The disk is full"}},
      {{.DiskFull = true, .Troubles = {site("timeout")}}, {}},
      {{.Troubles = {leftOut}},
       {"Not served by its node: inbound \"oslo\": port 5 is taken",
        "Not served by its node: inbound \"rome\": port 6 is taken", "The disk has room again",
        "Clients can connect again: inbound \"web\""}},
      {{.Troubles = {oslo}}, {"Served by its node again: inbound \"rome\""}},
      {{.Troubles = {{"nodes", "far"}}}, {}},  // which may go on leaving it out
      {{.Troubles = {oslo}}, {}},
      {{}, {"Served by its node again: inbound \"oslo\""}},
  };
  host::TroubleLog log;
  for (const auto& [status, expected] : steps) EXPECT_EQ(told(log, status), expected);
}

}  // namespace
