// Locks that say what they guard, so that clang tells who forgets one (tools/check).
//
//   mutable Mutex mutex_;
//   std::set<std::string> names_ GUARDED_BY(mutex_);
//
//   const LockGuard lock(mutex_);
//   names_.insert("ann");
//
// What runs under its caller's lock says so:
//
//   void forgetOld() REQUIRES(mutex_);
//   changed_.wait(lock, [this]() REQUIRES(mutex_) { return names_.empty(); });
//
// See base/threads/ranked_mutex.h for a lock that is held across slow work, and base/threads/guarded.h for a
// value that comes with its lock.
#pragma once

#include <condition_variable>
#include <mutex>

#ifdef __clang__
#define FOR_CLANG(attribute) __attribute__((attribute))
#else
#define FOR_CLANG(attribute)
#endif

#define CAPABILITY FOR_CLANG(capability("mutex"))
#define SCOPED_CAPABILITY FOR_CLANG(scoped_lockable)
#define GUARDED_BY(mutex) FOR_CLANG(guarded_by(mutex))
#define REQUIRES(...) FOR_CLANG(requires_capability(__VA_ARGS__))
#define ACQUIRE(...) FOR_CLANG(acquire_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) FOR_CLANG(try_acquire_capability(true __VA_OPT__(, ) __VA_ARGS__))
#define RELEASE(...) FOR_CLANG(release_capability(__VA_ARGS__))

class CAPABILITY Mutex : private std::mutex {
 public:
  void lock() ACQUIRE() { std::mutex::lock(); }
  bool try_lock() TRY_ACQUIRE() { return std::mutex::try_lock(); }
  void unlock() RELEASE() { std::mutex::unlock(); }

 private:
  friend class UniqueLock;
};

template <class Lockable>
class SCOPED_CAPABILITY LockGuard {
 public:
  explicit LockGuard(Lockable& mutex) ACQUIRE(mutex) : mutex_(mutex) { mutex_.lock(); }
  LockGuard(Lockable& mutex, std::adopt_lock_t) REQUIRES(mutex) : mutex_(mutex) {}
  ~LockGuard() RELEASE() { mutex_.unlock(); }
  LockGuard(const LockGuard&) = delete;

 private:
  Lockable& mutex_;
};

// For a std::condition_variable, and for a lock that is given up meanwhile.
class SCOPED_CAPABILITY UniqueLock : public std::unique_lock<std::mutex> {
 public:
  explicit UniqueLock(Mutex& mutex) ACQUIRE(mutex) : unique_lock(mutex) {}
  ~UniqueLock() RELEASE() = default;
  void lock() ACQUIRE() { unique_lock::lock(); }
  void unlock() RELEASE() { unique_lock::unlock(); }
};
