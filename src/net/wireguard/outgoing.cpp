#include "net/wireguard/outgoing.h"

#include "base/logging/logger.h"
#include "base/threads/panic.h"

namespace net::wireguard {
namespace {

constexpr std::size_t largestRun = 65'507;  // what UDP carries
constexpr std::size_t fewestToHandOver = 12;  // datagrams; for fewer the partner is not woken
constexpr std::size_t mostSpare = 8;

}  // namespace

bool Outgoing::Run::Takes(const Path& path, std::size_t size, const Sealing* sealing) const {
  if (datagrams_.empty() || path != path_ || size == 0 || size > segmentSize_) return false;
  if (sealing && !unsealed_.empty() && static_cast<const Key&>(key_) != sealing->Key) return false;
  const bool endsShort = datagrams_.size() % segmentSize_ != 0;
  return !endsShort && datagrams_.size() + size <= largestRun;
}

Buffer Outgoing::Run::Add(const Path& path, std::size_t size, const Sealing* sealing) {
  if (count_++ == 0) {
    path_ = path;
    segmentSize_ = size;
  }
  const std::size_t begin = datagrams_.size();
  datagrams_.resize_and_overwrite(begin + size, [=](char*, std::size_t) { return begin + size; });
  if (sealing) {
    if (unsealed_.empty()) key_ = sealing->Key;
    unsealed_.push_back({begin + size - sealing->Size, sealing->Size, sealing->Counter});
  }
  return Buffer(reinterpret_cast<std::uint8_t*>(datagrams_.data()), datagrams_.size()).subspan(begin);
}

void Outgoing::Run::seal(Aead& cipher) {
  const Buffer bytes(reinterpret_cast<std::uint8_t*>(datagrams_.data()), datagrams_.size());
  for (const Unsealed& one : unsealed_) {
    const Buffer sealed = bytes.subspan(one.Begin, one.Size);
    cipher.Seal(key_, one.Counter, sealed.first(one.Size - sizeof(Tag)), {}, sealed);
  }
  unsealed_.clear();
  key_ = {};
}

void Outgoing::Run::clear() {
  datagrams_.clear();
  unsealed_.clear();
  count_ = 0;
}

void Outgoing::Send(Run& run, bool isBusy) {
  const bool needsHelp = isBusy && run.count_ >= fewestToHandOver;
  if (waiting_ == 0 && !(needsHelp && partner_.IsUseful())) return leave(run, cipher_);
  ++waiting_;
  partner_.Post([this, own = std::exchange(run, {})]() mutable {
    leave(own, partnersCipher_);
    partnersCipher_.ForgetKey();
    const auto spare = spare_.Lock();
    if (spare->size() < mostSpare) spare->push_back(std::move(own));
    --waiting_;
  });
  const auto spare = spare_.Lock();
  if (spare->empty()) return;
  run = std::move(spare->back());
  spare->pop_back();
}

void Outgoing::leave(Run& run, Aead& cipher) {
  const auto panic = CatchPanic([&] {
    run.seal(cipher);
    transmit_(run.path_, run.datagrams_, run.segmentSize_);
  });
  if (panic) logger::Error("wireguard: {}", panic->Text);
  run.clear();
}

}  // namespace net::wireguard
