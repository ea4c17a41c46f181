// Converts a client's entry into the protobuf account that the core's API takes.
#pragma once

#include <optional>

#include "base/json.h"
#include "core/program/loader.h"

namespace core {

// Returns nullopt for a protocol without accounts. Fails if a required field is missing or invalid. A
// Shadowsocks user also needs "cipher" or "method".
Result<std::optional<Built>> BuildUserAccount(const std::string& protocol, const json::object& user);

// Fails if the field is missing, null or not a string. An empty string is accepted.
Result<std::string> GetRequiredUserString(const json::object& user, std::string_view key);

}  // namespace core
