// A lock for each key, of which a thread can take any number at once:
//
//   Turns<std::int64_t, LockRank::Inbound> turns;
//   const auto turn = turns.Take({3, 7});
//
// Threads that want the same key get it in order of arrival, so they neither deadlock nor starve. Only keys
// in use take memory. Thread-safe. A thread has at most one Turn of a rank, and destroys it itself.
#pragma once

#include <condition_variable>
#include <functional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "base/threads/ranked_mutex.h"

namespace changes {

template <class Key, LockRank rank>
class Turns {
 public:
  class [[nodiscard]] Turn {
   public:
    ~Turn() {
      const LockGuard lock(turns_.mutex_);
      for (const auto& [key, ticket] : tickets_) turns_.leave(key);
      if (hasAll_) turns_.isClosed_ = false;
      turns_.moved_.notify_all();
    }

    // Releases one of the keys early. Any thread may call it.
    void Release(const Key& key) {
      const LockGuard lock(turns_.mutex_);
      if (tickets_.erase(key)) turns_.leave(key);
      turns_.moved_.notify_all();
    }

   private:
    friend Turns;

    Turn(Turns& turns, const std::vector<Key>& keys) : turns_(turns) {
      UniqueLock lock(turns.mutex_);
      turns.moved_.wait(lock, [&]() REQUIRES(turns.mutex_) { return !turns.isClosed_; });
      for (const Key& key : keys)
        if (const auto [ticket, isNew] = tickets_.try_emplace(key); isNew)
          ticket->second = turns.queues_[key].Arrived++;
      for (const auto& ticket : tickets_)
        turns.moved_.wait(lock, [&]() REQUIRES(turns.mutex_) {
          return turns.queues_.at(ticket.first).Served == ticket.second;
        });
    }

    explicit Turn(Turns& turns) : turns_(turns), hasAll_(true) {
      UniqueLock lock(turns.mutex_);
      turns.moved_.wait(lock, [&]() REQUIRES(turns.mutex_) { return !turns.isClosed_; });
      turns.isClosed_ = true;
      turns.moved_.wait(lock, [&]() REQUIRES(turns.mutex_) { return turns.queues_.empty(); });
    }

    const RankGuard rank_{rank};
    Turns& turns_;
    const bool hasAll_ = false;
    std::unordered_map<Key, std::uint64_t> tickets_;
  };

  // Waits for all the keys. They may repeat.
  Turn Take(const std::vector<Key>& keys) { return Turn(*this, keys); }

  // Waits until no key is held, and holds every possible key.
  Turn TakeAll() { return Turn(*this); }

  // If the key is held, `step` runs when its present holder releases it, in place of any earlier step. It
  // runs under this object's mutex, so it must not block.
  void IfHeldOnRelease(const Key& key, std::function<void()> step) {
    const LockGuard lock(mutex_);
    if (const auto queue = queues_.find(key); queue != queues_.end())
      queue->second.OnRelease = std::move(step);
  }

 private:
  // Each key in use has a queue, whose ticket `Served` holds the key. A Turn draws the tickets of all its
  // keys at once, under the mutex: so whoever comes before another at one key comes before him at all, and
  // they never wait for each other. While isClosed_, nobody draws any.
  struct Queue {
    std::uint64_t Arrived = 0;
    std::uint64_t Served = 0;
    std::function<void()> OnRelease;
  };

  void leave(const Key& key) REQUIRES(mutex_) {
    const auto queue = queues_.find(key);
    if (const auto step = std::exchange(queue->second.OnRelease, {})) step();
    if (++queue->second.Served == queue->second.Arrived) queues_.erase(queue);
  }

  Mutex mutex_;
  std::condition_variable moved_;
  std::unordered_map<Key, Queue> queues_ GUARDED_BY(mutex_);
  bool isClosed_ GUARDED_BY(mutex_) = false;  // TakeAll has its turn or waits for it
};

}  // namespace changes
