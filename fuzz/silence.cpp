// Stands in for the log, so that fuzzers need few sources. Exceptions end the program, as faults.
#include "base/logging/logger.h"
#include "base/threads/panic.h"

void logger::Write(Level, std::string_view) {}

std::optional<Panic> CatchPanic(const std::function<void()>& function) {
  function();
  return std::nullopt;
}
