#include "net/io/partner.h"

#include <numeric>

#include <gtest/gtest.h>

namespace net {
namespace {

TEST(PartnerTest, DoesAllWorkInItsOrderThoughItIsSlowerThanTheLoop) {
  std::vector<int> done;
  std::vector<int> all(500);
  std::iota(all.begin(), all.end(), 0);
  {
    Partner partner;
    partner.Finish();
    for (int number = 0; number < 400; ++number) partner.Post([&, number] { done.push_back(number); });
    partner.Finish();
    EXPECT_EQ(done.size(), 400);
    for (int number = 400; number < 500; ++number) partner.Post([&, number] { done.push_back(number); });
  }
  EXPECT_EQ(done, all);
}

}  // namespace
}  // namespace net
