#include "model/protocols/shadowsocks.h"

#include <gtest/gtest.h>

namespace {

TEST(Shadowsocks2022, KnowsTheLengthOfItsKeys) {
  EXPECT_EQ(Shadowsocks2022KeyBytes("2022-blake3-aes-128-gcm"), 16);
  EXPECT_EQ(Shadowsocks2022KeyBytes("2022-BLAKE3-AES-256-GCM"), 32);
  EXPECT_EQ(Shadowsocks2022KeyBytes("2022-blake3-chacha20-poly1305"), 32);
  EXPECT_EQ(Shadowsocks2022KeyBytes("aes-256-gcm"), 0);
  EXPECT_TRUE(Shadowsocks2022NoMultiUser("2022-Blake3-ChaCha20-Poly1305"));
  EXPECT_FALSE(Shadowsocks2022NoMultiUser("2022-blake3-aes-256-gcm"));
}

TEST(Shadowsocks2022, TakesKeysInBase64OrAsTheyAre) {
  constexpr const char* method = "2022-blake3-aes-128-gcm";
  EXPECT_TRUE(ValidShadowsocks2022Key(method, "AAAAAAAAAAAAAAAAAAAAAA=="));
  EXPECT_TRUE(ValidShadowsocks2022Key(method, "sixteen bytes!!!"));
  EXPECT_FALSE(ValidShadowsocks2022Key(method, "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="));
}

}  // namespace
