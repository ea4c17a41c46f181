// Random values from the system's cryptographic source. Without one the process ends.
#pragma once

#include <cstdint>
#include <string>

std::string RandomBytes(std::size_t count);
std::int64_t RandomBelow(std::int64_t limit);
std::string RandomText(std::size_t length);  // letters and digits
std::string RandomLowerText(std::size_t length);  // a to z and digits
std::string NewUuid();
