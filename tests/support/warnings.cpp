/*
 * Keeps the reading position in the log itself: NewWarnings writes a marker as a warning, and each
 * scan goes from the newest line back until it meets that marker.
 */
#include "support/warnings.h"

#include <gtest/gtest.h>

#include "base/logging/logger.h"
#include "base/threads/context.h"

namespace test {
namespace {

constexpr std::string_view mark = "test: warnings read up to here";

std::vector<std::string> unread() {
  std::vector<std::string> warnings;
  for (const std::string& line : logger::GetLogs(100, "warning")) {
    if (line.contains(mark)) break;
    // The log comes newest first, so inserting at the front turns it round.
    warnings.insert(warnings.begin(), line);
  }
  return warnings;
}

}  // namespace

std::vector<std::string> NewWarnings() {
  std::vector<std::string> warnings = unread();
  logger::Warning("{}", mark);
  return warnings;
}

void WaitForWarning(const std::string& text) {
  const Context patience = Context().WithTimeout(std::chrono::seconds(20));
  // Looks before it sleeps, and sets no marker, so NewWarnings still returns the line that was
  // found.
  do {
    for (const std::string& line : unread())
      if (line.contains(text)) return;
  } while (patience.Sleep(std::chrono::milliseconds(1)));
  ADD_FAILURE() << "no warning: " << text;
}

}  // namespace test
