#include "notify/telegram/chat/chat_queues.h"

#include "base/threads/tasks.h"

namespace notify::telegram {

// For each chat the pool holds as many calls of runNext as the chat has work, but at most ForEachChat. So
// every call finds a piece that waits.

bool ChatQueues::post(std::int64_t chat, WorkerPool::Work work, std::size_t longest) {
  const LockGuard lock(mutex_);
  Queue& queue = queues_[chat];
  if (queue.size >= longest) return false;
  queue.waiting.push_back(std::move(work));
  if (++queue.size <= limits_.ForEachChat) pool_.Post([this, chat] { runNext(chat); });
  return true;
}

// After each piece of work the chat goes to the end of the pool's queue.
void ChatQueues::runNext(std::int64_t chat) {
  WorkerPool::Work work;
  {
    const LockGuard lock(mutex_);
    auto& waiting = queues_[chat].waiting;
    work = std::move(waiting.front());
    waiting.pop_front();
  }
  RunGuarded("Telegram bot", std::ref(work));
  const LockGuard lock(mutex_);
  Queue& queue = queues_[chat];
  if (--queue.size >= limits_.ForEachChat) pool_.Post([this, chat] { runNext(chat); });
  else if (queue.size == 0) queues_.erase(chat);
}

}  // namespace notify::telegram
