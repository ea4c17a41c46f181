// A thread that takes work off a busy loop. There is only one for a loop: with more of them, waking each
// other would cost more processor time than they take over.
//
// It starts when it is first needed. Only the loop's thread may call it.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <thread>

#include "base/mutex.h"

namespace net {

class Partner {
 public:
  Partner() = default;
  Partner(const Partner&) = delete;
  ~Partner();  // finishes the work first

  // Whether it can run beside the loop. If not, Post does the work itself.
  bool IsUseful() const { return hasProcessor_; }

  // Does the work once all that was posted before is done. It must not throw. If too much is waiting already,
  // the call waits, too.
  void Post(std::move_only_function<void()> work);

  // Waits until all work is done.
  void Finish();

 private:
  static constexpr std::size_t mostWaiting = 32;

  bool start();
  void run();

  const bool hasProcessor_ = std::thread::hardware_concurrency() > 1;
  Mutex mutex_;
  std::condition_variable hasWork_;
  std::condition_variable hasRoom_;  // or nothing to do
  std::deque<std::move_only_function<void()>> waiting_ GUARDED_BY(mutex_);
  bool isIdle_ GUARDED_BY(mutex_) = true;
  bool isEnding_ GUARDED_BY(mutex_) = false;
  std::thread thread_;
};

}  // namespace net
