// Errors as values: Result<T> holds a T or an Error.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <tl/expected.hpp>

// Identifies a failure that callers can tell apart. Define one as a constant beside the function that returns
// it; kinds are compared by address.
struct ErrorKind {};

struct Field;

// The value of a request that an error is about. Forms mark the field that has it.
struct Fault {
  std::string Field;  // its key in the API
  std::string Rule;  // which rule it breaks, such as "taken"; "" if the text alone tells that
  std::string Param;  // a detail of the rule, such as who has taken it

  static std::span<const ::Field> Fields();
};

struct Error {
  std::string Text;  // for both the user and the log
  std::vector<const ErrorKind*> Kinds;  // its own and those of the errors that it wraps or combines
  std::shared_ptr<const ::Fault> Fault = nullptr;  // null if the error isn't about a single value

  bool Is(const ErrorKind& kind) const { return std::ranges::find(Kinds, &kind) != Kinds.end(); }
};

// Throws the error's text as a std::runtime_error.
[[noreturn]] void Throw(const Error& error);

// `*` and `->` on an error throw its text, so that a forgotten look at it ends a request, not the process.
template <class T>
class [[nodiscard]] Result : public tl::expected<T, Error> {
  using Base = tl::expected<T, Error>;

 public:
  using Base::Base;
  Result(Base base) : Base(std::move(base)) {}

  // A Result<void> drops the value of another: return write.Execute("DELETE FROM users");
  template <class Other>
  requires(std::is_void_v<T> && !std::is_void_v<Other>) Result(Result<Other> other) {
    if (!other) *this = tl::unexpected(std::move(other).error());
  }

  std::add_lvalue_reference_t<T> operator*() & { return check(), Base::operator*(); }
  std::add_lvalue_reference_t<const T> operator*() const& { return check(), Base::operator*(); }
  std::add_rvalue_reference_t<T> operator*() && { return check(), std::move(*this).Base::operator*(); }
  T* operator->() { return check(), Base::operator->(); }
  const T* operator->() const { return check(), Base::operator->(); }

  T Take() && {
    if constexpr (!std::is_void_v<T>) return *std::move(*this);
  }

 private:
  void check() const {
    if (!this->has_value()) [[unlikely]]
      Throw(this->error());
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

// A failure for which one value of a request is to blame. Rules that several use: "taken" by the one in
// Param, "format", and "unknown" for the name of something that isn't there.
//
//   return FailAt({"email", "taken"}, "email already in use: {}", email);
template <class... Args>
tl::unexpected<Error> FailAt(Fault fault, fmt::format_string<Args...> format, Args&&... args) {
  return tl::unexpected(Error{.Text = fmt::format(format, std::forward<Args>(args)...),
                              .Kinds = {},
                              .Fault = std::make_shared<const Fault>(std::move(fault))});
}

// Blames the value for an error that blames none yet: return FailAt({"port"}, std::move(tried).error());
tl::unexpected<Error> FailAt(Fault fault, Error error);

// Puts context in front: return Wrap(std::move(error), "inbound {}", id); its value() is the new Error.
template <class... Args>
tl::unexpected<Error> Wrap(Error error, fmt::format_string<Args...> format, Args&&... args) {
  error.Text = fmt::format(format, std::forward<Args>(args)...) + ": " + error.Text;
  return tl::unexpected(std::move(error));
}

// Puts context in front of a failure: const auto port = TRY(Wrap(parse(text), "port {}", text));
template <class T, class... Args>
Result<T> Wrap(Result<T> result, fmt::format_string<Args...> format, Args&&... args) {
  if (result) return result;
  return Wrap(std::move(result).error(), format, std::forward<Args>(args)...);
}

// Blames the value for a failure that blames none yet: const auto key = TRY(Blame({"key"}, read(text)));
template <class T>
Result<T> Blame(Fault fault, Result<T> result) {
  if (result) return result;
  return FailAt(std::move(fault), std::move(result).error());
}

// Succeeds if `errors` is empty. Otherwise returns one error with a line for each and all their kinds. It has
// a fault if all are about the same value.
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
