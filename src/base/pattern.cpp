/*
 * Wraps RE2, whose compiled program the copies of a Pattern share, since it doesn't change once
 * Compile has checked it.
 */
#include "base/pattern.h"

#include <re2/re2.h>

namespace {

constexpr std::size_t longest = 2048;

}  // namespace

struct Pattern::Program {
  // Quiet keeps RE2 from logging bad expressions, which Compile reports through its result.
  explicit Program(std::string_view expression)
      : Expression({expression.data(), expression.size()}, RE2::Quiet) {}
  RE2 Expression;
};

Result<Pattern> Pattern::Compile(std::string_view expression) {
  if (expression.size() > longest) return Fail("Regular expression must not exceed {} characters", longest);
  auto program = std::make_shared<const Program>(expression);
  if (!program->Expression.ok())
    return Fail("Regular expression is invalid: {}\n", program->Expression.error());
  return Pattern(std::move(program));
}

bool Pattern::FoundIn(std::string_view text) const {
  // A match anywhere will do: "b" is found in "abc".
  return RE2::PartialMatch({text.data(), text.size()}, program_->Expression);
}
