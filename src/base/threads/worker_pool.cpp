// A thread works, looks out for work, or sleeps; one at a time looks out. While work waits, somebody is about
// to take it: the lookout, a thread that was woken or started for it, or, if no more may start, the next that
// has finished.
#include "base/threads/worker_pool.h"

#include <chrono>

#include "base/logging/logger.h"
#include "base/threads/panic.h"

WorkerPool::WorkerPool(std::size_t mostThreads) : mostThreads_(mostThreads) {
  threads_.emplace_back([this] { run(); });
}

WorkerPool::~WorkerPool() {
  const LockGuard lock(mutex_);
  closing_ = true;
  while (!sleepers_.empty()) wakeOne();
}

void WorkerPool::Post(Work work) {
  const LockGuard lock(mutex_);
  queue_.push_back(std::move(work));
  queued_ = queue_.size();
  if (!lookout_) wakeOne();
}

void WorkerPool::run() {
  UniqueLock lock(mutex_);
  for (;;) {
    if (!queue_.empty()) {
      runNext();
      continue;
    }
    if (closing_) return;
    if (!lookout_) lookOut();
    if (queue_.empty() && !closing_) sleep(lock);
  }
}

void WorkerPool::runNext() {
  Work work = std::move(queue_.front());
  queue_.pop_front();
  queued_ = queue_.size();
  if (!queue_.empty() && !lookout_) wakeOne();
  mutex_.unlock();
  if (const auto panic = CatchPanic(std::ref(work)))
    logger::Error("panic on a worker: {} | {}", panic->Text, panic->Stack);
  work = nullptr;
  mutex_.lock();
}

void WorkerPool::lookOut() {
  lookout_ = true;
  mutex_.unlock();
  const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(50);
  while (!queued_ && std::chrono::steady_clock::now() < end) std::this_thread::yield();
  mutex_.lock();
  lookout_ = false;
}

void WorkerPool::sleep(UniqueLock& lock) {
  Sleeper self;
  sleepers_.push_back(&self);
  self.wake.wait(lock, [&] { return self.awake; });
}

void WorkerPool::wakeOne() {
  if (sleepers_.empty()) return startOne();
  sleepers_.back()->awake = true;
  sleepers_.back()->wake.notify_one();
  sleepers_.pop_back();
}

void WorkerPool::startOne() {
  if (closing_ || threads_.size() >= mostThreads_) return;
  try {
    threads_.emplace_back([this] { run(); });
  } catch (const std::system_error& error) {  // the threads that run will get to the work
    logger::Warning("can't start another worker: {}", error.what());
  }
}
