// Data files of the core, as its own tools write them:
//
//   const std::string file = geo::List({geo::Category("CN", {geo::Domain("example.com", 2, {"ads"})})});
#pragma once

#include <string>
#include <vector>

namespace test::geo {

// Seven bits go into each byte, the lowest first, and a set top bit says that more follow: 300
// becomes 0xAC 0x02.
inline std::string Varint(std::uint64_t value) {
  std::string bytes;
  for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
  return bytes + static_cast<char>(value);
}
// The key is the field number shifted by three, with wire type 0 in the low bits: Number(2, 1) is
// 0x10 0x01.
inline std::string Number(int field, std::uint64_t value) {
  return Varint(static_cast<std::uint64_t>(field) << 3) + Varint(value);
}
// Wire type 2 puts the length before the content, which may be text, raw bytes or a nested
// message.
inline std::string Bytes(int field, const std::string& value) {
  return Varint(static_cast<std::uint64_t>(field) << 3 | 2) + Varint(value.size()) + value;
}

inline std::string Domain(const std::string& value, std::uint64_t kind,
                          const std::vector<std::string>& attributes = {}) {
  std::string message = Number(1, kind) + Bytes(2, value);
  for (const std::string& key : attributes) message += Bytes(3, Bytes(1, key) + Number(2, 1));
  return message;
}
// The address is raw bytes, four for IPv4, and not text.
inline std::string Cidr(const std::string& address, std::uint64_t prefix) {
  return Bytes(1, address) + Number(2, prefix);
}
inline std::string Category(const std::string& code, const std::vector<std::string>& items) {
  std::string message = Bytes(1, code);
  for (const std::string& item : items) message += Bytes(2, item);
  return message;
}
// Lists can be joined with + into one longer list, as the keys simply repeat.
inline std::string List(const std::vector<std::string>& categories) {
  std::string message;
  for (const std::string& category : categories) message += Bytes(1, category);
  return message;
}

}  // namespace test::geo
