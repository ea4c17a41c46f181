// Stands in for the log, so that fuzzers need few sources.
#include "base/logger.h"

void logger::Write(Level, std::string_view) {}
