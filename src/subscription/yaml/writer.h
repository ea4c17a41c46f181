// Writing a JSON value as YAML, in block style and with the keys of every map in byte order.
//
// Readers of YAML 1.1 and 1.2 get every value back with its type: a string such as yes, 0123 or 1:30 is
// quoted. Invalid UTF-8 is replaced.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace subscription {

// Appends the lines of one member of a top-level map.
void AppendYamlMember(std::string& text, std::string_view key, const json::value& value);

// Appends the lines of one element of a list that is a member of a top-level map. They may follow the line
// "key:" or another element.
void AppendYamlElement(std::string& text, const json::value& element);

}  // namespace subscription
