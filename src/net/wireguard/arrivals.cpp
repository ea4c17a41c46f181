#include "net/wireguard/arrivals.h"

namespace net::wireguard {
namespace {

constexpr std::size_t fewestToShare = 24;
constexpr std::size_t portionSize = 8;  // datagrams

}  // namespace

// Portions of the datagrams, to be opened in turn by whoever is free. Each belongs to the thread that has
// taken it until it is open, and then to the loop. It outlives the datagrams, as the partner may come late.
class Arrivals::Portions {
 public:
  explicit Portions(std::size_t datagrams) : isOpen_((datagrams + portionSize - 1) / portionSize) {}

  // Returns the next that nobody has taken, or nullopt if there is none.
  std::optional<std::size_t> Take() {
    const std::size_t portion = taken_++;
    return portion < isOpen_.size() ? std::optional(portion) : std::nullopt;
  }

  void NoteOpen(std::size_t portion) {
    isOpen_[portion] = true;
    isOpen_[portion].notify_one();
  }

  bool IsOpen(std::size_t portion) const { return isOpen_[portion]; }
  void Await(std::size_t portion) const { isOpen_[portion].wait(false); }

  // Lets nobody take any more, and waits for those that are taken.
  void End() {
    const std::size_t taken = std::min(taken_.exchange(isOpen_.size()), isOpen_.size());
    for (std::size_t portion = 0; portion < taken; ++portion) Await(portion);
  }

 private:
  std::atomic<std::size_t> taken_ = 0;
  std::vector<std::atomic<bool>> isOpen_;
};

void Arrivals::Deliver(bool isBusy) {
  const struct Forget {  // also if a hook throws, as the socket reuses the memory
    std::vector<One>& All;
    ~Forget() { All.clear(); }
  } forget{all_};
  for (One& one : all_) one.Opening = engine_.OpeningOf(one.Datagram);
  if (isBusy && all_.size() >= fewestToShare && partner_.IsUseful()) return deliverTogether();
  for (One& one : all_) {
    if (one.Opening) one.Opening->Open(cipher_);
    receive(one);
  }
}

void Arrivals::deliverTogether() {
  const auto portions = std::make_shared<Portions>(all_.size());
  const struct End {
    Portions& Shared;
    ~End() { Shared.End(); }
  } end{*portions};
  partner_.Post([this, portions] {
    Aead cipher;
    while (const auto portion = portions->Take()) open(*portion, *portions, cipher);
  });
  for (std::size_t i = 0; i < all_.size(); ++i) {
    if (i % portionSize == 0) await(i / portionSize, *portions);
    receive(all_[i]);
  }
}

void Arrivals::receive(const One& one) {
  engine_.Receive(one.Path, AsText(one.Datagram), one.Opening ? &*one.Opening : nullptr);
}

// Returns when the portion is open. If the partner is still at it, this thread opens others meanwhile.
void Arrivals::await(std::size_t portion, Portions& portions) {
  while (!portions.IsOpen(portion)) {
    if (const auto next = portions.Take()) open(*next, portions, cipher_);
    else portions.Await(portion);
  }
}

void Arrivals::open(std::size_t portion, Portions& portions, Aead& cipher) {
  const std::span rest = std::span(all_).subspan(portion * portionSize);
  for (One& one : rest.first(std::min(rest.size(), portionSize)))
    if (one.Opening) one.Opening->Open(cipher);
  portions.NoteOpen(portion);
}

}  // namespace net::wireguard
