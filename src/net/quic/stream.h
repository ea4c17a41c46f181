// A stream of a QUIC connection; net/io/stream.h has the contract.
//
// A one-way stream takes no bytes at its receiving end, and is at its end from the start at its sending end.
// If the peer stops reading, Write returns 0, but the stream fails only once the peer's own direction has
// been read to its end, so that no byte of it is lost. Streams are reset and stopped with the code 0.
#pragma once

#include <memory>

#include "net/io/stream.h"
#include "net/quic/terms.h"

namespace net::quic {

class StreamTable;
struct StreamState;

class Stream final : public net::Stream {
 public:
  Stream(std::shared_ptr<StreamTable> table, StreamState& state);
  Stream(const Stream&) = delete;

  // If the peer opened the stream, it may now open another.
  ~Stream() override;

  quic::Direction Direction() const;

  // The callback also runs once for what happened before it was set.
  void OnChange(std::function<void()> changed) override;

  // Returns all bytes that are waiting. Those that arrived before a failure can still be read.
  std::string_view Peek() override;

  void Consume(std::size_t count) override;
  bool AtEnd() const override;
  std::size_t Write(std::string_view bytes) override;
  std::size_t Undelivered() const override;
  void CloseWrite() override;
  std::optional<Error> Failure() const override;

 private:
  const std::shared_ptr<StreamTable> table_;
  StreamState& state_;
};

}  // namespace net::quic
