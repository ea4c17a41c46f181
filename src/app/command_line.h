// Reads "tolvi COMMAND [flags]". A flag begins with one or two dashes; its value follows as the next word or
// behind "=".
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace app {

struct Flag {
  const char* Name;  // "" for a word without a dash
  const char* Value;  // what to type there, such as "PORT"; null for a switch, which is on or "=false"
  const char* Help;
};

class Flags {
 public:
  // Fails with a text that tells what is wrong, as UsageError, or as HelpWanted at "-h".
  static Result<Flags> Parse(std::span<const Flag> known, std::span<const std::string> words);

  bool Has(const std::string& name) const { return values_.contains(name); }
  bool IsOn(const std::string& name) const;
  std::string Text(const std::string& name) const;  // "" when it isn't there
  bool Empty() const { return values_.empty(); }

 private:
  std::map<std::string, std::string> values_;
};

bool AsksForHelp(std::string_view word);

inline constexpr ErrorKind UsageError;
inline constexpr ErrorKind HelpWanted;

}  // namespace app
