#include "net/wireguard/outgoing.h"

#include "base/logging/logger.h"
#include "base/threads/panic.h"

namespace net::wireguard {
namespace {

constexpr std::size_t largestRun = 65'507;  // what UDP carries
constexpr std::size_t worthAThread = 12;  // datagrams; for fewer none is woken
constexpr std::size_t mostWaiting = 32;  // runs, so some 2 MB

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
  std::unique_lock lock(mutex_);
  const bool isIdle = waiting_.empty() && taken_ == left_;
  const bool needsHelp = isBusy && run.count_ >= worthAThread;
  if (!crew_.HasThreads() || (isIdle && !needsHelp)) {
    lock.unlock();
    run.seal(cipher_);
    transmit_(run.path_, run.datagrams_, run.segmentSize_);
    return run.clear();
  }
  changed_.wait(lock, [&] { return waiting_.size() < mostWaiting; });
  waiting_.push_back(std::exchange(run, {}));
  if (!spare_.empty()) {
    run = std::move(spare_.back());
    spare_.pop_back();
  }
  lock.unlock();
  crew_.Post([this] { sendNext(); });
}

void Outgoing::sendNext() {
  thread_local Aead cipher;
  std::unique_lock lock(mutex_);
  Run run = std::move(waiting_.front());
  waiting_.pop_front();
  const std::uint64_t turn = taken_++;
  lock.unlock();
  const auto panic = CatchPanic([&] {
    run.seal(cipher);
    cipher.ForgetKey();
  });
  if (panic) logger::Error("wireguard: {}", panic->Text);

  lock.lock();
  changed_.wait(lock, [&] { return left_ == turn; });
  lock.unlock();
  if (!panic) transmit_(run.path_, run.datagrams_, run.segmentSize_);
  run.clear();
  lock.lock();
  if (spare_.size() < mostWaiting) spare_.push_back(std::move(run));
  ++left_;
  changed_.notify_all();
}

void Outgoing::Finish() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return waiting_.empty() && taken_ == left_; });
}

}  // namespace net::wireguard
