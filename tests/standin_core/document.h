// Validates a configuration as the core does before it runs, and reads its fields.
#pragma once

#include "base/json.h"

namespace standin {

// Marks mistakes at which the core panics instead of refusing the configuration.
inline constexpr ErrorKind Panic;

// Validates each inbound, outbound and rule in isolation, as the conversion to protobuf does.
Result<void> CheckPieces(const json::object& document);

// Validates how the pieces fit together.
Result<void> CheckWhole(const json::object& document);

// Returns the object under `key`, or an empty one.
const json::object& Member(const json::object& parent, std::string_view key);

// Returns the objects in the array under `key`; none if it is not an array.
std::vector<const json::object*> Objects(const json::object& parent, std::string_view key);

// Returns the string under `key`, or the strings in the array there.
std::vector<std::string> Texts(const json::object& parent, std::string_view key);

// Returns the integer under `key`, which may be written as a string, or 0.
std::int64_t Number(const json::object& parent, std::string_view key);

}  // namespace standin
