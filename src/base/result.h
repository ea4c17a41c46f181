// Errors as values: Result<T> holds a T or an Error.
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <tl/expected.hpp>

// Identifies a failure that callers can tell apart. Define one as a constant beside the function that returns
// it; kinds are compared by address.
struct ErrorKind {};

struct Error {
  std::string Text;  // for both the user and the log
  std::vector<const ErrorKind*> Kinds;  // its own and those of the errors that it wraps or combines

  bool Is(const ErrorKind& kind) const { return std::ranges::find(Kinds, &kind) != Kinds.end(); }
};

template <class T>
class [[nodiscard]] Result : public tl::expected<T, Error> {
  using Base = tl::expected<T, Error>;

 public:
  using Base::Base;
  Result(Base base) : Base(std::move(base)) {}

  T Take() && {
    if constexpr (!std::is_void_v<T>) return *std::move(*this);
  }
};

// return Fail("port {} is taken", port);
template <class... Args>
tl::unexpected<Error> Fail(fmt::format_string<Args...> format, Args&&... args) {
  return tl::unexpected(Error{fmt::format(format, std::forward<Args>(args)...), {}});
}

// A failure that callers recognise: return FailAs(NotFound, "record not found");
template <class... Args>
tl::unexpected<Error> FailAs(const ErrorKind& kind, fmt::format_string<Args...> format, Args&&... args) {
  return tl::unexpected(Error{fmt::format(format, std::forward<Args>(args)...), {&kind}});
}

// Puts context in front: return Wrap(std::move(error), "inbound {}", id); its value() is the new Error.
template <class... Args>
tl::unexpected<Error> Wrap(Error error, fmt::format_string<Args...> format, Args&&... args) {
  error.Text = fmt::format(format, std::forward<Args>(args)...) + ": " + error.Text;
  return tl::unexpected(std::move(error));
}

// Succeeds if `errors` is empty. Otherwise returns one error with a line for each and all their kinds.
Result<void> Combine(std::vector<Error> errors);

// Evaluates to the value of a Result, or returns its error from the enclosing function. Not for coroutines.
//
//   const auto emails = TRY(handle.Query<std::string>("..."));
#define TRY(expression)                                  \
  ({                                                     \
    auto result_ = (expression);                         \
    if (!result_) [[unlikely]]                           \
      return tl::unexpected(std::move(result_).error()); \
    std::move(result_).Take();                           \
  })
