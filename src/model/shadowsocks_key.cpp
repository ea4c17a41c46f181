#include "model/shadowsocks_key.h"

#include "base/encoding.h"
#include "base/random.h"
#include "base/text.h"

int Shadowsocks2022KeyBytes(std::string_view method) {
  if (EqualIgnoringCase(method, "2022-blake3-aes-128-gcm")) return 16;
  if (EqualIgnoringCase(method, "2022-blake3-aes-256-gcm")) return 32;
  return Shadowsocks2022NoMultiUser(method) ? 32 : 0;
}

bool Shadowsocks2022NoMultiUser(std::string_view method) {
  return EqualIgnoringCase(method, "2022-blake3-chacha20-poly1305");
}

bool ValidShadowsocks2022Key(std::string_view method, std::string_view key) {
  const auto bytes = Base64Decode(key);
  return static_cast<int>(bytes ? bytes->size() : key.size()) == Shadowsocks2022KeyBytes(method);
}

std::string NewShadowsocks2022Key(std::string_view method) {
  return Base64Encode(RandomBytes(static_cast<std::size_t>(Shadowsocks2022KeyBytes(method))));
}
