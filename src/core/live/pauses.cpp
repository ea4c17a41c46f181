#include "core/live/pauses.h"

namespace core {
namespace {

constexpr std::chrono::hours remembered{1};

}  // namespace

bool Pauses::Note(std::int64_t client) {
  const LockGuard lock(mutex_);
  const Moment now = clock_();
  std::erase_if(offences_, [&](const auto& one) { return now - one.second.Latest > remembered; });
  const bool isAgain = offences_.contains(client);
  offences_[client] = {now, isAgain};
  return isAgain;
}

std::set<std::int64_t> Pauses::Read() const {
  std::set<std::int64_t> clients;
  const LockGuard lock(mutex_);
  for (const auto& [client, offence] : offences_)
    if (offence.IsPaused) clients.insert(client);
  return clients;
}

bool Pauses::TakeEnded() {
  const LockGuard lock(mutex_);
  const Moment latest = clock_() - Length;
  bool hasEnded = false;
  for (auto& [client, offence] : offences_) {
    if (!offence.IsPaused || offence.Latest > latest) continue;
    offence.IsPaused = false;
    hasEnded = true;
  }
  return hasEnded;
}

}  // namespace core
