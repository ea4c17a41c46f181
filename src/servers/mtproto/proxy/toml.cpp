#include "servers/mtproto/proxy/toml.h"

#include <set>

#include "base/text/text.h"

namespace servers::mtproto {
namespace {

using Path = std::vector<std::string>;

// Removes a quoted text from the front, and returns it with its quotes.
std::string_view takeQuoted(std::string_view& rest) {
  std::size_t end = 1;
  while (end < rest.size() && rest[end] != '"') end += rest[end] == '\\' ? 2 : 1;
  const std::string_view quoted = rest.substr(0, end + 1);
  rest.remove_prefix(quoted.size());
  return quoted;
}

std::string_view takeBare(std::string_view& rest) {
  constexpr std::string_view characters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_";
  const std::string_view bare = rest.substr(0, rest.find_first_not_of(characters));
  rest.remove_prefix(bare.size());
  return bare;
}

// Removes names with dots between them from the front.
Result<void> takePath(std::string_view& rest, Path& path) {
  while (true) {
    if (rest.starts_with('"')) {
      const json::value name = TRY(ParseJson(takeQuoted(rest)));
      path.emplace_back(name.as_string());
    } else {
      path.emplace_back(takeBare(rest));
      if (path.back().empty()) return Fail("a name is missing");
    }
    if (!rest.starts_with('.')) return {};
    rest.remove_prefix(1);
  }
}

Result<Path> readTable(std::string_view line) {
  Path table;
  line.remove_prefix(1);
  TRY(takePath(line, table));
  if (line != "]") return Fail("the table's name doesn't end");
  return table;
}

Result<TomlEntry> readTomlEntry(std::string_view line, Path path) {
  TRY(takePath(line, path));
  const std::string value = Trim(line);
  if (!value.starts_with('=')) return Fail("a value is missing");
  json::value read = TRY(ParseJson(Trim(std::string_view(value).substr(1))));
  return TomlEntry{.Path = std::move(path), .Value = std::move(read)};
}

}  // namespace

Result<std::vector<TomlEntry>> ReadToml(std::string_view text) {
  std::vector<TomlEntry> entries;
  std::set<Path> known;
  Path table;
  int number = 0;
  for (const std::string& raw : Split(text, '\n')) {
    ++number;
    const std::string line = Trim(raw);
    if (line.empty() || line.starts_with('#')) continue;
    if (line.starts_with('[')) {
      auto named = TRY(Wrap(readTable(line), "line {}", number));
      table = std::move(named);
      continue;
    }
    auto entry = TRY(Wrap(readTomlEntry(line, table), "line {}", number));
    if (!known.insert(entry.Path).second) return Fail("line {}: it is there twice", number);
    entry.Line = number;
    entries.push_back(std::move(entry));
  }
  return entries;
}

}  // namespace servers::mtproto
