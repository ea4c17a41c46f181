/*
 * Threads sleep on one condition variable until their bytes fit under the limit, and return them
 * through the deleter of the pointer they were given.
 */
#include "base/limits/memory_room.h"

#include <malloc.h>

MemoryRoom::Share MemoryRoom::Take(const Context& context, std::chrono::milliseconds patience,
                                   std::size_t bytes) {
  // Taking the lock keeps the wake-up from falling between a waiter's check and its sleep, where
  // it would be lost.
  const auto watch = context.OnCancel([this] {
    const LockGuard lock(mutex_);
    freed_.notify_all();
  });
  UniqueLock lock(mutex_);
  // With 60 of 100 bytes taken, 40 more fit and 41 wait; 500 wait until nothing is taken.
  const auto isRoom = [&]() REQUIRES(mutex_) { return taken_ == 0 || taken_ + bytes <= most_; };
  freed_.wait_for(lock, std::min(patience, context.Remaining()),
                  [&]() REQUIRES(mutex_) { return context.Ended() || isRoom(); });
  if (context.Ended() || !isRoom()) return nullptr;
  taken_ += bytes;
  return Share(this, [this, bytes](void*) { giveBack(bytes); });
}

// Each thread may have a heap of its own, which would keep what it has needed once.
void MemoryRoom::giveBack(std::size_t bytes) {
  bool isEmpty = false;
  {
    const LockGuard lock(mutex_);
    taken_ -= bytes;
    isEmpty = taken_ == 0;
    freed_.notify_all();
  }
  if (isEmpty) malloc_trim(0);
}
