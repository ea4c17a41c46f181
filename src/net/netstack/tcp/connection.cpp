#include "net/netstack/tcp/connection.h"

#include <lwip/tcp.h>

namespace net::netstack {
namespace {

using namespace std::chrono_literals;

constexpr auto timeWait = 10s;

// The bounds of what may wait to be sent. Between them it is one congestion window.
constexpr std::size_t shortestBacklog = 32 << 10;
constexpr std::size_t longestBacklog = 256 << 10;

constexpr int scarceSegments = 3;  // the send queue when memory is scarce
constexpr std::size_t smallestV6Mtu = 1280;

static_assert(Timeouts().Tick == ControlBlock::TickLength);

Moment now() { return std::chrono::steady_clock::now(); }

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

  void CloseWrite() override {
    if (!std::exchange(connection_->isWriteClosed_, true)) connection_->wake();
  }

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
      block_(*outbox_, Flow::path()),
      startedAt_(now()),
      deadline_(startedAt_ + handshakeTimeout),
      timer_(ground.Loop, [this] { run(); }) {}

std::unique_ptr<TcpStream> Connection::Connect(const Ground& ground, const Path& path,
                                               std::chrono::milliseconds timeout) {
  const auto connection = std::make_shared<Connection>(ground, path, timeout);
  connection->block_.Connect();
  connection->begin();
  return std::make_unique<Handle>(connection);
}

void Connection::Accept(const Ground& ground, const Segment& syn, Accepted accepted) {
  const auto connection = std::make_shared<Connection>(ground, syn.Path, ground.Timeouts.Handshake);
  connection->accepted_ = std::move(accepted);
  connection->block_.Accept(syn);
  connection->begin();
}

void Connection::begin() {
  if (!block_) return fail(Error{"out of memory", {}});
  self_ = shared_from_this();
  account();
  schedule(startedAt_);
}

void Connection::Input(const Segment& segment) {
  if (block_.IsInTimeWait()) {
    if (segment.Has(Segment::Fin) && !segment.Has(Segment::Rst)) block_.SendAck();
    return;
  }
  if (block_.IsStray(segment)) return;
  const auto alive = self_;
  const std::uint32_t delivered = block_->lastack;
  block_.Input(segment);
  if (!block_ && !segment.Has(Segment::Rst)) {
    undelivered_ = 0;
    return finish();
  }
  if (!block_ && !isConnected_) return fail(Error{"connection refused", {&Refused}});
  if (!block_) return fail(Error{"connection reset by peer", {&Reset}});
  if (block_.IsOpening()) return;

  const Moment present = now();
  if (!isConnected_) establish(present);
  if (isReleased_ && block_->lastack != delivered) deadline_ = present + timeouts_.Linger;
  if ((segment.Flags & ~Segment::Fin) == Segment::Ack) {
    sender_.Input(segment, present);
    hasNews_ |= receiver_.Input(segment, memory());
    if (isReleased_) receiver_.ConsumeAll();
  }
  account();
  wake();
  if (!block_.IsInTimeWait()) return;
  deadline_ = present + timeWait;
  if (isCrowded()) finish();
}

void Connection::establish(Moment now) {
  isConnected_ = hasNews_ = true;
  deadline_ = Moment::max();
  receiver_.Start(now);
  sender_.Start(now - startedAt_);
}

bool Connection::GiveWay() {
  if (!block_.IsInTimeWait()) return false;
  finish();
  return true;
}

void Connection::OnIcmp(const IcmpError& error) {
  const bool quotesSentBytes = error.Sequence - block_->lastack < block_->snd_nxt - block_->lastack;
  if (!quotesSentBytes) return;
  if (error.What == IcmpError::Kind::TooBig) return block_.LowerMtu(std::max(error.Mtu, smallestV6Mtu));
  // An established connection outlasts such errors, as the route may come back.
  if (block_->state == SYN_SENT) fail(Error{"destination unreachable", {&Refused}});
}

void Connection::End(const Error& reason) {
  isEnded_ = true;
  fail(reason);
}

void Connection::fail(const Error& reason) {
  if (!failure_) {
    failure_ = reason;
    hasNews_ = true;
  }
  finish();
}

// It may destroy the connection.
void Connection::finish() {
  const auto alive = std::move(self_);
  if (block_) block_.Abort();
  sender_.Clear();
  stopReceiving();
  account();
  wake();
}

std::size_t Connection::write(std::string_view bytes) {
  if (bytes.empty()) return 0;
  const std::size_t count = std::min(bytes.size(), room());
  const std::size_t taken = count == 0 ? 0 : block_.Write(bytes.substr(0, count));
  awaitsRoom_ = taken < bytes.size();
  if (taken == 0) return 0;
  account();
  wake();
  return taken;
}

std::size_t Connection::room() const {
  if (!block_ || !isConnected_ || isWriteClosed_) return 0;
  if (!mayBuffer()) return std::max(scarceSegments - block_->snd_queuelen, 0) * block_->mss;
  const std::size_t backlog = std::clamp(sender_.Window(), shortestBacklog, longestBacklog);
  return std::min(backlog - std::min(backlog, block_.Unsent()), block_.Room());
}

void Connection::release() {
  isReleased_ = true;
  const Callback changed = std::move(changed_);  // destroyed last: its captures may call this connection
  receiver_.ConsumeAll();
  if (!block_ || !isConnected_ || !isWriteClosed_) return finish();
  deadline_ = std::min(deadline_, now() + timeouts_.Linger);
  account();
  wake();
}

void Connection::account() {
  if (block_) undelivered_ = block_.Undelivered();
  if (isEnded_) return charge({});
  charge({.Flows = 1,
          .Handshakes = accepted_ && !isConnected_,
          .BufferedBytes = receiver_.BufferedBytes() + (block_ ? block_.Memory() : 0)});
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
  const Moment present = now();
  if (block_) expire(present);
  if (block_ && isConnected_) output(present);
  schedule(present);
  outbox_->Flush();
}

void Connection::notify() {
  if (accepted_ && !failure_)
    return std::exchange(accepted_, nullptr)(std::make_unique<Handle>(shared_from_this()));
  changed_.Run();
}

void Connection::expire(Moment now) {
  if (deadline_ <= now && block_.IsInTimeWait()) return finish();
  if (deadline_ <= now) return fail(Error{"connection timed out", {&TimedOut}});
  if (now < tickAt_) return;
  tickAt_ = Moment::max();
  if (block_.NeedsTicks() && block_.Tick() && isConnected_) sender_.OnTimeout();
  if (!block_) fail(Error{"connection timed out", {&TimedOut}});
}

void Connection::output(Moment now) {
  if (block_.IsInTimeWait()) return;
  receiver_.PrepareOutput(memory(), now, sender_.RoundTrip());
  sender_.Output(now);
  if (isWriteClosed_ && !(block_->flags & TF_FIN) && block_.Unsent() == 0) {
    block_.CloseWrite();
    sender_.Output(now);
  }
  account();
  // A writer is not woken for each segment that leaves a long backlog.
  if (awaitsRoom_ && room() > 0 && room() >= std::min(block_.Unsent(), shortestBacklog / 2)) {
    awaitsRoom_ = false;
    hasNews_ = true;
  }
}

void Connection::schedule(Moment now) {
  isAwake_ = hasNews_;
  if (isAwake_) return timer_.SetAt({});
  if (!block_) return timer_.Cancel();
  tickAt_ = block_.NeedsTicks() ? std::min(tickAt_, now + timeouts_.Tick) : Moment::max();
  const Moment next = std::min({deadline_, tickAt_, sender_.Deadline()});
  if (next == Moment::max()) timer_.Cancel();
  else timer_.SetAt(next);
}

}  // namespace net::netstack
