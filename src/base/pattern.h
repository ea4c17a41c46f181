// Regular expressions that operators type. Matching takes time in proportion to the text, whoever sent it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

class Pattern {
 public:
  // The syntax is RE2's. At most 2048 bytes.
  static Result<Pattern> Compile(std::string_view expression);

  bool FoundIn(std::string_view text) const;

 private:
  struct Program;
  explicit Pattern(std::shared_ptr<const Program> program) : program_(std::move(program)) {}

  std::shared_ptr<const Program> program_;
};
