#include "net/wireguard/arrivals.h"

namespace net::wireguard {
namespace {

constexpr std::size_t fewestToShare = 24;
constexpr std::size_t takenAtOnce = 8;

}  // namespace

// Says who may touch which of the datagrams: the loop those before `front_`, and the partner those from
// `back_` on, until it has opened them. It outlives the datagrams, as the partner may come late.
class Arrivals::Meeting {
 public:
  explicit Meeting(std::size_t count) : back_(count) {}

  // Returns up to where the loop is to open them, or nullopt if all others are open, as it has met the
  // partner.
  std::optional<std::size_t> Advance() {
    {
      const std::lock_guard lock(mutex_);
      if (front_ < back_) return front_ = std::min(front_ + takenAtOnce, back_);
    }
    isOpening_.wait(true);
    return std::nullopt;
  }

  // Returns from where on the partner may open what it hasn't opened yet, or nullopt once it has met the
  // loop.
  std::optional<std::size_t> Retreat() {
    const std::lock_guard lock(mutex_);
    const bool hasMore = front_ < back_;
    isOpening_ = hasMore;
    if (!hasMore) isOpening_.notify_one();
    if (!hasMore) return std::nullopt;
    return back_ = std::max(back_ - std::min(back_, takenAtOnce), front_);
  }

  // Keeps the partner away from what it hasn't begun with.
  void End() {
    {
      const std::lock_guard lock(mutex_);
      front_ = back_;
    }
    isOpening_.wait(true);
  }

 private:
  std::mutex mutex_;
  std::size_t front_ = 0;
  std::size_t back_;
  std::atomic<bool> isOpening_ = false;
};

void Arrivals::Deliver(bool isBusy) {
  const bool needsHelp = isBusy && all_.size() >= fewestToShare && partner_.IsUseful();
  for (One& one : all_) one.Opening = engine_.OpeningOf(one.Datagram);
  const std::shared_ptr<Meeting> meeting = needsHelp ? invitePartner() : nullptr;
  const struct Forget {  // also if a hook throws, as the socket reuses the memory
    std::vector<One>& All;
    Meeting* Partners;
    ~Forget() {
      if (Partners) Partners->End();
      All.clear();
    }
  } forget{all_, meeting.get()};
  for (std::size_t i = 0, opened = 0; i < all_.size(); ++i) {
    if (i == opened) {
      const auto end = meeting ? meeting->Advance() : std::min(i + takenAtOnce, all_.size());
      if (end) open(i, *end, cipher_);
      opened = end.value_or(all_.size());
    }
    const One& one = all_[i];
    engine_.Receive(one.Path, AsText(one.Datagram), one.Opening ? &*one.Opening : nullptr);
  }
}

void Arrivals::open(std::size_t first, std::size_t end, Aead& cipher) {
  for (One& one : std::span(all_).subspan(first, end - first))
    if (one.Opening) one.Opening->Open(cipher);
}

std::shared_ptr<Arrivals::Meeting> Arrivals::invitePartner() {
  const auto meeting = std::make_shared<Meeting>(all_.size());
  partner_.Post([this, meeting, end = all_.size()]() mutable {
    Aead cipher;
    while (const auto first = meeting->Retreat()) {
      open(*first, end, cipher);
      end = *first;
    }
  });
  return meeting;
}

}  // namespace net::wireguard
