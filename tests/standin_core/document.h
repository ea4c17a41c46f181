// Reads the fields of a configuration.
#pragma once

#include "base/json/json.h"

namespace standin {

// Returns the object under `key`, or an empty one.
const json::object& Member(const json::object& parent, std::string_view key);

// Returns the objects in the array under `key`; none if it is not an array.
std::vector<const json::object*> Objects(const json::object& parent, std::string_view key);

// Returns the string under `key`, or the strings in the array there.
std::vector<std::string> Texts(const json::object& parent, std::string_view key);

// Returns the integer under `key`, which may be written as a string, or 0.
std::int64_t Number(const json::object& parent, std::string_view key);

// Whether the member exists and is not null.
bool Has(const json::object& parent, std::string_view key);

// Ignores the letter case of `name`; `names` are in lower case.
bool IsOneOf(std::string_view name, std::initializer_list<std::string_view> names);

// Fails if one of these members is neither missing, null nor of this kind.
Result<void> CheckKinds(const json::object& parent, json::kind kind,
                        std::initializer_list<std::string_view> keys);

// Returns the 4 or 16 bytes of an IP address, or "" for any other text.
std::string AddressBytes(const std::string& text);

// Whether the text is an IP address, with or without a prefix length.
bool IsRange(const std::string& text);

bool InRange(const std::string& host, const std::string& range);

}  // namespace standin
