// What the bot does for its chats, on threads of its own. Telegram can make it wait for one chat, even for
// hours, and that must not hold up the others.
//
//   ChatQueues queues({.Threads = 10, .ForEachChat = 3});
//   queues.Post(chat, [=] { answer(query); });
//
// The work for one chat begins in the order in which it was posted. Thread-safe. The destructor waits for all
// of it.
#pragma once

#include <limits>
#include <map>

#include "base/mutex.h"
#include "base/threads/worker_pool.h"

namespace notify::telegram {

class ChatQueues {
 public:
  struct Limits {
    std::size_t Threads = 1;
    std::size_t ForEachChat = 1;  // of the threads

    // How much work a chat can have, with what is being done.
    std::size_t Longest = std::numeric_limits<std::size_t>::max();
  };

  explicit ChatQueues(Limits limits) : limits_(limits), pool_(limits.Threads) {}

  // Returns false, and drops the work, if the chat has too much already.
  bool Post(std::int64_t chat, WorkerPool::Work work) { return post(chat, std::move(work), limits_.Longest); }

  // Like Post, but leaves half of the room to other work. For what strangers can cause any number of times.
  bool PostMinor(std::int64_t chat, WorkerPool::Work work) {
    return post(chat, std::move(work), limits_.Longest / 2);
  }

 private:
  struct Queue {
    std::deque<WorkerPool::Work> waiting;
    std::size_t size = 0;  // with what is being done
  };

  bool post(std::int64_t chat, WorkerPool::Work work, std::size_t longest);
  void runNext(std::int64_t chat);

  const Limits limits_;
  Mutex mutex_;
  std::map<std::int64_t, Queue> queues_ GUARDED_BY(mutex_);
  WorkerPool pool_ GUARDED_BY(mutex_);
};

}  // namespace notify::telegram
