// Parses the flags of "tolvi COMMAND [flags]". A flag begins with one or two dashes; its value is the next
// word or follows "=".
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace app {

struct Flag {
  const char* Name;  // "" for a positional argument
  const char* Value;  // placeholder for the help, such as "PORT"; null for a boolean flag
  const char* Help;
  std::string (*Choices)() = nullptr;  // null, or what the value may be, as the end of Help
};

class Flags {
 public:
  // Fails with UsageError, whose text says what is wrong, or with HelpWanted for "-h".
  static Result<Flags> Parse(std::span<const Flag> known, std::span<const std::string> words);

  bool Has(const std::string& name) const { return values_.contains(name); }

  // Returns whether a boolean flag is given and not "=false".
  bool IsOn(const std::string& name) const;

  // Returns the flag's value, or "" if it is not given.
  std::string Text(const std::string& name) const;

  bool Empty() const { return values_.empty(); }

 private:
  std::map<std::string, std::string> values_;
};

bool AsksForHelp(std::string_view word);

inline constexpr ErrorKind UsageError;
inline constexpr ErrorKind HelpWanted;

}  // namespace app
