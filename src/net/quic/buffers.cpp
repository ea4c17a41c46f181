#include "net/quic/buffers.h"

#include <algorithm>
#include <cassert>

namespace net::quic {
namespace {

constexpr std::size_t smallestChunk = 512;
constexpr std::size_t largestChunk = 32 << 10;
constexpr std::size_t datagramOverhead = 64;  // so that empty datagrams count too

}  // namespace

void ReceiveBuffer::Consume(std::size_t count) {
  consumed_ += count;
  if (consumed_ < bytes_.size() - consumed_) return;
  std::string(View()).swap(bytes_);
  consumed_ = 0;
}

void SendBuffer::Append(std::string_view bytes) {
  unacknowledged_ += bytes.size();
  while (!bytes.empty()) {
    if (chunks_.empty() || chunks_.back().size() == chunks_.back().capacity()) {
      chunks_.emplace_back().reserve(std::clamp(bytes.size(), smallestChunk, largestChunk));
      memory_ += chunks_.back().capacity();
    }
    std::string& last = chunks_.back();
    if (unsent_ == 0) {
      current_ = std::prev(chunks_.end());
      sentOfCurrent_ = last.size();
    }
    const std::string_view part = bytes.substr(0, last.capacity() - last.size());
    last.append(part);
    unsent_ += part.size();
    bytes.remove_prefix(part.size());
  }
}

std::string_view SendBuffer::Next() const {
  return unsent_ == 0 ? std::string_view() : std::string_view(*current_).substr(sentOfCurrent_);
}

void SendBuffer::Sent(std::size_t count) {
  assert(count <= Next().size());
  unsent_ -= count;
  sentOfCurrent_ += count;
  if (unsent_ == 0 || sentOfCurrent_ < current_->size()) return;
  ++current_;
  sentOfCurrent_ = 0;
}

void SendBuffer::Acknowledged(std::size_t count) {
  assert(count <= unacknowledged_ - unsent_);
  unacknowledged_ -= count;
  acknowledgedOfFirst_ += count;
  while (!chunks_.empty() && acknowledgedOfFirst_ >= chunks_.front().size()) {
    acknowledgedOfFirst_ -= chunks_.front().size();
    memory_ -= chunks_.front().capacity();
    chunks_.pop_front();
  }
}

void SendBuffer::Clear() {
  chunks_.clear();
  acknowledgedOfFirst_ = unsent_ = unacknowledged_ = memory_ = 0;
}

bool DatagramQueue::Push(std::string_view datagram, std::size_t limit) {
  if (memory_ + datagram.size() + datagramOverhead > limit) return false;
  datagrams_.emplace_back(datagram);
  memory_ += datagram.size() + datagramOverhead;
  return true;
}

std::optional<std::string> DatagramQueue::Pop() {
  if (datagrams_.empty()) return {};
  std::string datagram = std::move(datagrams_.front());
  datagrams_.pop_front();
  memory_ -= datagram.size() + datagramOverhead;
  return datagram;
}

}  // namespace net::quic
