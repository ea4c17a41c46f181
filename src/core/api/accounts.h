// The accounts of clients, as the core's API takes them.
#pragma once

#include <optional>

#include "base/json/json.h"
#include "core/program/loader.h"

namespace core {

// What becomes of one account of a running inbound.
struct AccountChange {
  std::string Gone = {};  // the email of the account to remove; "" for none
  std::optional<json::object> Next = {};  // the account to add, with the fields of CoreApi::AddUser
};

// Converts a client's entry into its protobuf account. Returns nullopt for a protocol without accounts.
// Fails if a required field is missing or invalid. A Shadowsocks user also needs "cipher" or "method".
Result<std::optional<Built>> BuildUserAccount(const std::string& protocol, const json::object& user);

// Fails if the field is missing, null or not a string. An empty string is accepted.
Result<std::string> GetRequiredUserString(const json::object& user, std::string_view key);

}  // namespace core
