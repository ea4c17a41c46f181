/*
 * Turns the words after a command into a map from flag names to text, checked against the flags
 * that the command knows. Parse stops at the first error or request for help; the accessors then
 * read the map, where a positional argument has the name "".
 */
#include "app/command_line.h"

#include <algorithm>

namespace app {

bool AsksForHelp(std::string_view word) { return word == "-h" || word == "-help" || word == "--help"; }

Result<Flags> Flags::Parse(std::span<const Flag> known, std::span<const std::string> words) {
  const auto find = [&](std::string_view name) { return std::ranges::find(known, name, &Flag::Name); };
  Flags flags;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    if (AsksForHelp(word)) return FailAs(HelpWanted, "help");
    // Index 0 is word 2 in the message, since the command itself is word 1.
    if (!word.starts_with('-')) {
      // The word is not echoed: it may be the rest of an unquoted password.
      if (find("") == known.end() || flags.Has("")) return FailAs(UsageError, "word {} is no flag", i + 2);
      flags.values_[""] = word;
      continue;
    }
    // For "--port=80", dashes is 2, sign is 6, the name is "port" and the value "80".
    const std::size_t dashes = word.starts_with("--") ? 2 : 1;
    const std::size_t sign = word.find('=');
    const std::string name = word.substr(0, sign).substr(dashes);
    const auto flag = find(name);
    if (flag == known.end() || name.empty()) return FailAs(UsageError, "unknown flag -{}", name);
    if (flags.Has(name)) return FailAs(UsageError, "flag -{} is there twice", name);
    std::string value = sign == word.npos ? "true" : word.substr(sign + 1);
    // The next word is the value even if it begins with a dash, so "-dsn -x" gives "-x".
    if (flag->Value && sign == word.npos) {
      if (++i == words.size()) return FailAs(UsageError, "flag -{} needs a value: {}", name, flag->Value);
      value = words[i];
    }
    if (!flag->Value && value != "true" && value != "false")
      return FailAs(UsageError, "flag -{} is either true or false", name);
    flags.values_[name] = std::move(value);
  }
  return flags;
}

bool Flags::IsOn(const std::string& name) const { return Text(name) == "true"; }

std::string Flags::Text(const std::string& name) const {
  const auto found = values_.find(name);
  return found == values_.end() ? "" : found->second;
}

}  // namespace app
