#include "notify/telegram/chat/inbox.h"

#include <utility>

namespace notify::telegram {

std::int64_t Inbox::Next() const {
  const std::lock_guard lock(mutex_);
  return next_;
}

void Inbox::SetNext(std::int64_t offset) {
  const std::lock_guard lock(mutex_);
  next_ = offset;
}

void Inbox::Leave(Update update) {
  const std::lock_guard lock(mutex_);
  left_.push_back(std::move(update));
}

std::vector<Update> Inbox::TakeLeft() {
  const std::lock_guard lock(mutex_);
  return std::exchange(left_, {});
}

std::string Inbox::Conflict() const {
  const std::lock_guard lock(mutex_);
  return conflict_;
}

void Inbox::SetConflict(std::string reason) {
  const std::lock_guard lock(mutex_);
  conflict_ = std::move(reason);
}

std::string Inbox::Silence() const {
  const std::lock_guard lock(mutex_);
  return silence_;
}

void Inbox::SetSilence(std::string reason) {
  const std::lock_guard lock(mutex_);
  silence_ = std::move(reason);
}

void Inbox::Clear() {
  const std::lock_guard lock(mutex_);
  next_ = 0;
  left_.clear();
  conflict_.clear();
  silence_.clear();
}

}  // namespace notify::telegram
