// A reliable two-way byte stream on a loop, with back-pressure and half-close: a QUIC stream, or a TCP
// connection of the user-space stack. No call blocks.
//
// One direction of a relay, run whenever either stream reports a change:
//
//   while (const std::size_t taken = to.Write(from.Peek())) from.Consume(taken);
//   if (from.AtEnd()) to.CloseWrite();
//
// Destroying a stream stops receiving. After CloseWrite, the bytes already written are still delivered;
// without it, the peer sees a reset. A stream may outlive its connection or stack, and has failed then.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "base/result.h"

namespace net {

class Stream {
 public:
  virtual ~Stream() = default;

  // Sets the callback for when bytes or the end have arrived, Write has room again, or the stream has failed.
  // It is called from the loop, never from inside a call to any stream, and it may destroy the stream.
  virtual void OnChange(std::function<void()> changed) = 0;

  // The next received bytes, not necessarily all of them; empty if none are waiting. They are valid until
  // Consume is called or control returns to the loop.
  virtual std::string_view Peek() = 0;

  // Drops the first bytes of what Peek returned, and lets the peer send as many more.
  virtual void Consume(std::size_t count) = 0;

  // Whether the peer has closed its direction and all its bytes are consumed.
  virtual bool AtEnd() const = 0;

  // Copies as many bytes as there is room for and returns their number; 0 once closed or failed.
  virtual std::size_t Write(std::string_view bytes) = 0;

  // Writes at most MostPieces that follow each other, and returns how many bytes were taken. It saves the
  // copy that would join them.
  static constexpr std::size_t MostPieces = 16;
  virtual std::size_t WriteInTurn(std::span<const std::string_view> pieces) {
    std::size_t taken = 0;
    for (const std::string_view piece : pieces) {
      const std::size_t more = Write(piece);
      taken += more;
      if (more < piece.size()) break;
    }
    return taken;
  }

  // How many of the written bytes are not known to have arrived. After a failure, they never will.
  virtual std::size_t Undelivered() const { return 0; }

  // Ends this direction after the bytes already written. Idempotent.
  virtual void CloseWrite() = 0;

  // Why the stream broke off: a reset, a timeout, or the end of its connection. Absent while it is sound.
  virtual std::optional<Error> Failure() const = 0;
};

}  // namespace net
