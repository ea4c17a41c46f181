// A value that can't be reached without its lock.
//
//   Guarded<std::set<std::string>> names_;
//
//   const auto names = names_.Lock();  // held as long as `names` lives
//   if (names->size() < 100) names->insert("ann");
//
//   for (const std::string& name : names_.Get()) ...  // over a copy, without the lock
//
// A lock that is held across slow work has a rank (base/threads/ranked_mutex.h):
// Guarded<Records, RankedMutex<LockRank::GeodataScan>>.
#pragma once

#include <utility>

#include "base/mutex.h"

// The value, with its lock held.
template <class T, class Lockable>
class Locked {
 public:
  Locked(T& value, Lockable& mutex) : lock_(mutex), value_(value) {}

  T& operator*() const& { return value_; }
  T* operator->() const& { return &value_; }

  // Give it a name: otherwise the lock would be gone before a loop over the value begins.
  T& operator*() const&& = delete;
  T* operator->() const&& = delete;

 private:
  const LockGuard<Lockable> lock_;
  T& value_;
};

template <class T, class Lockable = Mutex>
class Guarded {
 public:
  Guarded() = default;
  explicit Guarded(T value) : value_(std::move(value)) {}

  Locked<T, Lockable> Lock() { return {value_, mutex_}; }
  Locked<const T, Lockable> Lock() const { return {value_, mutex_}; }

  T Get() const {
    const auto value = Lock();
    return *value;
  }

  // Destroys the earlier value after the unlock, as that may take long.
  void Set(T value) {
    const auto earlier = Lock();
    std::swap(*earlier, value);
  }

 private:
  mutable Lockable mutex_;
  T value_{};
};
