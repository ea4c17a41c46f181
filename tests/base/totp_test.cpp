/*
 * Checks six-digit codes and base32 secrets against a published vector, with the time passed in,
 * so no case depends on the clock.
 */
#include "base/totp.h"

#include <gtest/gtest.h>

namespace {

// The published test vector: the secret "12345678901234567890", whose code at 59 s is 94287082.
constexpr const char* secret = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";

TEST(Totp, AcceptsTheCodesAroundNow) {
  // A step lasts 30 s: 59'000 ms lies in step 1, 0 in step 0, 89'999 in step 2, and 90'000 in step
  // 3, which is two away.
  const struct {
    const char* secret;
    const char* code;
    UnixMs now;
    bool accepted;
  } cases[] = {
      {secret, "287082", 59'000, true},
      {secret, "287082", 89'999, true},  // one step later
      {secret, "287082", 0, true},  // one step earlier
      {secret, "287082", 90'000, false},
      {"gezd gnbv gy3t qojq gezd gnbv gy3t qojq", "287082", 59'000, true},
      {secret, "94287082", 59'000, false},
      {secret, "28708", 59'000, false},
      {secret, "", 59'000, false},
      {"", "287082", 59'000, false},
      {"  ", "287082", 59'000, false},
      {"not base32!", "287082", 59'000, false},
  };
  for (const auto& [key, code, now, accepted] : cases)
    EXPECT_EQ(CheckTotp(key, code, now), accepted) << key << " " << code << " " << now;
}

TEST(Totp, KnowsUsableSecrets) {
  for (const char* usable : {secret, "gezdgnbvgy3tqojq", "MFRGG"})
    EXPECT_TRUE(IsTotpSecret(usable)) << usable;
  // The digits 0, 1, 8 and 9 are not in the base32 alphabet.
  for (const char* useless : {"", " ", "01890189", "a-b"}) EXPECT_FALSE(IsTotpSecret(useless)) << useless;
}

}  // namespace
