#include "model/protocols/shadowsocks.h"

#include "base/encoding.h"
#include "base/text.h"

std::size_t Shadowsocks2022KeyBytes(std::string_view method) {
  const std::string name = LowerAscii(method);
  if (name == "2022-blake3-aes-128-gcm") return 16;
  if (name == "2022-blake3-aes-256-gcm" || name == "2022-blake3-chacha20-poly1305") return 32;
  return 0;
}

bool Shadowsocks2022NoMultiUser(std::string_view method) {
  return EqualIgnoringCase(method, "2022-blake3-chacha20-poly1305");
}

bool ValidShadowsocks2022Key(std::string_view method, std::string_view key) {
  const Result<std::string> bytes = Base64Decode(key);
  return (bytes ? bytes->size() : key.size()) == Shadowsocks2022KeyBytes(method);
}
