// A transport is open until `ending_` is set, by whichever side or fault. Then the library's part (`native_`,
// `tls_`) is gone, the streams have failed, and only the packet that closed the connection is repeated. A few
// seconds later, or at once where no packet is expected, it is finished: it has let go of its host, and lives
// on only for the Connection and the Streams that still hold it.
#include "net/quic/transport.h"

#include <bit>

namespace net::quic {
namespace {

using Cause = Ending::Cause;

constexpr std::size_t longestReason = 256;
constexpr std::size_t outgoingDatagramMemory = 512 << 10;
constexpr ngtcp2_duration shortestFarewell = NGTCP2_SECONDS;
constexpr ngtcp2_duration longestFarewell = 3 * NGTCP2_SECONDS;

// For a close that came from the peer. The reason is copied, because it points into the connection
// that `end` is about to free.
Ending endingOf(const ngtcp2_ccerr& close) {
  const Cause cause = close.type == NGTCP2_CCERR_TYPE_APPLICATION ? Cause::Peer : Cause::Fault;
  return {cause, close.error_code, std::string(TextOf(close.reason, close.reasonlen))};
}

}  // namespace

Transport::Transport(Loop& loop, Host& host, const Terms& terms, std::unique_ptr<TlsSession> tls)
    : host_(&host),
      terms_(terms),
      timer_(loop, [this] { takeTurn(); }),
      ticketTimer_(loop, [this] { sendTicket(); }),
      streams_([this] { wake(); }),
      tls_(std::move(tls)) {}

Transport::Receipt Transport::Receive(const Path& path, std::string_view packet) {
  // The library's connection is gone by now, so a late packet is not parsed; it can only prompt
  // another copy of the farewell.
  if (ending_) {
    repeatFarewell();
    return Receipt::Taken;
  }
  const int status = ngtcp2_conn_read_pkt(native_.get(), NativePath(path).Get(), nullptr, BytesOf(packet),
                                          packet.size(), Timestamp());
  wake();
  // Checked after each packet and not just once a turn, so that a long batch can't grow far past
  // the limit before the turn comes.
  if (status == 0) enforceAllowance();
  else fail(status);
  return status == NGTCP2_ERR_RETRY ? Receipt::NeedsRetry : Receipt::Taken;
}

// If the connection has already ended, `Close` does nothing and this only cuts short the time of
// repeating the farewell.
void Transport::Abandon() {
  Close(0, "");
  finish();
}

void Transport::OnChange(std::function<void()> changed) {
  changed_ = Callback(std::move(changed));
  // Asks for a first call even if nothing changes from now on, so that news from before the
  // registration isn't missed.
  report();
}

void Transport::Trust(Memory memory) {
  // Works once: after the first call the allowance is no longer the stranger's, and a later call
  // can't change it.
  if (ending_ || allowance_ != &ofStranger) return;
  allowance_ = memory == Memory::Large ? &large : &small;
  // The peer already has the stranger's window, so only the difference is added: for Small,
  // 1,048,576 - 262,144 = 786,432 bytes.
  ngtcp2_conn_extend_max_offset(native_.get(), allowance_->Window - ofStranger.Window);
  host_->Trusted();
  wake();
}

StreamState* Transport::OpenStream(Direction direction) {
  StreamState* const stream = streams_.Open(direction);
  if (!stream) wantsStream_ = true;
  return stream;
}

bool Transport::QueueDatagram(std::string_view datagram) {
  wake();
  return outgoing_.Push(datagram, outgoingDatagramMemory);
}

void Transport::Close(std::uint64_t code, std::string_view reason) {
  if (ending_) return;
  ngtcp2_ccerr error;
  ngtcp2_ccerr_default(&error);
  // QUIC's error codes have 62 bits, so the mask drops the top two. The reason is cut to 256 bytes
  // to leave the close room in one packet.
  ngtcp2_ccerr_set_application_error(&error, code & NGTCP2_MAX_VARINT, BytesOf(reason),
                                     std::min(reason.size(), longestReason));
  closeWith(error, {Cause::Us, code, std::string(reason)});
}

void Transport::Drop(std::uint64_t code, std::string_view reason) {
  if (ending_) return;
  if (ngtcp2_conn_get_dcid(native_.get())->datalen == 0) return Close(code, reason);
  // The order matters: `end` records the path that the reset takes, and `finish` lets go of the
  // host that sends it. A peer with an empty connection id got an ordinary close above.
  end({Cause::Us, code, std::string(reason)});
  host_->Reset(lastPath_);
  finish();  // from now on, each packet of the peer is answered with a reset
}

Result<void> Transport::Migrate(const Path& path) {
  assert(!ending_);
  const int status =
      ngtcp2_conn_initiate_immediate_migration(native_.get(), NativePath(path).Get(), Timestamp());
  if (status != 0) return Fail("migrate: {}", ngtcp2_strerror(status));
  wake();
  return {};
}

// However many calls come before the next turn, the timer is set once.
void Transport::wake() {
  if (!std::exchange(woken_, true)) timer_.SetAt({});
}

void Transport::report() {
  hasNews_ = true;
  wake();
}

void Transport::takeTurn() {
  // A callback may release the last other reference to this transport, for example when the host
  // is destroyed.
  const auto alive = shared_from_this();
  // Should a callback throw, another turn does what is left of this one.
  woken_ = true;
  timer_.SetAt({});

  expire();
  notify();
  // Sending comes after the callbacks, so what they wrote leaves in this same turn. They may also
  // have closed the connection, hence the check, and sending may fail, hence the next one.
  if (!ending_) send();
  if (!ending_) enforceAllowance();
  schedule();
}

void Transport::expire() {
  const ngtcp2_tstamp now = Timestamp();
  // After the end the same timer serves to count down to `finishAt_`.
  if (ending_) {
    if (MomentOf(now) >= finishAt_) finish();
    return;
  }
  if (ngtcp2_conn_get_expiry(native_.get()) > now) return;
  if (const int status = ngtcp2_conn_handle_expiry(native_.get(), now)) fail(status);
}

// Each flag is cleared before its callback runs, so news that arises during the callback is kept
// for another turn.
void Transport::notify() {
  if (std::exchange(justEstablished_, false) && host_) host_->Established();
  if (std::exchange(hasNews_, false)) changed_.Run();
  streams_.Notify();
}

void Transport::schedule() {
  // `woken_` stays true and the timer stays due from the start of the turn, so another turn
  // follows at once.
  if (hasNews_ || streams_.HasNews()) return;
  woken_ = false;
  if (!ending_) timer_.SetAt(MomentOf(ngtcp2_conn_get_expiry(native_.get())));
  else if (host_) timer_.SetAt(finishAt_);
  else timer_.Cancel();
}

void Transport::sendTicket() {
  const std::string ticket = std::exchange(ticket_, {});
  if (ending_ || ticket.empty()) return;
  ngtcp2_conn_submit_crypto_data(native_.get(), NGTCP2_ENCRYPTION_LEVEL_1RTT, BytesOf(ticket), ticket.size());
  wake();
}

void Transport::enforceAllowance() {
  // Reaching the limit exactly is still allowed: a stranger may use 1,048,576 bytes. Call it only
  // while the connection is open, as closing needs the library's part.
  if (heap_.Used() + streams_.Memory() <= allowance_->Bookkeeping) return;
  ngtcp2_ccerr error;
  ngtcp2_ccerr_default(&error);
  error.error_code = NGTCP2_INTERNAL_ERROR;
  closeWith(error, {Cause::Fault, error.error_code, "the connection takes too much memory"});
}

void Transport::fail(int error) {
  switch (error) {
    // The library reports a close by the peer and a stateless reset alike, and `wasReset_` tells
    // them apart. Neither gets a reply, so `farewell_` stays empty.
    case NGTCP2_ERR_DRAINING:
      return end(wasReset_ ? Ending{Cause::Fault, 0, "stateless reset"}
                           : endingOf(*ngtcp2_conn_get_ccerr(native_.get())));
    // In this case and those below no packet is sent, so there is nothing to repeat and the
    // transport finishes at once.
    case NGTCP2_ERR_IDLE_CLOSE: end({Cause::Timeout, 0, "idle timeout"}); return finish();
    case NGTCP2_ERR_HANDSHAKE_TIMEOUT: end({Cause::Timeout, 0, "handshake timeout"}); return finish();
    case NGTCP2_ERR_DROP_CONN:
    case NGTCP2_ERR_RETRY: end({Cause::Fault, 0, ngtcp2_strerror(error)}); return finish();
  }
  ngtcp2_ccerr close;
  ngtcp2_ccerr_default(&close);
  // A TLS failure travels as 0x100 plus the alert: alert 120, no application protocol, becomes
  // 0x178.
  if (error == NGTCP2_ERR_CRYPTO)
    ngtcp2_ccerr_set_tls_alert(&close, ngtcp2_conn_get_tls_alert(native_.get()), nullptr, 0);
  else ngtcp2_ccerr_set_liberr(&close, error, nullptr, 0);
  closeWith(close, {Cause::Fault, close.error_code, ngtcp2_strerror(error)});
}

// The packet must be written before `end` frees the connection, and sent after it, when
// `lastPath_` is known. If the library writes nothing, the connection ends silently.
void Transport::closeWith(const ngtcp2_ccerr& error, Ending ending) {
  std::uint8_t packet[NGTCP2_MAX_UDP_PAYLOAD_SIZE];
  const ngtcp2_ssize size = ngtcp2_conn_write_connection_close(native_.get(), nullptr, nullptr, packet,
                                                               sizeof packet, &error, Timestamp());
  if (size > 0) farewell_ = TextOf(packet, size);
  end(std::move(ending));
  if (size > 0) host_->Send(lastPath_, farewell_, farewell_.size());
}

void Transport::end(Ending ending) {
  // The path and the probe timeout are read first, as both come from the connection freed below.
  // Three timeouts of 100 ms would give 300 ms, which is raised to 1 second; three of 2 seconds
  // are cut to 3.
  lastPath_ = PathOf(*ngtcp2_conn_get_path(native_.get()));
  finishAt_ = MomentOf(Timestamp() +
                       std::clamp(3 * ngtcp2_conn_get_pto(native_.get()), shortestFarewell, longestFarewell));
  ending_ = std::move(ending);
  // Freed before the TLS session, to which it holds a pointer.
  native_.reset();
  tls_.reset();
  outgoing_ = {};
  streams_.Attach(nullptr);
  streams_.FailAll(ending_->By == Cause::Timeout ? "the connection has timed out"
                                                 : "the connection has ended");
  report();
}

// Ever more rarely, so that two closed ends don't keep each other busy.
void Transport::repeatFarewell() {
  // Late packets 1, 2, 4, 8 and so on get an answer; 3, 5, 6 and 7 don't.
  if (host_ && !farewell_.empty() && std::has_single_bit(++latePackets_))
    host_->Send(lastPath_, farewell_, farewell_.size());
}

void Transport::finish() {
  const auto alive = shared_from_this();
  // The pointer is cleared before the call, since the host may destroy itself in it. A second
  // `finish` then does nothing.
  if (host_) std::exchange(host_, nullptr)->Finished();
}

}  // namespace net::quic
