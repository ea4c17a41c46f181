// Space that is kept aside on a disk, so that the panel can go on when nothing else is left: without it, a
// full disk would end no quota, and keep the panel and the core from starting. Thread-safe.
#pragma once

#include <mutex>
#include <string>

#include "base/result.h"

class DiskReserve {
 public:
  // The space is that of a file with this path, which the constructor doesn't touch.
  explicit DiskReserve(std::string path, std::int64_t size = 64 << 20);

  // Gives up a quarter of the reserve if the disk is full. Call it before work that must not fail for lack of
  // space, or after it has failed.
  void MakeRoom();

  // Sets the whole space aside again, if as much remains free beside it.
  void Restore();

  // Whether the reserve has been used, or can't be set aside, because the disk lacks the space.
  bool LacksRoom() const;

 private:
  Result<void> restore();

  const std::string path_;
  const std::int64_t size_;

  mutable std::mutex mutex_;
  bool lacksRoom_ = false;
};
