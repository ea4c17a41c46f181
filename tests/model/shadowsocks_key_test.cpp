#include "model/shadowsocks_key.h"

#include <gtest/gtest.h>

namespace {

TEST(ShadowsocksKeyTest, HasTheLengthOfItsMethod) {
  constexpr const char* sixteenBytes = "AAAAAAAAAAAAAAAAAAAAAA==";
  constexpr const char* thirtyTwoBytes = "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=";
  const struct {
    const char* method;
    const char* key;
    bool valid;
  } cases[] = {
      {"2022-blake3-aes-128-gcm", sixteenBytes, true},
      {"2022-blake3-aes-128-gcm", thirtyTwoBytes, false},
      {"2022-blake3-aes-128-gcm", "sixteen-letters!", true},
      {"2022-BLAKE3-AES-256-GCM", thirtyTwoBytes, true},
      {"2022-blake3-chacha20-poly1305", thirtyTwoBytes, true},
      {"2022-blake3-chacha20-poly1305", "", false},
  };
  for (const auto& [method, key, valid] : cases)
    EXPECT_EQ(ValidShadowsocks2022Key(method, key), valid) << method << " " << key;
  EXPECT_EQ(Shadowsocks2022KeyBytes("aes-256-gcm"), 0);
  for (const char* method : {"2022-blake3-aes-128-gcm", "2022-blake3-aes-256-gcm"})
    EXPECT_TRUE(ValidShadowsocks2022Key(method, NewShadowsocks2022Key(method)));
}

}  // namespace
