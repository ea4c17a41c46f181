// Bytes made smaller. Any thread may use it.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// One zstd frame. A result above the limit fails; with a limit of 0 it is 16 MiB.
std::string Compress(std::string_view bytes);
Result<std::string> Decompress(std::string_view frame, std::size_t limit);

enum class Effort { Quick, Thorough };
std::string GzipCompress(std::string_view bytes, Effort effort = Effort::Thorough);
std::string GzipDecompress(std::string_view bytes);  // of our own making
