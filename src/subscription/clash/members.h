// Reading documents of unknown shape, and writing only what is there. Proxies are built with these.
#pragma once

#include <span>
#include <string>

#include "base/json.h"

namespace subscription::clash {

// A key of the core's configuration and its name in a Clash proxy.
struct Renamed {
  std::string_view Core;
  std::string_view Clash;
};

// Returns null, in which every further lookup finds nothing, if there is no such member.
template <class Json>
const json::value& At(const Json& parent, std::string_view key) {
  static const json::value missing;
  const json::value* member = FindMember(parent, key);
  return member ? *member : missing;
}

// Returns null unless the member is an array with an element.
const json::value& FirstOf(const json::value& parent, std::string_view key);

// Returns the non-empty strings of an array, or the items of a comma-separated string.
std::vector<std::string> TextsOf(const json::value& value);

// Truncates a number and parses a string. Returns 0 for anything else.
std::int64_t IntegerOf(const json::value& value);

// Each does nothing if the value is empty.
void Put(json::object& map, std::string_view key, std::string_view text);
void PutList(json::object& map, std::string_view key, const std::vector<std::string>& texts);
void PutMap(json::object& map, std::string_view key, json::object value);

// Copies those of the members that are non-empty strings.
void PutTexts(json::object& map, const json::value& source, std::span<const Renamed> keys);

}  // namespace subscription::clash
