// Numbers in network byte order. The caller makes sure that they lie within the buffer.
#pragma once

#include <cstdint>
#include <string_view>

namespace net::netstack {

inline std::uint8_t Read8(std::string_view bytes, std::size_t at) { return bytes[at]; }

inline std::uint16_t Read16(std::string_view bytes, std::size_t at) {
  return Read8(bytes, at) << 8 | Read8(bytes, at + 1);
}

inline std::uint32_t Read32(std::string_view bytes, std::size_t at) {
  return std::uint32_t{Read16(bytes, at)} << 16 | Read16(bytes, at + 2);
}

inline void Write16(char* to, std::uint16_t value) {
  to[0] = value >> 8;
  to[1] = value;
}

inline void Write32(char* to, std::uint32_t value) {
  Write16(to, value >> 16);
  Write16(to + 2, value);
}

}  // namespace net::netstack
