#include "net/io/callback.h"

#include <memory>
#include <stdexcept>
#include <string>

#include <gtest/gtest.h>

namespace net {
namespace {

TEST(CallbackTest, MayReplaceOrDestroyItselfAndStaysWhenItThrows) {
  std::string calls;
  auto callback = std::make_unique<Callback>();
  const auto last = std::make_shared<char>('c');
  *callback = Callback([&] {
    calls += 'a';
    if (calls.size() < 3) throw std::runtime_error("thrown on purpose");
    *callback = Callback([&, last] {
      callback.reset();
      calls += *last;
    });
    calls += 'b';
  });
  for (int i = 0; i < 2; ++i) EXPECT_THROW(callback->Run(), std::runtime_error);
  callback->Run();
  callback->Run();
  EXPECT_EQ(calls, "aaabc");
  EXPECT_EQ(last.use_count(), 1);
}

}  // namespace
}  // namespace net
