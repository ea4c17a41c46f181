// A connection on a TCP socket of the system, as a stream on a loop; net/io/stream.h has the contract.
//
// It holds no buffer, except for received bytes that its user leaves unread.
#pragma once

#include "net/io/callback.h"
#include "net/io/endpoint.h"
#include "net/io/loop.h"
#include "net/io/stream.h"

namespace net {

// Sets another congestion control than BBR if the address is in 127.0.0.0/8. Many systems have BBR as their
// default, and it would pace connections inside the machine with timers, at the cost of both ends. Call it
// before the socket connects to the address or listens on it.
void AvoidPacing(const Descriptor& socket, const Ip& address);

class TcpSocket final : public Stream {
 public:
  // Begins to connect. The stream reports a change when it is connected or has failed; until then Write
  // returns 0. Destroy it to cancel. The call itself fails if no socket can be opened. An unspecified
  // `source` leaves the choice of the own address to the system.
  static Result<std::unique_ptr<TcpSocket>> Connect(Loop& loop, const Endpoint& remote,
                                                    const Ip& source = {});

  // Takes over a socket that is connected and doesn't block.
  static Result<std::unique_ptr<TcpSocket>> Take(Loop& loop, Descriptor socket);

  // Ends the stream, but not its connection, which another loop can take over. What was received and not
  // consumed is lost.
  static Descriptor Release(std::unique_ptr<TcpSocket> stream);

  TcpSocket(const TcpSocket&) = delete;
  ~TcpSocket() override;

  void OnChange(std::function<void()> changed) override { changed_ = Callback(std::move(changed)); }
  std::string_view Peek() override { return unread_; }
  void Consume(std::size_t count) override;
  bool AtEnd() const override { return receivedAll_ && unread_.empty(); }

  // If the peer has closed the connection, it returns 0, but the stream fails only once all that the peer has
  // sent is read.
  std::size_t Write(std::string_view bytes) override { return WriteInTurn({&bytes, 1}); }

  std::size_t WriteInTurn(std::span<const std::string_view> pieces) override;

  void CloseWrite() override;
  std::optional<Error> Failure() const override { return AtEnd() ? writeFailure_ : failure_; }

 private:
  // Lasts while ready() calls the user, who may destroy the stream or throw.
  struct Call {
    TcpSocket* Stream;  // null if it was destroyed
    ~Call();
  };

  TcpSocket(Loop& loop, Descriptor socket);
  void ready();
  bool receive();
  void keepUnread();
  void wait();

  Descriptor socket_;
  Callback changed_;
  std::string_view unread_;  // lies in kept_, or during ready() in a buffer that all streams share
  std::string kept_;
  bool receivedAll_ = false;
  bool wantsRoom_ = true;  // the last Write was cut short, or the connection is yet to be made
  bool closedWrite_ = false;
  std::optional<Error> writeFailure_;
  std::optional<Error> failure_;
  Call* call_ = nullptr;
  Watch watch_;
};

}  // namespace net
