// Counts the members of a record at compile time, to compare them with its list of fields. Unlike Boost.PFR,
// it takes a record that derives from another, which counts as one member.
#pragma once

#include <cstddef>

namespace test {

struct AnyValue {
  template <class T>
  operator T&() const;
};

template <class Record, class... Members>
consteval std::size_t MembersOf() {
  if constexpr (requires { Record{Members()..., AnyValue()}; })
    return MembersOf<Record, Members..., AnyValue>();
  else return sizeof...(Members);
}

}  // namespace test
