#include "support/warnings.h"

#include "base/logger.h"

namespace test {

std::vector<std::string> NewWarnings() {
  constexpr std::string_view mark = "test: warnings read up to here";
  std::vector<std::string> warnings;
  for (const std::string& line : logger::GetLogs(100, "warning")) {
    if (line.contains(mark)) break;
    warnings.insert(warnings.begin(), line);
  }
  logger::Warning("{}", mark);
  return warnings;
}

}  // namespace test
