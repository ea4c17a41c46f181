#include "base/secrets/totp.h"

#include <gtest/gtest.h>

namespace {

// The published test vector: the secret "12345678901234567890", whose code at 59 s is 94287082.
constexpr const char* secret = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";

TEST(Totp, AcceptsTheCodesAroundNow) {
  const struct {
    const char* secret;
    const char* code;
    UnixMs now;
    std::optional<std::int64_t> number;
  } cases[] = {
      {secret, "287082", 59'000, 1},    {secret, "287082", 89'999, 1},  // one step later
      {secret, "287082", 0, 1},  // one step earlier
      {secret, "287082", 90'000, {}},   {"gezd gnbv gy3t qojq gezd gnbv gy3t qojq", "287082", 59'000, 1},
      {secret, "94287082", 59'000, {}}, {secret, "28708", 59'000, {}},
      {secret, "", 59'000, {}},         {"", "287082", 59'000, {}},
      {"  ", "287082", 59'000, {}},     {"not base32!", "287082", 59'000, {}},
  };
  for (const auto& [key, code, now, number] : cases)
    EXPECT_EQ(CheckTotp(key, code, now), number) << key << " " << code << " " << now;
}

TEST(Totp, KnowsUsableSecrets) {
  for (const char* usable : {secret, "gezdgnbvgy3tqojq", "MFRGG"})
    EXPECT_TRUE(IsTotpSecret(usable)) << usable;
  for (const char* useless : {"", " ", "01890189", "a-b"}) EXPECT_FALSE(IsTotpSecret(useless)) << useless;
}

}  // namespace
