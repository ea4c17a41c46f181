// One TCP connection from its handshake to TIME-WAIT. It keeps itself alive until it has ended, and its
// stream keeps it alive too, so the stream may be destroyed before or after the connection ends.
//
// Calls only change the state and set the connection's timer. The timer notifies the user and then sends, so
// that the writes and ACKs of one round of the loop are combined into few segments. An idle connection has no
// timer running.
#pragma once

#include "net/io/callback.h"
#include "net/io/last_call.h"
#include "net/netstack/flow/table.h"
#include "net/netstack/tcp/receiver.h"
#include "net/netstack/tcp/sender.h"

namespace net::netstack {

class Connection final : public Flow, public std::enable_shared_from_this<Connection> {
 public:
  using Accepted = std::function<void(std::unique_ptr<TcpStream>)>;

  static std::unique_ptr<TcpStream> Connect(const Ground& ground, const Path& path,
                                            std::chrono::milliseconds timeout);

  // `accepted` is called from the loop if the handshake succeeds.
  static void Accept(const Ground& ground, const Segment& syn, Accepted accepted);

  // Only for Connect and Accept.
  Connection(const Ground& ground, const Path& path, std::chrono::milliseconds handshakeTimeout);

  void Input(const Segment& segment);

  // Ends the connection if it is in TIME-WAIT, and returns whether it did.
  bool GiveWay();

  void End(const Error& reason) override;
  void OnIcmp(const IcmpError& error) override;

 private:
  class Handle;

  enum class Phase { Connecting, Accepting, Open, TimeWait, Ended };

  void fetch() const;
  std::size_t write(std::string_view bytes);
  std::size_t room() const;
  void closeWrite();
  void release();
  void discard();

  // Whether the peer has to learn by a reset that nobody reads what it sends (RFC 1122, 4.2.2.13). First it
  // gets all that was written, which may tell why.
  bool isRefusing() const { return hasDiscarded_ && sender_.IsFinished(); }

  void begin(Phase phase);
  void greet(Moment now);
  void receiveReply(const Segment& segment);
  bool completesHandshake(const Segment& segment);
  void establish(std::size_t window);
  bool belongs(const Segment& segment);
  void receive(const Segment& segment);
  void endOrderly(Moment now);
  void failByReset(const Error& reason);
  void fail(const Error& reason);
  void finish();
  Memory memory() const { return mayBuffer() ? Memory::Plenty : Memory::Scarce; }
  void account();

  void wake();
  void run();
  void notify();
  void expire(Moment now);
  void output(Moment now);
  void schedule();

  const std::shared_ptr<Outbox> outbox_;
  const Timeouts timeouts_;
  Phase phase_ = Phase::Ended;
  Transmitter out_;
  Receiver receiver_{out_};
  Sender sender_{out_};
  std::shared_ptr<Connection> self_;  // set until it has ended
  LastCall<> ended_ = [this] { self_.reset(); };  // which mostly destroys it

  Accepted accepted_;  // set until the stream is handed over
  Callback changed_;
  std::optional<Error> failure_;
  std::size_t undelivered_ = 0;  // bytes; after a failure, they never will be
  bool isConnected_ = false;
  bool isWriteClosed_ = false;
  bool closedFirst_ = false;  // this side, so it has to wait for late segments
  bool isReleased_ = false;  // the stream has been destroyed
  bool hasDiscarded_ = false;  // bytes that the stream has not read
  bool isEnded_ = false;  // by End
  bool awaitsRoom_ = false;  // a write was cut short
  bool hasNews_ = false;  // the user is yet to be notified
  bool isAwake_ = false;  // the timer is set to expire at once

  const Moment startedAt_;
  Moment deadline_;  // of the handshake, of TIME-WAIT, or of a connection without a stream
  Terms peer_;  // from its SYN
  Moment greetAt_ = Moment::max();  // when the SYN is sent again
  Moment::duration greetingLasts_ = std::chrono::seconds(1);  // until then
  Timer timer_;
};

}  // namespace net::netstack
