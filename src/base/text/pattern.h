// Regular expressions that operators enter. Matching takes linear time, so untrusted input is safe.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

class Pattern {
 public:
  // The syntax is RE2's. Fails for an invalid expression or one longer than 2048 bytes.
  static Result<Pattern> Compile(std::string_view expression);

  // Whether the pattern matches anywhere in the text.
  bool FoundIn(std::string_view text) const;

  // Returns the text with every match replaced by what `change` makes of it.
  std::string Replace(std::string_view text,
                      const std::function<std::string(std::string_view match)>& change) const;

 private:
  struct Program;
  explicit Pattern(std::shared_ptr<const Program> program) : program_(std::move(program)) {}

  std::shared_ptr<const Program> program_;
};
