#include "notify/telegram/chat/chat_state.h"

namespace notify::telegram {
namespace {

constexpr UnixMs longestWait = 60 * 60 * 1000;

}  // namespace

void AwaitedInputs::Set(Actor actor, Awaited input) {
  const LockGuard lock(mutex_);
  entries_[actor] = {input, clock_()};
}

Awaited AwaitedInputs::Get(Actor actor) const {
  const LockGuard lock(mutex_);
  const auto entry = entries_.find(actor);
  return entry == entries_.end() ? Awaited::Nothing : entry->second.input;
}

void AwaitedInputs::Clear(Actor actor) {
  const LockGuard lock(mutex_);
  entries_.erase(actor);
}

void AwaitedInputs::Prune() {
  const LockGuard lock(mutex_);
  const UnixMs now = clock_();
  if (now - pruned_ < longestWait) return;
  pruned_ = now;
  std::erase_if(entries_, [&](const auto& entry) { return now - entry.second.at > longestWait; });
}

ClientDrafts::Turn ClientDrafts::Take(Actor actor) {
  UniqueLock lock(mutex_);
  std::shared_ptr<Entry>& known = drafts_[actor];
  if (!known) known = std::make_shared<Entry>();
  std::shared_ptr<Entry> entry = known;
  lock.unlock();
  return Turn(std::move(entry));
}

}  // namespace notify::telegram
