#include "net/netstack/tcp/connection.h"

#include "base/random.h"

// A connection is Connecting or Accepting, then Open until both directions are closed, then in TimeWait if
// this side has closed its direction first, and then Ended. Any of them may be followed by Ended at once. The
// peer's packets reach it until then.

namespace net::netstack {
namespace {

using namespace std::chrono_literals;

constexpr auto timeWait = 10s;
constexpr std::uint32_t greetingWindow = 0xffff;

// The bounds of what may wait to be sent. Between them it is one congestion window.
constexpr std::size_t shortestBacklog = 32 << 10;
constexpr std::size_t longestBacklog = 256 << 10;

constexpr int scarceSegments = 3;  // the send queue when memory is scarce
constexpr std::size_t smallestV6Mtu = 1280;

// Whether the segment neither begins nor resets a connection.
bool isPlain(const Segment& segment) { return (segment.Flags & ~Segment::Fin) == Segment::Ack; }

}  // namespace

class Connection::Handle final : public TcpStream {
 public:
  explicit Handle(std::shared_ptr<Connection> connection) : connection_(std::move(connection)) {}
  ~Handle() override { connection_->release(); }

  void OnChange(std::function<void()> changed) override {
    connection_->changed_ = Callback(std::move(changed));
    connection_->hasNews_ = IsConnected() || connection_->failure_;
    connection_->wake();
  }

  std::string_view Peek() override { return connection_->isEnded_ ? "" : connection_->receiver_.Peek(); }

  void Consume(std::size_t count) override {
    if (count == 0) return;
    connection_->receiver_.Consume(count);
    connection_->account();
    connection_->wake();
  }

  void CloseWrite() override { connection_->closeWrite(); }

  bool AtEnd() const override { return connection_->receiver_.AtEnd(); }
  std::size_t Write(std::string_view bytes) override { return connection_->write(bytes); }
  std::size_t Undelivered() const override { return connection_->undelivered_; }
  std::optional<Error> Failure() const override { return connection_->failure_; }
  bool IsConnected() const override { return connection_->isConnected_; }

 private:
  const std::shared_ptr<Connection> connection_;
};

Connection::Connection(const Ground& ground, const Path& path, std::chrono::milliseconds handshakeTimeout)
    : Flow(ground.Table, Protocol::Tcp, path),
      outbox_(ground.Outbox),
      timeouts_(ground.Timeouts),
      out_(*outbox_, Flow::path()),
      startedAt_(Now()),
      deadline_(startedAt_ + handshakeTimeout),
      timer_(ground.Loop, [this] { run(); }) {}

std::unique_ptr<TcpStream> Connection::Connect(const Ground& ground, const Path& path,
                                               std::chrono::milliseconds timeout) {
  const auto connection = std::make_shared<Connection>(ground, path, timeout);
  connection->begin(Phase::Connecting);
  return std::make_unique<Handle>(connection);
}

void Connection::Accept(const Ground& ground, const Segment& syn, Accepted accepted) {
  const auto connection = std::make_shared<Connection>(ground, syn.Path, ground.Timeouts.Handshake);
  connection->accepted_ = std::move(accepted);
  connection->peer_ = Terms::Read(syn.Options);
  connection->out_.Received.Next = syn.Sequence + 1;
  connection->begin(Phase::Accepting);
}

void Connection::begin(Phase phase) {
  phase_ = phase;
  self_ = shared_from_this();
  out_.Sequence = static_cast<std::uint32_t>(RandomBelow(1LL << 32));
  out_.Received.Window = greetingWindow;
  greet(startedAt_);
  account();
  schedule();
}

void Connection::greet(Moment now) {
  if (phase_ == Phase::Connecting) out_.SendSyn();
  else out_.AnswerSyn(peer_);
  greetAt_ = now + greetingLasts_;
  greetingLasts_ *= 2;
}

// Among thousands of connections, this one is in no cache. Asking for all of it at once takes a single trip
// to the memory, and not one for each line that is needed next.
void Connection::fetch() const {
  constexpr std::size_t line = 64;
  for (std::size_t at = line; at < sizeof *this; at += line)
    __builtin_prefetch(reinterpret_cast<const char*>(this) + at);
}

void Connection::Input(const Segment& segment) {
  fetch();
  switch (phase_) {
    case Phase::Connecting: return receiveReply(segment);
    case Phase::Accepting:
      if (!completesHandshake(segment)) return;
      [[fallthrough]];
    case Phase::Open:
      if (belongs(segment)) receive(segment);
      return;
    case Phase::TimeWait:
      // The peer may have missed that all has arrived.
      if (isPlain(segment) && (segment.Has(Segment::Fin) || !segment.Payload.empty())) out_.SendAck();
      return;
    case Phase::Ended: return;
  }
}

void Connection::receiveReply(const Segment& segment) {
  const bool answers = segment.Has(Segment::Ack) && segment.Acknowledged == out_.Sequence + 1;
  if (segment.Has(Segment::Ack) && !answers) return SendReset(*outbox_, segment);
  if (answers && segment.Has(Segment::Rst)) return failByReset(Error{"connection refused", {&Refused}});
  if (!answers || !segment.Has(Segment::Syn)) return;
  peer_ = Terms::Read(segment.Options);
  out_.Received.Next = segment.Sequence + 1;
  establish(segment.Window);
  out_.Received.IsAckDue = true;
  wake();
}

// Returns false if the handshake goes on or has failed.
bool Connection::completesHandshake(const Segment& segment) {
  const bool isNext = segment.Sequence == out_.Received.Next;
  if (segment.Opens()) out_.AnswerSyn(peer_);  // a peer that wants another connection resets this one
  if (segment.Has(Segment::Rst) && isNext) {
    failByReset(Error{"connection refused", {&Refused}});
    return false;
  }
  if (!isPlain(segment) || !receiver_.IsNear(segment.Sequence)) return false;
  if (segment.Acknowledged != out_.Sequence + 1) {
    SendReset(*outbox_, segment);
    return false;
  }
  establish(std::size_t{segment.Window} << peer_.WindowShift.value_or(0));
  return true;
}

void Connection::establish(std::size_t window) {
  const Moment present = Now();
  phase_ = Phase::Open;
  isConnected_ = hasNews_ = true;
  deadline_ = greetAt_ = Moment::max();
  out_.Agree(peer_);
  receiver_.Start(present);
  sender_.Start(peer_, window, present - startedAt_, timeouts_.Acknowledgement);
}

// Whether the segment carries something for either half.
bool Connection::belongs(const Segment& segment) {
  if (segment.Has(Segment::Rst) && segment.Sequence == out_.Received.Next) {
    failByReset(Error{"connection reset by peer", {&Reset}});
    return false;
  }
  if (!segment.Has(Segment::Syn) && !receiver_.IsNear(segment.Sequence)) return false;
  if (isPlain(segment)) return sender_.IsNear(segment.Acknowledged);
  // The peer may have forgotten the connection and begins a new one, with any number; or somebody else
  // guesses. The peer resets it if it was the former.
  out_.Received.IsAckDue = true;
  wake();
  return false;
}

void Connection::receive(const Segment& segment) {
  const Moment present = Now();
  if (sender_.Input(segment, present) && isReleased_) deadline_ = present + timeouts_.Linger;
  hasNews_ |= receiver_.Input(segment, memory());
  if (isReleased_) discard();
  if (sender_.IsFinished() && receiver_.IsFinished()) return endOrderly(present);
  if (isRefusing()) return finish();
  account();
  // The ACK that ends an exchange needs no turn of its own.
  const bool isQuiet = sender_.IsIdle() && !hasNews_ && !awaitsRoom_ && !out_.Received.IsAckDue;
  if (isQuiet && !isAwake_) schedule();
  else wake();
}

// Both directions are closed.
void Connection::endOrderly(Moment now) {
  undelivered_ = 0;
  phase_ = closedFirst_ ? Phase::TimeWait : Phase::Ended;
  if (!closedFirst_ || isCrowded()) return finish();
  deadline_ = now + timeWait;
  account();
  wake();
}

bool Connection::GiveWay() {
  if (phase_ != Phase::TimeWait) return false;
  finish();
  return true;
}

void Connection::OnIcmp(const IcmpError& error) {
  // An established connection outlasts other errors, as the route may come back.
  if (error.What == IcmpError::Kind::TooBig && phase_ == Phase::Open && sender_.HasSent(error.Sequence))
    out_.LowerMtu(std::max(error.Mtu, smallestV6Mtu));
  else if (phase_ == Phase::Connecting && error.Sequence == out_.Sequence)
    fail(Error{"destination unreachable", {&Refused}});
}

void Connection::End(const Error& reason) {
  isEnded_ = true;
  fail(reason);
}

// The peer has reset the connection, and expects no reset in return.
void Connection::failByReset(const Error& reason) {
  phase_ = Phase::Ended;
  fail(reason);
}

void Connection::fail(const Error& reason) {
  if (!failure_) {
    failure_ = reason;
    hasNews_ = true;
  }
  finish();
}

void Connection::finish() {
  if (phase_ == Phase::Accepting || phase_ == Phase::Open) out_.SendReset();
  phase_ = Phase::Ended;
  sender_.Clear();
  stopReceiving();
  account();
  wake();
  ended_();
}

std::size_t Connection::write(std::string_view bytes) {
  fetch();
  if (bytes.empty()) return 0;
  const std::size_t taken = std::min(bytes.size(), room());
  awaitsRoom_ = taken < bytes.size();
  if (taken == 0) return 0;
  sender_.Write(bytes.substr(0, taken));
  account();
  wake();
  return taken;
}

std::size_t Connection::room() const {
  if (phase_ != Phase::Open || isWriteClosed_) return 0;
  const auto left = [](std::size_t most, std::size_t used) { return most - std::min(most, used); };
  if (!mayBuffer()) return left(scarceSegments * sender_.SegmentSize(), sender_.Undelivered());
  const std::size_t backlog = std::clamp(sender_.CongestionWindow(), shortestBacklog, longestBacklog);
  return std::min(left(backlog, sender_.Unsent()), left(Sender::LargestBacklog, sender_.Undelivered()));
}

void Connection::closeWrite() {
  if (std::exchange(isWriteClosed_, true)) return;
  closedFirst_ = !receiver_.IsFinished();
  sender_.Close();
  wake();
}

void Connection::release() {
  isReleased_ = true;
  const Callback changed = std::move(changed_);  // destroyed last: its captures may call this connection
  discard();
  if (phase_ == Phase::Ended || !isConnected_ || !isWriteClosed_ || isRefusing()) return finish();
  deadline_ = std::min(deadline_, Now() + timeouts_.Linger);
  account();
  wake();
}

void Connection::discard() {
  hasDiscarded_ |= !receiver_.Peek().empty();
  receiver_.ConsumeAll();
}

void Connection::account() {
  if (phase_ == Phase::Open) undelivered_ = sender_.Undelivered();
  if (isEnded_ || (phase_ == Phase::Ended && isReleased_)) return charge({});
  charge({.Flows = 1,
          .Handshakes = accepted_ && !isConnected_,
          .BufferedBytes = receiver_.BufferedBytes() + sender_.Memory()});
}

void Connection::wake() {
  if (!std::exchange(isAwake_, true)) timer_.SetAt({});
}

void Connection::run() {
  const auto alive = shared_from_this();
  isAwake_ = true;
  if (isEnded_) receiver_.Discard();
  if (std::exchange(hasNews_, false)) {
    timer_.SetAt({});  // in case the user's code throws
    notify();
  }
  const Moment present = Now();
  expire(present);
  if (phase_ == Phase::Open) output(present);
  schedule();
  outbox_->Flush();
}

void Connection::notify() {
  if (accepted_ && !failure_)
    return std::exchange(accepted_, nullptr)(std::make_unique<Handle>(shared_from_this()));
  changed_.Run();
}

void Connection::expire(Moment now) {
  if (phase_ == Phase::Ended) return;
  if (deadline_ <= now && phase_ == Phase::TimeWait) return finish();
  if (deadline_ <= now) return fail(Error{"connection timed out", {&TimedOut}});
  if (greetAt_ <= now) greet(now);
}

void Connection::output(Moment now) {
  receiver_.PrepareOutput(memory(), now, sender_.SmoothedRoundTrip());
  sender_.Output(now);
  if (sender_.HasGivenUp(now)) return fail(Error{"connection timed out", {&TimedOut}});
  if (out_.Received.IsAckDue) out_.SendAck();
  account();
  // A writer is not woken for each segment that leaves a long backlog.
  if (awaitsRoom_ && room() > 0 && room() >= std::min(sender_.Unsent(), shortestBacklog / 2)) {
    awaitsRoom_ = false;
    hasNews_ = true;
  }
}

void Connection::schedule() {
  isAwake_ = hasNews_;
  if (isAwake_) return timer_.SetAt({});
  if (phase_ == Phase::Ended) return timer_.Cancel();
  const Moment next =
      std::min({deadline_, greetAt_, phase_ == Phase::Open ? sender_.Deadline() : Moment::max()});
  if (next == Moment::max()) timer_.Cancel();
  else timer_.SetAt(next);
}

}  // namespace net::netstack
