// Cryptographically secure random values. The process exits if the system's source fails.
#pragma once

#include <cstdint>
#include <span>
#include <string>

void FillWithRandom(std::span<std::uint8_t> bytes);
std::string RandomBytes(std::size_t count);

// Uniform from 0 to limit - 1. Returns 0 if `limit` is not positive.
std::int64_t RandomBelow(std::int64_t limit);

// ASCII letters and digits.
std::string RandomText(std::size_t length);

// Lower-case ASCII letters and digits.
std::string RandomLowerText(std::size_t length);

// A version 4 UUID in lower case, with hyphens.
std::string NewUuid();
