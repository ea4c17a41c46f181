// Views of bytes, and numbers as they stand in messages.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <string_view>

namespace net::wireguard {

using Bytes = std::span<const std::uint8_t>;
using Buffer = std::span<std::uint8_t>;

inline Bytes AsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline std::string_view AsText(Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

template <class Value>
Buffer BytesOf(Value& value) {
  return {reinterpret_cast<std::uint8_t*>(&value), sizeof value};
}

template <class Value>
Bytes BytesOf(const Value& value) {
  return {reinterpret_cast<const std::uint8_t*>(&value), sizeof value};
}

// Copies to the start of `to`. std::ranges::copy of g++ 12 would do it byte by byte.
inline void Copy(Bytes from, Buffer to) { std::copy(from.begin(), from.end(), to.begin()); }

// Lowest byte first, at any alignment.
template <class Number>
class LittleEndian {
 public:
  LittleEndian() = default;
  LittleEndian(Number number) : bytes_(std::bit_cast<decltype(bytes_)>(ordered(number))) {}

  static Number Read(const std::uint8_t* bytes) {
    LittleEndian number;
    std::copy_n(bytes, sizeof(Number), number.bytes_.begin());
    return number;
  }

  void Write(std::uint8_t* bytes) const { std::copy_n(bytes_.begin(), sizeof(Number), bytes); }

  operator Number() const { return ordered(std::bit_cast<Number>(bytes_)); }

 private:
  static Number ordered(Number number) {
    return std::endian::native == std::endian::little ? number : std::byteswap(number);
  }

  std::array<std::uint8_t, sizeof(Number)> bytes_ = {};
};

using Little32 = LittleEndian<std::uint32_t>;
using Little64 = LittleEndian<std::uint64_t>;

// Writes as many of the number's lowest bytes as fit.
inline void WriteBigEndian(std::uint64_t number, Buffer bytes) {
  for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte, number >>= 8) *byte = number & 0xff;
}

}  // namespace net::wireguard
