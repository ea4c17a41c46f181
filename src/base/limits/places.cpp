/*
 * Counts the places taken in total and per source under one mutex, in a state shared by the Places
 * and the deleters of the places handed out.
 */
#include "base/limits/places.h"

#include <map>

#include "base/mutex.h"

struct Places::State {
  const std::size_t most;
  const std::size_t mostOfEach;
  Mutex mutex;
  std::size_t taken GUARDED_BY(mutex) = 0;
  std::map<std::string, std::size_t> bySource GUARDED_BY(mutex);

  void Free(const std::string& source) {
    const LockGuard lock(mutex);
    --taken;
    // Sources without a place are dropped, so the map never has more entries than places are
    // taken.
    if (--bySource[source] == 0) bySource.erase(source);
  }
};

Places::Places(std::size_t most, std::size_t mostOfEach)
    : state_(std::make_shared<State>(most, mostOfEach)) {}

Places::Place Places::Take(const std::string& source) const {
  const LockGuard lock(state_->mutex);
  const auto own = state_->bySource.find(source);
  const bool hasItsShare = own != state_->bySource.end() && own->second >= state_->mostOfEach;
  if (state_->taken >= state_->most || hasItsShare) return nullptr;
  ++state_->taken;
  ++state_->bySource[source];
  // The deleter's copy of `state` keeps the mutex and the counts alive for a place that outlives
  // the Places.
  return {state_.get(), [state = state_, source](const void*) { state->Free(source); }};
}
