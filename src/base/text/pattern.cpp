/*
 * Compiles an expression with RE2 once and lets all copies of a Pattern search with the same
 * constant program.
 */
#include "base/text/pattern.h"

#include <re2/re2.h>

namespace {

constexpr std::size_t longest = 2048;

}  // namespace

struct Pattern::Program {
  // Quiet keeps RE2 from logging a bad expression; Compile asks ok() and returns the error
  // instead.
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
  return RE2::PartialMatch({text.data(), text.size()}, program_->Expression);
}

std::string Pattern::Replace(std::string_view text,
                             const std::function<std::string(std::string_view match)>& change) const {
  std::string replaced;
  const re2::StringPiece all(text.data(), text.size());
  std::size_t done = 0;
  // The search gets the whole text and an offset, not just the rest, so that ^ and \b still see
  // what comes before. If `change` returns "#" for [0-9]+, "a1b22" first gives "a#" with `done` at
  // 2, then "a#b#" with `done` at 5.
  for (re2::StringPiece match;
       program_->Expression.Match(all, done, all.size(), RE2::UNANCHORED, &match, 1);) {
    const auto start = static_cast<std::size_t>(match.data() - all.data());
    replaced += text.substr(done, start - done);
    if (match.empty()) break;
    replaced += change(text.substr(start, match.size()));
    done = start + match.size();
  }
  return replaced.append(text.substr(done));
}
