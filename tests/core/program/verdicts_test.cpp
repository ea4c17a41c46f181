// Keeps the stand-in honest. With TEST_REAL_CORE set, the real core must give the recorded verdicts too.
#include <fstream>

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/process/child_process.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"

namespace {

void expectRecordedVerdicts(const std::string& program) {
  const test::TemporaryFolder folder;
  const std::string file = folder / "config.json";
  const auto statusOf = [&](std::vector<std::string> arguments) {
    arguments.push_back(file);
    const Context limit = Context().WithTimeout(std::chrono::seconds(30));
    return RunCommand(limit, {.Program = program, .Arguments = arguments}).value().Status;
  };
  json::value recorded = test::Json(ReadFile(VERDICTS).value());
  for (json::value& verdict : Elements(recorded, "verdicts")) {
    SCOPED_TRACE(FindText(verdict, "name"));
    const json::value* start = FindMember(verdict, "start");
    if (start) verdict.at("config").at("inbounds").at(0).at("port") = test::FreePort();
    std::ofstream(file) << CompactJson(verdict.at("config"));
    EXPECT_EQ(statusOf({"convert", "pb", "-o", folder / "config.pb"}), verdict.at("convert"));
    EXPECT_EQ(statusOf({"run", "-test", "-c"}), verdict.at("test"));
    if (!start) continue;
    EXPECT_EQ(statusOf({"run", "-c"}), *start);
  }
}

TEST(Verdicts, TheStandinGivesThoseOfTheRealCore) { expectRecordedVerdicts(test::StandinCore::Program()); }

TEST(Verdicts, TheRealCoreStillGivesThem) {
  const char* program = std::getenv("TEST_REAL_CORE");
  if (!program) GTEST_SKIP() << "TEST_REAL_CORE names no core";
  expectRecordedVerdicts(program);
}

}  // namespace
