// UUIDs as people write them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The 16 bytes. Hyphens, or none at all, braces around it, "urn:uuid:" in front and both letter cases are
// fine.
std::optional<std::string> ParseUuid(std::string_view text);
