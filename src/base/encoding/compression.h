// Compression with zstd and gzip. Thread-safe.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// Returns one zstd frame.
std::string Compress(std::string_view bytes);

// Fails if the input is not valid zstd, and with Overlong if it expands to more than `limit` bytes. A limit
// of 0 means 16 MiB.
Result<std::string> Decompress(std::string_view frame, std::size_t limit);

inline constexpr ErrorKind Overlong;

enum class Effort { Quick, Thorough };
std::string GzipCompress(std::string_view bytes, Effort effort = Effort::Thorough);

// Returns how long the text is, as its compressed form tells.
std::size_t GzipTextSize(std::string_view bytes);

// Fails if the input is not valid gzip, also if the text is longer than GzipTextSize: look at that first.
Result<std::string> GzipDecompress(std::string_view bytes);
