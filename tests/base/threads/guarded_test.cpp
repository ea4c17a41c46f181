#include "base/threads/guarded.h"

#include <memory>

#include <gtest/gtest.h>

#include "base/threads/ranked_mutex.h"

namespace {

// Or a loop over the value would run without the lock.
template <class Names>
concept GivesItsValueToNobodysLock = requires(Names& names) {
  *names.Lock();
};
static_assert(!GivesItsValueToNobodysLock<Guarded<std::string>>);

TEST(GuardedTest, AnEarlierValueEndsWithoutTheLock) {
  Guarded<std::shared_ptr<void>, RankedMutex<LockRank::Inbound>> run;
  bool hasEnded = false;
  run.Set({nullptr, [&](void*) { hasEnded = !run.Get(); }});
  run.Set(nullptr);
  EXPECT_TRUE(hasEnded);
}

}  // namespace
