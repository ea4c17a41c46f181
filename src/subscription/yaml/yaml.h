// YAML, read into JSON values and written from them. Reading is safe for text from strangers.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace subscription {

// Parses the first document of `text`, which must be UTF-8. An empty document is null.
//
// Aliases are expanded and merge keys ("<<") applied. Keys are strings. Unquoted scalars are typed as in YAML
// 1.2, so "yes" is a string; so is "0123", on whose value readers disagree.
//
// Fails for a key that stands twice, and for a document that is too deep or, once expanded, too large.
Result<json::value> ParseYaml(std::string_view text);

// Appends the lines of one member of a top-level map.
void AppendYamlMember(std::string& text, std::string_view key, const json::value& value);

// Appends the lines of one element of a list that is a member of a top-level map. They may follow the line
// "key:" or another element.
void AppendYamlElement(std::string& text, const json::value& element);

}  // namespace subscription
