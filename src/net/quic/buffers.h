// Where a connection keeps bytes on their way in and out. Empty, the buffers of a stream take no memory.
// Internal to net/quic.
#pragma once

#include <deque>
#include <list>
#include <optional>
#include <string>
#include <string_view>

namespace net::quic {

// Received bytes of a stream, in one piece.
class ReceiveBuffer {
 public:
  void Append(std::string_view bytes) { bytes_.append(bytes); }
  std::string_view View() const { return std::string_view(bytes_).substr(consumed_); }
  void Consume(std::size_t count);

 private:
  std::string bytes_;
  std::size_t consumed_ = 0;
};

// Written bytes of a stream. They never move until they are acknowledged, as the library points to them.
class SendBuffer {
 public:
  SendBuffer() = default;
  SendBuffer(const SendBuffer&) = delete;

  void Append(std::string_view bytes);

  // The next bytes to send for the first time, not necessarily all of them.
  std::string_view Next() const;

  // Passes the first bytes of what Next returned.
  void Sent(std::size_t count);

  // Frees the oldest of the bytes that were sent.
  void Acknowledged(std::size_t count);

  void Clear();
  std::size_t Unsent() const { return unsent_; }
  std::size_t Unacknowledged() const { return unacknowledged_; }  // with the unsent ones
  std::size_t Memory() const { return memory_; }  // 0 when all bytes are acknowledged

 private:
  std::list<std::string> chunks_;  // none grows beyond its first capacity
  std::list<std::string>::iterator current_;  // holds the first unsent byte, if there is one
  std::size_t sentOfCurrent_ = 0;
  std::size_t acknowledgedOfFirst_ = 0;
  std::size_t unsent_ = 0;
  std::size_t unacknowledged_ = 0;
  std::size_t memory_ = 0;
};

class DatagramQueue {
 public:
  // Returns false if the queue would take more than `limit` bytes of memory.
  bool Push(std::string_view datagram, std::size_t limit);

  // Null if the queue is empty.
  const std::string* Front() const { return datagrams_.empty() ? nullptr : &datagrams_.front(); }

  std::optional<std::string> Pop();

 private:
  std::deque<std::string> datagrams_;
  std::size_t memory_ = 0;
};

}  // namespace net::quic
