// Reads TOML in which each value stands on one line and is written as in JSON, as the panel writes it.
// Everything else is an error, and errors name their line.
#pragma once

#include "base/json/json.h"

namespace servers::mtproto {

struct TomlEntry {
  std::vector<std::string> Path;  // the names of its tables, and its own
  json::value Value;
  int Line = 0;
};

// Returns the entries in their order. No two have the same path.
Result<std::vector<TomlEntry>> ReadToml(std::string_view text);

}  // namespace servers::mtproto
