/*
 * Threads draw indices from one shared counter, so a slow step holds up only the thread that runs
 * it. An exception moves the counter to the end, which leaves the others nothing to draw.
 */
#include "base/threads/parallel.h"

#include <atomic>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>

#include "base/threads/errand.h"
#include "base/threads/ranked_mutex.h"

void RunParallel(std::size_t count, int limit, const std::function<void(std::size_t)>& step) {
  std::atomic<std::size_t> next = 0;
  std::exception_ptr thrown;
  std::once_flag first;
  const auto work = [&, callers = HeldRanks::OfThisThread(), basis = Errand::Basis()] {
    const Errand errand(basis);
    HeldRanks::OfThisThread() = callers;  // the caller keeps its locks while it waits for the helpers
    try {
      for (std::size_t i; (i = next++) < count;) step(i);
    } catch (...) {
      std::call_once(first, [&] { thrown = std::current_exception(); });
      next = count;
    }
  };
  {
    // Leaving this block joins the helpers, which use the locals above by reference; only then may
    // `thrown` be read.
    std::vector<std::jthread> helpers;
    try {
      // The caller counts as one: 3 steps with limit 32 start two helpers.
      while (helpers.size() + 1 < std::min(count, static_cast<std::size_t>(std::max(limit, 1))))
        helpers.emplace_back(work);
    } catch (const std::system_error& error) {  // the existing threads do all the work
      logger::Warning("no more threads: {}", error.what());
    }
    work();
  }
  if (thrown) std::rethrow_exception(thrown);
}
