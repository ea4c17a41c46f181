#include "base/process/version.h"

#include <gtest/gtest.h>

namespace {

TEST(VersionTest, ComparesThreeNumbers) {
  const struct {
    const char *a, *b;
    std::optional<int> order;
  } cases[] = {
      {"3.9.1", "v3.10.0 ", -1}, {" v3.9.1", "3.9.1", 0},
      {"10.0.0", "9.99.99", 1},  {"dev+1234", "3.9.1", {}},
      {"3.9", "3.9.0", {}},      {"3.9.1", "3.9.1.0", {}},
      {"vv1.0.0", "1.0.0", {}},  {"1.0.-1", "1.0.0", {}},
      {"1.0.x", "1.0.0", {}},    {"", "", {}},
      {"1..0", "1.0.0", {}},     {"1.0.99999999999999999999", "1.0.0", {}},
  };
  for (const auto& [a, b, order] : cases) EXPECT_EQ(version::Compare(a, b), order) << a << " " << b;
}

}  // namespace
