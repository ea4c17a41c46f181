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
  Lock lock(mutex_);
  closing_ = true;
  while (!sleepers_.empty()) wakeOne(lock);
}

void WorkerPool::Post(Work work) {
  Lock lock(mutex_);
  queue_.push_back(std::move(work));
  queued_ = queue_.size();
  if (!lookout_) wakeOne(lock);
}

void WorkerPool::run() {
  Lock lock(mutex_);
  for (;;) {
    if (!queue_.empty()) {
      runNext(lock);
      continue;
    }
    if (closing_) return;
    if (!lookout_) lookOut(lock);
    if (queue_.empty() && !closing_) sleep(lock);
  }
}

void WorkerPool::runNext(Lock& lock) {
  Work work = std::move(queue_.front());
  queue_.pop_front();
  queued_ = queue_.size();
  if (!queue_.empty() && !lookout_) wakeOne(lock);
  lock.unlock();
  if (const auto panic = CatchPanic(std::ref(work)))
    logger::Error("panic on a worker: {} | {}", panic->Text, panic->Stack);
  work = nullptr;
  lock.lock();
}

void WorkerPool::lookOut(Lock& lock) {
  lookout_ = true;
  lock.unlock();
  const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(50);
  while (!queued_ && std::chrono::steady_clock::now() < end) std::this_thread::yield();
  lock.lock();
  lookout_ = false;
}

void WorkerPool::sleep(Lock& lock) {
  Sleeper self;
  sleepers_.push_back(&self);
  self.wake.wait(lock, [&] { return self.awake; });
}

void WorkerPool::wakeOne(const Lock& held) {
  if (sleepers_.empty()) return startOne(held);
  sleepers_.back()->awake = true;
  sleepers_.back()->wake.notify_one();
  sleepers_.pop_back();
}

void WorkerPool::startOne(const Lock&) {
  if (closing_ || threads_.size() >= mostThreads_) return;
  try {
    threads_.emplace_back([this] { run(); });
  } catch (const std::system_error& error) {  // the threads that run will get to the work
    logger::Warning("can't start another worker: {}", error.what());
  }
}
