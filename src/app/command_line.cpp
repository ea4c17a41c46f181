#include "app/command_line.h"

#include <algorithm>

namespace app {

Result<Flags> Flags::Parse(std::span<const Flag> known, std::span<const std::string> words) {
  Flags flags;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    const std::size_t dashes = word.starts_with("--") ? 2 : word.starts_with("-") ? 1 : 0;
    const std::size_t sign = dashes ? word.find('=') : word.npos;
    const std::string name = dashes ? word.substr(dashes, sign == word.npos ? sign : sign - dashes) : "";
    const auto flag = std::ranges::find(known, std::string_view(name), &Flag::Name);
    if (flag == known.end() && name.empty()) return FailAs(UsageError, "unexpected word {:?}", word);
    if (flag == known.end()) return FailAs(UsageError, "unknown flag -{}", name);
    if (!dashes) {
      flags.values_[""] = word;
      continue;
    }
    if (flags.Has(name)) return FailAs(UsageError, "flag -{} is there twice", name);
    std::string value = sign == word.npos ? "true" : word.substr(sign + 1);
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
