// Errors as values: Result<T> holds a T or an Error.
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <tl/expected.hpp>

// Names a failure that callers tell from others: a constant beside the function that returns it.
struct ErrorKind {};

struct Error {
  std::string Text;  // the user and the log read the same
  std::vector<const ErrorKind*> Kinds;  // its own and those of the errors that led to it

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

// Puts context in front: return Wrap(std::move(error), "inbound {}", id);
template <class... Args>
tl::unexpected<Error> Wrap(Error error, fmt::format_string<Args...> format, Args&&... args) {
  error.Text = fmt::format(format, std::forward<Args>(args)...) + ": " + error.Text;
  return tl::unexpected(std::move(error));
}

// Success when there are none, else one error with a line for each.
Result<void> Combine(std::vector<Error> errors);

// const auto emails = TRY(handle.Query<std::string>("...")); hands a failure to the caller. Not for
// coroutines.
#define TRY(expression)                                  \
  ({                                                     \
    auto result_ = (expression);                         \
    if (!result_) [[unlikely]]                           \
      return tl::unexpected(std::move(result_).error()); \
    std::move(result_).Take();                           \
  })
