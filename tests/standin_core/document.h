// What the core says of a configuration before it runs.
#pragma once

#include "base/json.h"

namespace standin {

// Mistakes that end the program with a panic in place of a refusal.
inline constexpr ErrorKind Panic;

// The loader alone: each inbound, outbound and rule for itself.
Result<void> CheckPieces(const json::object& document);

// And how they fit together.
Result<void> CheckWhole(const json::object& document);

const json::object& Member(const json::object& parent, std::string_view key);  // empty when it has none
// The elements of a list that are objects; none when it is no list.
std::vector<const json::object*> Objects(const json::object& parent, std::string_view key);
// A text, or the elements of a list that are texts.
std::vector<std::string> Texts(const json::object& parent, std::string_view key);
std::int64_t Number(const json::object& parent, std::string_view key);

}  // namespace standin
