// Durations as text: "1h30m", "250ms", "1.5s".
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/result.h"

Result<std::chrono::milliseconds> ParseDuration(std::string_view text);

// For example "1m30s", "2h0m0s", "250ms", "0s".
std::string FormatDuration(std::chrono::milliseconds time);
