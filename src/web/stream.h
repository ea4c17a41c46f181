// Buffered, non-blocking I/O on one socket, with or without TLS. Use it only on the connection's loop.
//
// Every Task<bool> returns false on an error or once the peer or Cut has closed the connection.
#pragma once

#include <cassert>

#include <openssl/ssl.h>

#include "base/c_library.h"
#include "web/loop.h"

namespace web {

class Stream {
 public:
  // Takes ownership of the socket.
  Stream(Loop& loop, int socket);

  // Sets the deadline to `time` from now. The stream does not enforce it: its owner polls IsLate and calls
  // Cut.
  void Allow(std::chrono::milliseconds time);

  // Removes the deadline.
  void AllowAnyTime() { deadline_ = Moment::max(); }

  bool IsLate(Moment now) const { return now > deadline_; }

  // Performs the server's side of the handshake.
  Task<bool> StartTls(std::shared_ptr<SSL_CTX> context);

  bool OverTls() const { return tls_ != nullptr; }

  // Whether the client presented a certificate that passed verification.
  bool VerifiedClient() const;

  // The buffered bytes that have not been consumed. ReadMore invalidates the view.
  std::string_view Pending() const { return std::string_view(bytes_).substr(used_, filled_ - used_); }

  // Consumes bytes from the front of Pending().
  void Use(std::size_t count) {
    assert(count <= Pending().size());
    used_ += count;
  }

  // Waits for at least one more byte and appends what has arrived to Pending().
  Task<bool> ReadMore();

  // Waits until bytes are buffered or the socket is readable, without reading, and takes little memory
  // meanwhile. A closed socket is readable too.
  Task<bool> WaitForBytes();

  // Returns the socket's next raw byte without consuming it, or 0 if none has arrived. Ignores Pending().
  char Peek();

  // Whether the peer has closed the connection, even if unread bytes remain.
  bool IsGone();

  // Writes all of `first`, then all of `second`. Each partial write restarts the time given to Allow.
  Task<bool> Write(std::string_view first, std::string_view second = {});

  // Shuts the socket down immediately, which ends pending reads and writes.
  void Cut();

  // Closes gracefully: ends the sending side and discards input until the peer closes. Sets the deadline to
  // 2 s from now, and anew whenever the peer has sent something, for up to 30 s.
  Task<> Finish();

 private:
  ssize_t writeSome(std::string_view first, std::string_view second);

  // Returns what to wait for before retrying the I/O call that returned `result`, or nullopt if the call
  // failed for good. Without TLS, that is `plainly`.
  std::optional<AsyncDescriptor::wait_type> obstacle(int result, AsyncDescriptor::wait_type plainly);

  Task<bool> wait(AsyncDescriptor::wait_type want);

  // Whether it is time to yield to the loop. A connection that never has to wait would otherwise starve the
  // other connections and the check of its own deadline.
  bool hadItsShare() { return ++callsInARow_ > mostCallsInARow; }

  Task<> giveWay();
  static constexpr int mostCallsInARow = 16;

  AsyncDescriptor socket_;
  Owned<SSL, SSL_free> tls_;
  std::chrono::milliseconds allowed_{};
  Moment deadline_ = Moment::max();
  std::string bytes_;
  std::size_t used_ = 0;
  std::size_t filled_ = 0;
  std::size_t room_;  // for the next piece; small at first, as thousands of clients may be connected
  int callsInARow_ = 0;
};

}  // namespace web
