// A client of an inbound as the running core takes it: an email and the account of its protocol.
#pragma once

#include <optional>

#include "base/json.h"
#include "core/program/loader.h"

namespace core {

// Reads the members of a client in the settings of an inbound. Absent for a protocol without accounts.
Result<std::optional<Built>> BuildUserAccount(const std::string& protocol, const json::object& user);

// A text that must be there, though it may be empty.
Result<std::string> GetRequiredUserString(const json::object& user, std::string_view key);

}  // namespace core
