// Threads that take work off a loop which has more than one processor can do. They start when they are
// needed. Thread-safe. Unlike a WorkerPool it never spins: what it is for must cost less processor time, not
// more.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace net {

class Crew {
 public:
  // Leaves a processor to the loop, and has no threads on a machine with a single one.
  Crew();
  Crew(const Crew&) = delete;
  ~Crew();  // finishes the work first

  bool HasThreads() const { return most_ > 0; }

  // Work begins in the order of posting. It must not throw. If no thread can be started, it runs here.
  void Post(std::function<void()> work);

  // Calls `work` for all numbers below `count`, a few at once, here and on the threads. Returns when all
  // calls have.
  void Share(std::size_t count, const std::function<void(std::size_t first, std::size_t end)>& work);

 private:
  void startOne();
  void run();

  const std::size_t most_;
  std::mutex mutex_;
  std::condition_variable hasWork_;
  std::deque<std::function<void()>> work_;
  std::size_t idle_ = 0;
  bool isEnding_ = false;
  std::vector<std::jthread> threads_;
};

}  // namespace net
