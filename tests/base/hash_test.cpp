/*
 * Checks SHA-256, MD5 and HMAC against known values, then how passwords are hashed and checked,
 * including a hash made elsewhere.
 */
#include "base/hash.h"

#include <gtest/gtest.h>

#include "base/encoding.h"

namespace {

TEST(HashTest, Digests) {
  EXPECT_EQ(Sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(Md5Hex(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(HexEncode(HmacSha256("Jefe", "what do ya want for nothing?")),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(HashTest, PasswordsAreCheckedWhole) {
  // 72 bytes are all that bcrypt reads, so byte 73 must lead to a refusal instead of being
  // ignored.
  const std::string longest(72, 'x');
  const auto hash = HashPassword(longest);
  ASSERT_TRUE(hash);
  EXPECT_TRUE(hash->starts_with("$2a$10$"));
  EXPECT_TRUE(CheckPassword(longest, *hash));
  EXPECT_FALSE(CheckPassword(longest + "x", *hash));
  EXPECT_FALSE(CheckPassword(longest.substr(1), *hash));
  EXPECT_FALSE(HashPassword(longest + "x"));
  EXPECT_FALSE(HashPassword(std::string("a\0b", 3)));
}

TEST(HashTest, ReadsHashesOfOtherPrograms) {
  // This hash has cost 5 where HashPassword uses 10: the cost is taken from the hash itself.
  const std::string hash = "$2a$05$CCCCCCCCCCCCCCCCCCCCC.E5YPO9kmyuRGyh0XouQYb4YMJKvyOeW";
  EXPECT_TRUE(CheckPassword("U*U", hash));
  EXPECT_FALSE(CheckPassword("U*V", hash));
  for (const char* broken : {"", "*0", "plain", "$2a$05$CC"})
    EXPECT_FALSE(CheckPassword("", broken)) << broken;
}

}  // namespace
