// Bounds the memory that several threads use at once for something long. Thread-safe.
//
//   const auto share = room.Take(context, 30s, text.size());
//   if (!share) return Fail("too many long texts at once");
#pragma once

#include <memory>

#include "base/mutex.h"
#include "base/threads/context.h"

class MemoryRoom {
 public:
  explicit MemoryRoom(std::size_t bytes) : most_(bytes) {}

  // Taken until its last copy is destroyed. The room must outlive it.
  using Share = std::shared_ptr<void>;

  // Waits until others leave enough; what is longer than the whole room has it to itself. Returns null if
  // that takes longer than `patience`, or if the context ends.
  Share Take(const Context& context, std::chrono::milliseconds patience, std::size_t bytes);

 private:
  void giveBack(std::size_t bytes);

  const std::size_t most_;

  Mutex mutex_;
  std::condition_variable freed_;
  std::size_t taken_ GUARDED_BY(mutex_) = 0;
};
