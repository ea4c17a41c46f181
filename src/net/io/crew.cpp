/*
 * Runs queued work on a few threads that are started as the queue outgrows the idle ones. Share
 * builds on Post: the caller and its helpers draw blocks of numbers from one atomic counter until
 * none are left, so a helper that comes late costs little.
 */
#include "net/io/crew.h"

#include <atomic>
#include <memory>

#include <pthread.h>

namespace net {
namespace {

constexpr std::size_t mostThreads = 3;
constexpr std::size_t takenAtOnce = 8;  // numbers

std::size_t spareProcessors() {
  // The count may be 0 if it is unknown. Thus 0 or 1 gives no threads, 3 gives two, and 16 gives
  // three.
  const std::size_t all = std::thread::hardware_concurrency();
  return std::min(all > 0 ? all - 1 : 0, mostThreads);
}

// Outlives Share, as a thread may come when all is done.
struct Shared {
  const std::size_t Count;
  // The reference is valid only until Share returns. A late thread finds Next at or past Count and
  // never calls it.
  const std::function<void(std::size_t, std::size_t)>& Work;
  std::atomic<std::size_t> Next = 0;
  std::atomic<std::size_t> Done = 0;

  void Run() {
    // For a count of 20 the blocks are 0 to 8, 8 to 16 and 16 to 20, the end excluded.
    for (std::size_t first; (first = Next.fetch_add(takenAtOnce)) < Count;) {
      const std::size_t end = std::min(first + takenAtOnce, Count);
      Work(first, end);
      if ((Done += end - first) == Count) Done.notify_all();
    }
  }
};

}  // namespace

Crew::Crew() : most_(spareProcessors()) {}

Crew::~Crew() {
  // The lock is released first; then threads_, the last member, is destroyed and joins while the
  // mutex and queue still exist.
  const std::lock_guard lock(mutex_);
  isEnding_ = true;
  hasWork_.notify_all();
}

void Crew::Post(std::function<void()> work) {
  std::unique_lock lock(mutex_);
  work_.push_back(std::move(work));
  if (work_.size() > idle_ && threads_.size() < most_) startOne();
  if (!threads_.empty()) return hasWork_.notify_one();
  // Without threads the caller empties the queue, and runs the work unlocked so that it may post
  // again.
  const auto own = std::exchange(work_, {});
  lock.unlock();
  for (const auto& one : own) one();
}

void Crew::startOne() {
  try {
    threads_.emplace_back([this] { run(); });
  } catch (const std::system_error&) {  // the system has no room, so those that run do it, or the caller
  }
}

void Crew::Share(std::size_t count, const std::function<void(std::size_t, std::size_t)>& work) {
  const auto shared = std::make_shared<Shared>(count, work);
  // The caller takes a share too: 20 numbers make three blocks, so two helpers are enough, and 8
  // numbers need none.
  const std::size_t wanted = std::min(most_, (count - 1) / takenAtOnce);
  for (std::size_t i = 0; i < wanted; ++i) Post([shared] { shared->Run(); });
  shared->Run();
  for (std::size_t done; (done = shared->Done) < count;) shared->Done.wait(done);
}

void Crew::run() {
  pthread_setname_np(pthread_self(), "crew");
  std::unique_lock lock(mutex_);
  while (true) {
    ++idle_;
    hasWork_.wait(lock, [&] { return !work_.empty() || isEnding_; });
    --idle_;
    // The wait ended with an empty queue, so the crew is ending; queued work is still done before
    // that.
    if (work_.empty()) return;
    const auto work = std::move(work_.front());
    work_.pop_front();
    lock.unlock();
    work();
    lock.lock();
  }
}

}  // namespace net
