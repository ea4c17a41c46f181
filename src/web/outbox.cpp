#include "web/outbox.h"

#include "base/threads/guarded.h"

namespace web {

// Each body is found by its hash until its owners have gone. `size` is that of all of them.
struct Outbox::State {
  explicit State(std::size_t most) : most(most) {}

  const std::size_t most;
  std::atomic<std::size_t> size = 0;
  Guarded<std::unordered_map<std::size_t, std::weak_ptr<const std::string>>> bodies;
};

Outbox::Outbox(std::size_t most) : state_(std::make_shared<State>(most)) {}

Outbox::Body Outbox::Add(std::string body) const {
  const std::size_t hash = std::hash<std::string>()(body);
  Body same;
  {
    const auto bodies = state_->bodies.Lock();
    if (const auto known = bodies->find(hash); known != bodies->end()) same = known->second.lock();
  }
  if (same && *same == body) return same;
  body.shrink_to_fit();  // who appends piece by piece may leave as much again unused
  const std::size_t size = body.size();
  state_->size += size;
  const auto forget = [state = state_, hash, size](const std::string* gone) {
    delete gone;
    state->size -= size;
    const auto bodies = state->bodies.Lock();
    if (const auto entry = bodies->find(hash); entry != bodies->end() && entry->second.expired())
      bodies->erase(entry);
  };
  const Body added(new const std::string(std::move(body)), forget);
  const auto bodies = state_->bodies.Lock();
  (*bodies)[hash] = added;
  return added;
}

bool Outbox::IsFull() const { return state_->size >= state_->most; }

}  // namespace web
