#include "web/outbox.h"

#include "base/mutex.h"

namespace web {

// Each body is found by its hash until its owners have gone. `size` is that of all of them.
struct Outbox::State {
  explicit State(std::size_t most) : most(most) {}

  const std::size_t most;
  std::atomic<std::size_t> size = 0;
  Mutex mutex;
  std::unordered_map<std::size_t, std::weak_ptr<const std::string>> bodies GUARDED_BY(mutex);
};

Outbox::Outbox(std::size_t most) : state_(std::make_shared<State>(most)) {}

Outbox::Body Outbox::Add(std::string body) const {
  const std::size_t hash = std::hash<std::string>()(body);
  {
    const LockGuard lock(state_->mutex);
    const auto known = state_->bodies.find(hash);
    if (Body same = known == state_->bodies.end() ? nullptr : known->second.lock(); same && *same == body)
      return same;
  }
  body.shrink_to_fit();  // who appends piece by piece may leave as much again unused
  const std::size_t size = body.size();
  state_->size += size;
  const auto forget = [state = state_, hash, size](const std::string* gone) {
    delete gone;
    state->size -= size;
    const LockGuard lock(state->mutex);
    if (const auto entry = state->bodies.find(hash); entry != state->bodies.end() && entry->second.expired())
      state->bodies.erase(entry);
  };
  const Body added(new const std::string(std::move(body)), forget);
  const LockGuard lock(state_->mutex);
  state_->bodies[hash] = added;
  return added;
}

bool Outbox::IsFull() const { return state_->size >= state_->most; }

}  // namespace web
