// Runs a step for each index, on several threads:
//
//   const auto answers = Parallel(nodes.size(), 32, [&](std::size_t i) { return ask(nodes[i]); },
//                                 [&](std::size_t i) { return "asking node " + nodes[i].Name; });
//
// Result i belongs to step i. If a step throws, the exception is logged with its stack trace and becomes an
// error of the kind Panicked; the other steps continue.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <type_traits>
#include <vector>

#include "base/logging/logger.h"
#include "base/result.h"
#include "base/threads/panic.h"

inline constexpr ErrorKind Panicked;  // "panic: ..."

// Starts the steps in order, at most `limit` at a time (at least one), and returns when all have finished.
// The calling thread is one of the workers. If a step throws, no further ones start, and the first exception
// reaches the caller.
void RunParallel(std::size_t count, int limit, const std::function<void(std::size_t)>& step);

template <class T>
struct AnswerOf {
  using Type = Result<T>;
};
template <class T>
struct AnswerOf<Result<T>> {
  using Type = Result<T>;
};

// `action` describes step i for the log, in case the step throws.
template <class Step>
auto Parallel(std::size_t count, int limit, const Step& step,
              const std::function<std::string(std::size_t)>& action = {}) {
  using Answer = std::invoke_result_t<const Step&, std::size_t>;
  std::vector<typename AnswerOf<Answer>::Type> answers(count);
  RunParallel(count, limit, [&](std::size_t i) {
    const auto panic = CatchPanic([&] {
      if constexpr (std::is_void_v<Answer>) step(i);
      else answers[i] = step(i);
    });
    if (!panic) return;
    logger::Error("panic {}: {} | {}", action ? action(i) : fmt::format("in step {}", i), panic->Text,
                  panic->Stack);
    answers[i] = FailAs(Panicked, "panic: {}", panic->Text);
  });
  return answers;
}
