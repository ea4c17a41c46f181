/*
 * Hands work in order to one thread through a bounded queue. The flag isIdle_ links both sides:
 * the thread sets it when the queue is empty, Post clears it, and Finish waits for it.
 */
#include "net/io/partner.h"

#include <pthread.h>

namespace net {

Partner::~Partner() {
  if (!thread_.joinable()) return;
  {
    const LockGuard lock(mutex_);
    isEnding_ = true;
  }
  hasWork_.notify_one();
  thread_.join();
}

void Partner::Post(std::move_only_function<void()> work) {
  if (!thread_.joinable() && !start()) return work();
  UniqueLock lock(mutex_);
  hasRoom_.wait(lock, [&]() REQUIRES(mutex_) { return waiting_.size() < mostWaiting; });
  waiting_.push_back(std::move(work));
  // Only the first post after a pause has to wake the thread. Cleared here, the flag also makes
  // Finish wait for this work.
  const bool sleeps = std::exchange(isIdle_, false);
  lock.unlock();
  if (sleeps) hasWork_.notify_one();
}

bool Partner::start() {
  try {
    if (hasProcessor_) thread_ = std::thread(&Partner::run, this);
  } catch (const std::system_error&) {  // the system has no room for another thread
  }
  return thread_.joinable();
}

void Partner::Finish() {
  UniqueLock lock(mutex_);
  hasRoom_.wait(lock, [&]() REQUIRES(mutex_) { return isIdle_; });
}

void Partner::run() {
  pthread_setname_np(pthread_self(), "partner");
  UniqueLock lock(mutex_);
  while (true) {
    if (waiting_.empty()) {
      isIdle_ = true;
      hasRoom_.notify_one();
      hasWork_.wait(lock, [&]() REQUIRES(mutex_) { return !waiting_.empty() || isEnding_; });
      if (waiting_.empty()) return;
    }
    auto work = std::move(waiting_.front());
    // The loop's thread can wait for room only if the queue is full. It sees the free place, as
    // the lock is held until after the pop.
    if (waiting_.size() == mostWaiting) hasRoom_.notify_one();
    waiting_.pop_front();
    lock.unlock();
    work();
    // Destroys what the work holds outside the lock, and before Finish can return.
    work = nullptr;
    lock.lock();
  }
}

}  // namespace net
