// Reading JSON of unknown shape without checks at each step, and writing only what is there:
//
//   SetIfGiven(proxy, "sni", FindText(At(stream, "tlsSettings"), "serverName"));
#pragma once

#include <functional>

#include "base/json/json.h"

// Returns the member. If there is none, returns JSON's null, in which further lookups find nothing either.
template <class Json>
const json::value& At(const Json& parent, std::string_view key) {
  static const json::value missing;
  const json::value* member = FindMember(parent, key);
  return member ? *member : missing;
}

// Returns the name of a member as the core compares it: in lower case, and with "ſ" and the Kelvin sign as
// "s" and "k".
std::string FoldedKey(std::string_view key);

// Returns null unless the member is an array with an element.
const json::value& FirstOf(const json::value& parent, std::string_view key);

// Returns "" for a null pointer and for anything but a string.
std::string_view TextOf(const json::value* value);

// Returns the non-empty strings of an array, or the items of a comma-separated string.
std::vector<std::string> TextsOf(const json::value& value);

// Truncates a number and parses a string. Returns 0 for anything else, and for what doesn't fit.
std::int64_t IntegerOf(const json::value& value);

// Returns a number without its fraction, or 0 if the member is no number or less than 1.
std::int64_t PositiveInteger(const json::value& object, std::string_view key);

// Replaces a member that is missing or not an object by an empty object.
json::object& EnsureObject(json::object& parent, std::string_view key);

// Gives a member another key, unless there is one with that: then only that stays. Returns false if the
// object has no member `from`.
bool RenameMember(json::object& object, std::string_view from, std::string_view to);

// Sets a member of the object, unless the value is empty.
void SetIfGiven(json::object& object, std::string_view key, std::string_view text);
void SetIfGiven(json::object& object, std::string_view key, const std::vector<std::string>& texts);
void SetIfGiven(json::object& object, std::string_view key, json::object value);

// Calls `visit` for each member that is an object, at any depth and with the outer ones first.
void VisitObjects(json::object& root, const std::function<void(std::string_view key, json::object&)>& visit);
