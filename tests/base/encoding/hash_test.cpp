/*
 * Checks digests against known values and the password functions against bcrypt's limits.
 * HashPassword refuses what bcrypt can't take in whole, and CheckPassword must refuse the same
 * inputs without answering noticeably faster.
 */
#include "base/encoding/hash.h"

#include <gtest/gtest.h>

#include "base/encoding/encoding.h"

namespace {

TEST(HashTest, Digests) {
  EXPECT_EQ(Sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(Md5Hex(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(HexEncode(HmacSha256("Jefe", "what do ya want for nothing?")),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

// Bcrypt uses at most 72 bytes. If longer passwords were cut, the one with an extra "x" would
// match this hash. A zero byte is refused too, since it ends a C string.
TEST(HashTest, PasswordsAreCheckedWhole) {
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

// The processor time of this thread doesn't depend on what else the machine does.
TEST(HashTest, TheTimeDoesNotTellWhyAPasswordIsRefused) {
  const std::string hash = HashPassword("right").value();
  const auto timeCheck = [&](const std::string& password) {
    const auto now = [] {
      timespec time{};
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
      return time.tv_sec * 1'000'000'000 + time.tv_nsec;
    };
    const auto begun = now();
    EXPECT_FALSE(CheckPassword(password, hash));
    return now() - begun;
  };
  const auto usual = timeCheck("wrong");
  // None of these could have been hashed, yet refusing them must cost more than a quarter of a
  // real check. The wide margin keeps noise in the measurement from failing the test.
  for (const std::string& password : {std::string(73, 'x'), std::string(1000, 'x'), std::string("a\0b", 3)})
    EXPECT_GT(timeCheck(password), usual / 4) << password.size();
}

TEST(HashTest, ReadsHashesOfOtherPrograms) {
  const std::string hash = "$2a$05$CCCCCCCCCCCCCCCCCCCCC.E5YPO9kmyuRGyh0XouQYb4YMJKvyOeW";
  EXPECT_TRUE(CheckPassword("U*U", hash));
  EXPECT_FALSE(CheckPassword("U*V", hash));
  // A malformed hash must fail to match even the empty password.
  for (const char* broken : {"", "*0", "plain", "$2a$05$CC"})
    EXPECT_FALSE(CheckPassword("", broken)) << broken;
}

}  // namespace
