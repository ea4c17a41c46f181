/*
 * Guards the receive offset, the updates left unhandled and two reason texts with one mutex.
 * Getters return copies made under the lock, so no reference to the guarded state escapes.
 */
#include "notify/telegram/chat/inbox.h"

#include <utility>

namespace notify::telegram {

std::int64_t Inbox::Next() const {
  const LockGuard lock(mutex_);
  return next_;
}

void Inbox::SetNext(std::int64_t offset) {
  const LockGuard lock(mutex_);
  next_ = offset;
}

void Inbox::Leave(Update update) {
  const LockGuard lock(mutex_);
  left_.push_back(std::move(update));
}

std::vector<Update> Inbox::TakeLeft() {
  const LockGuard lock(mutex_);
  // Emptying the list under the same lock hands out each update once.
  return std::exchange(left_, {});
}

std::string Inbox::Conflict() const {
  const LockGuard lock(mutex_);
  return conflict_;
}

void Inbox::SetConflict(std::string reason) {
  const LockGuard lock(mutex_);
  conflict_ = std::move(reason);
}

std::string Inbox::Silence() const {
  const LockGuard lock(mutex_);
  return silence_;
}

void Inbox::SetSilence(std::string reason) {
  const LockGuard lock(mutex_);
  silence_ = std::move(reason);
}

void Inbox::Clear() {
  const LockGuard lock(mutex_);
  // One lock spans all four resets, so no other call runs between them.
  next_ = 0;
  left_.clear();
  conflict_.clear();
  silence_.clear();
}

}  // namespace notify::telegram
