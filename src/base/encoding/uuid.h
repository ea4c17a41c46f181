// Parsing of UUIDs.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Returns the 16 bytes, or nullopt if the text is not a UUID. Accepts either case, the form without hyphens,
// surrounding braces and the prefix "urn:uuid:".
std::optional<std::string> ParseUuid(std::string_view text);
