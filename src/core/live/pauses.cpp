/*
 * Keeps one entry per client with his latest offence. Note starts a pause if there is an entry
 * already, and TakeEnded clears the flag after `Length` but leaves the entry, so a new offence
 * within the hour starts another pause.
 */
#include "core/live/pauses.h"

namespace core {
namespace {

constexpr std::chrono::hours remembered{1};

}  // namespace

bool Pauses::Note(std::int64_t client) {
  const auto offences = offences_.Lock();
  const Moment now = clock_();
  // Must run before the lookup, or an older offence would count as a repeat.
  std::erase_if(*offences, [&](const auto& one) { return now - one.second.Latest > remembered; });
  const bool isAgain = offences->contains(client);
  (*offences)[client] = {now, isAgain};
  return isAgain;
}

std::set<std::int64_t> Pauses::Read() const {
  std::set<std::int64_t> clients;
  const auto offences = offences_.Lock();
  for (const auto& [client, offence] : *offences)
    if (offence.IsPaused) clients.insert(client);
  return clients;
}

bool Pauses::TakeEnded() {
  const auto offences = offences_.Lock();
  const Moment latest = clock_() - Length;
  bool hasEnded = false;
  for (auto& [client, offence] : *offences) {
    if (!offence.IsPaused || offence.Latest > latest) continue;
    offence.IsPaused = false;
    hasEnded = true;
  }
  return hasEnded;
}

}  // namespace core
