// A connection's bytes, with or without TLS. Used on the connection's loop only.
//
// Reading and writing answer false once the other end has gone, or the stream was cut.
#pragma once

#include <openssl/ssl.h>

#include "web/loop.h"

namespace web {

class Stream {
 public:
  Stream(Loop& loop, int socket);  // takes the socket over

  // Whoever owns the stream cuts it when it is late.
  void Allow(std::chrono::milliseconds time);
  void AllowAnyTime() { deadline_ = Moment::max(); }
  bool IsLate(Moment now) const { return now > deadline_; }

  Task<bool> StartTls(std::shared_ptr<SSL_CTX> context);
  bool OverTls() const { return tls_ != nullptr; }
  bool VerifiedClient() const;

  // Bytes that came in and that nobody has used yet.
  std::string_view Pending() const { return std::string_view(bytes_).substr(used_, filled_ - used_); }
  void Use(std::size_t count) { used_ += count; }
  Task<bool> ReadMore();
  Task<bool> WaitForBytes();

  char Peek();  // the next byte in the socket, 0 when there is none
  bool IsGone();  // whether the other end has closed, with or without unread bytes

  // Each bit of progress begins the allowed time anew.
  Task<bool> Write(std::string_view first, std::string_view second = {});

  void Cut();
  Task<> Finish();  // lets the other end read all that was written

 private:
  ssize_t writeSome(std::string_view first, std::string_view second);

  // What a call that answered this result waits for; nothing when it has failed.
  std::optional<AsyncDescriptor::wait_type> obstacle(int result, AsyncDescriptor::wait_type plainly);
  Task<bool> wait(AsyncDescriptor::wait_type want);

  // Who never has to wait would keep the loop from all other connections, and from his own deadline.
  bool hadItsShare() { return ++callsInARow_ > mostCallsInARow; }
  Task<> giveWay();
  static constexpr int mostCallsInARow = 16;

  AsyncDescriptor socket_;
  std::unique_ptr<SSL, decltype(&SSL_free)> tls_{nullptr, SSL_free};
  std::chrono::milliseconds allowed_{};
  Moment deadline_ = Moment::max();
  std::string bytes_;
  std::size_t used_ = 0;
  std::size_t filled_ = 0;
  int callsInARow_ = 0;
};

}  // namespace web
