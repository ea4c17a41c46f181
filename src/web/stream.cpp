/*
 * Reads and writes a non-blocking socket, with or without TLS, for coroutines on one loop. Each
 * operation tries its call first; if that can't proceed, obstacle tells which readiness to await,
 * and the call is repeated. Received bytes lie in `bytes_` between `used_` and `filled_`. The
 * waits have no timeout of their own: Allow only notes a deadline, and Cut is what ends a wait
 * from outside. A stream that is kept busy without waiting gives way to the loop's other work from
 * time to time.
 */
#include "web/stream.h"

#include <openssl/err.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

namespace web {
namespace {

constexpr std::size_t pieceSize = 16 << 10;
constexpr std::size_t firstPieceSize = 4 << 10;
constexpr std::chrono::seconds farewell(2);
constexpr std::chrono::seconds longestFarewell(30);  // for a client that is still sending

}  // namespace

Stream::Stream(Loop& loop, int socket) : socket_(loop.Context, socket), room_(firstPieceSize) {}

// The span is kept as well, so that Write can grant it anew after progress.
void Stream::Allow(std::chrono::milliseconds time) {
  allowed_ = time;
  deadline_ = std::chrono::steady_clock::now() + time;
}

Task<bool> Stream::StartTls(std::shared_ptr<SSL_CTX> context) {
  tls_.reset(SSL_new(context.get()));
  if (!tls_) co_return false;
  SSL_set_fd(tls_.get(), socket_.native_handle());
  for (;;) {
    // SSL_get_error also looks at the thread's error queue. An error left there by another
    // connection of this loop would look like a failure of this one.
    ERR_clear_error();
    const int result = SSL_accept(tls_.get());
    if (result == 1) co_return true;
    const auto want = obstacle(result, AsyncDescriptor::wait_read);
    if (!want || !co_await wait(*want)) co_return false;
  }
}

// The verify result is X509_V_OK also when the client sent no certificate, so its presence must be
// checked too.
bool Stream::VerifiedClient() const {
  return tls_ && SSL_get0_peer_certificate(tls_.get()) && SSL_get_verify_result(tls_.get()) == X509_V_OK;
}

Task<bool> Stream::ReadMore() {
  if (hadItsShare()) co_await giveWay();
  // Moves the unread bytes to the front, so earlier views into the buffer no longer hold. With
  // `used_` 100 and `filled_` 300, 200 bytes move and `filled_` becomes 200.
  std::memmove(bytes_.data(), bytes_.data() + used_, filled_ - used_);
  filled_ -= std::exchange(used_, 0);
  if (bytes_.size() < filled_ + room_) bytes_.resize(filled_ + room_);
  char* const room = bytes_.data() + filled_;
  for (;;) {
    if (tls_) ERR_clear_error();
    const int count = tls_ ? SSL_read(tls_.get(), room, static_cast<int>(room_))
                           : recv(socket_.native_handle(), room, room_, MSG_DONTWAIT);
    if (count > 0) {
      filled_ += count;
      // A read that fills the room suggests that more is coming, so the next one gets 16 KiB.
      if (static_cast<std::size_t>(count) == room_) room_ = pieceSize;
      co_return true;
    }
    const auto want = obstacle(count, AsyncDescriptor::wait_read);
    if (!want || !co_await wait(*want)) co_return false;
  }
}

Task<bool> Stream::WaitForBytes() {
  // Bytes that OpenSSL has already decrypted no longer make the socket readable, and waiting for
  // it could last forever.
  if (!Pending().empty() || (tls_ && SSL_pending(tls_.get()) > 0)) co_return true;
  // Swapping gives the memory back while the connection is idle; clear() would keep it.
  if (bytes_.size() > firstPieceSize) std::string().swap(bytes_);
  used_ = filled_ = 0;
  room_ = firstPieceSize;
  co_return co_await wait(AsyncDescriptor::wait_read);
}

// Leaves the byte in the socket for the next read or the handshake. Returns 0 if none has arrived.
char Stream::Peek() {
  char byte = 0;
  recv(socket_.native_handle(), &byte, 1, MSG_PEEK | MSG_DONTWAIT);
  return byte;
}

// Doesn't wait. A client that has only closed its sending side counts as gone too.
bool Stream::IsGone() {
  pollfd state{.fd = socket_.native_handle(), .events = POLLRDHUP, .revents = 0};
  return poll(&state, 1, 0) > 0;
}

Task<bool> Stream::Write(std::string_view first, std::string_view second) {
  std::string joined;
  // `first` then points into `joined`, which must live until the loop ends.
  if (tls_ && !second.empty() && second.size() < pieceSize) {  // saves a TLS record
    joined.append(first).append(second);
    first = joined;
    second = {};
  }
  while (!first.empty() || !second.empty()) {
    if (hadItsShare()) co_await giveWay();
    const ssize_t count = writeSome(first, second);
    if (count <= 0) {
      const auto want = obstacle(count, AsyncDescriptor::wait_write);
      if (!want || !co_await wait(*want)) co_return false;
      continue;
    }
    // If 500 bytes went out of a first part of 200 and a second of 1000, 200 come off the first
    // and 300 off the second.
    const std::size_t fromFirst = std::min<std::size_t>(count, first.size());
    first.remove_prefix(fromFirst);
    second.remove_prefix(count - fromFirst);
    // A slow client isn't cut off as long as it keeps taking bytes.
    if (!first.empty() || !second.empty()) Allow(allowed_);
  }
  co_return true;
}

ssize_t Stream::writeSome(std::string_view first, std::string_view second) {
  if (tls_) {
    ERR_clear_error();
    // SSL_write takes one buffer, so the second part has to wait until the first is empty. Without
    // TLS, sendmsg takes both at once.
    const std::string_view next = first.empty() ? second : first;
    return SSL_write(tls_.get(), next.data(), static_cast<int>(std::min(next.size(), pieceSize)));
  }
  iovec parts[] = {{const_cast<char*>(first.data()), first.size()},
                   {const_cast<char*>(second.data()), second.size()}};
  msghdr message = {};
  message.msg_iov = parts;
  message.msg_iovlen = 2;
  return sendmsg(socket_.native_handle(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
}

// Only shuts the socket down. The descriptor stays valid, and a coroutine waiting on it wakes and
// finds the end.
void Stream::Cut() { shutdown(socket_.native_handle(), SHUT_RDWR); }

Task<> Stream::Finish() {
  // Sends the closing alert without waiting for the client's.
  if (tls_) SSL_shutdown(tls_.get());
  shutdown(socket_.native_handle(), SHUT_WR);
  const Moment end = std::chrono::steady_clock::now() + longestFarewell;
  Allow(farewell);
  // Closing a socket with unread bytes resets the connection, and the client could lose the response.
  char ignored[4096];
  for (ssize_t count = -1; count != 0;) {
    if (hadItsShare()) co_await giveWay();
    count = recv(socket_.native_handle(), ignored, sizeof ignored, MSG_DONTWAIT);
    // Each arrival allows another 2 seconds, but none after the first 30, so a client that never
    // stops sending can't hold the connection open.
    if (count > 0 && std::chrono::steady_clock::now() < end) Allow(farewell);
    if (count >= 0) continue;
    if (errno != EAGAIN || !co_await wait(AsyncDescriptor::wait_read)) co_return;
  }
}

// Returns nothing if the stream has ended or failed. Under TLS a read may have to wait for writing
// and the reverse, so `plainly` counts only without it. Call it before anything else can change
// errno.
std::optional<AsyncDescriptor::wait_type> Stream::obstacle(int result, AsyncDescriptor::wait_type plainly) {
  if (!tls_) return result < 0 && errno == EAGAIN ? std::optional(plainly) : std::nullopt;
  const int reason = SSL_get_error(tls_.get(), result);
  if (reason == SSL_ERROR_WANT_READ) return AsyncDescriptor::wait_read;
  if (reason == SSL_ERROR_WANT_WRITE) return AsyncDescriptor::wait_write;
  return {};
}

Task<bool> Stream::wait(AsyncDescriptor::wait_type want) {
  callsInARow_ = 0;
  auto [error] = co_await socket_.async_wait(want, awaited);
  co_return !error;
}

// Posting puts the coroutine behind the work already queued on the loop, so one busy connection
// doesn't hold up the others.
Task<> Stream::giveWay() {
  callsInARow_ = 0;
  const Executor loop = socket_.get_executor();
  co_await asio::post(loop, asio::use_awaitable_t<Executor>());
}

}  // namespace web
