// One connection inside lwIP, which does the handshake, the state machine, the send queue, retransmission
// timeouts and window probes.
//
// lwIP keeps its connections in global lists, which it searches one by one. Here those lists are empty
// between calls: each call takes a process-wide mutex, enters this one connection, runs lwIP, and takes the
// connection out again. So lwIP never searches, knows no addresses, and can't confuse two stacks; and the
// fields of the block may be used without the mutex.
//
// lwIP is given only the headers of incoming segments. Their payload goes to the Receiver.
#pragma once

#include "net/netstack/tcp/segment.h"

struct tcp_pcb;
struct tcp_seg;

namespace net::netstack {

class ControlBlock {
 public:
  // How often Tick must be called while NeedsTicks. At other times it must not be called.
  static constexpr std::chrono::milliseconds TickLength{100};

  ControlBlock(Outbox& outbox, const Path& path) : outbox_(outbox), path_(path), mtu_(outbox.Limits().Mtu) {}
  ControlBlock(const ControlBlock&) = delete;

  // False before Connect or Accept, and once the connection has ended; then nothing else may be called. The
  // connection must have ended before the block is destroyed.
  explicit operator bool() const { return pcb_; }

  tcp_pcb* operator->() const { return pcb_; }

  bool IsOpening() const;
  bool IsInTimeWait() const;
  bool NeedsTicks() const;

  // The bytes that are written and wait to be sent.
  std::size_t Unsent() const;

  // The bytes that are written and not acknowledged.
  std::size_t Undelivered() const;

  // The memory of the send queue, in bytes.
  std::size_t Memory() const;

  // How many bytes the send queue can take.
  std::size_t Room() const;

  // Sends a SYN. The block stays false if there is no memory.
  void Connect();

  // Replies to a SYN. The block stays false if there is no memory.
  void Accept(const Segment& syn);

  // Whether the handshake is over and the segment's numbers are too far off to belong to this connection.
  // Such a segment must not be given to Input: lwIP would adopt its window and ignore later updates.
  bool IsStray(const Segment& segment) const;

  // Processes the header. It ends the connection on a valid reset, or when the last FIN is acknowledged.
  void Input(const Segment& segment);

  // Reports that the peer's FIN is next in sequence.
  void InputFin();

  // Runs lwIP's timers, and returns whether the retransmission timeout has put all segments back among the
  // unsent ones. It ends the connection if the peer has been silent for too long.
  bool Tick();

  // Queues bytes without sending them, and returns how many were taken.
  std::size_t Write(std::string_view bytes);

  // Queues the FIN. Nothing may be unsent: lwIP would duplicate a FIN on a segment that it has to split.
  void CloseWrite();

  // Sends up to `allowance` unsent bytes as far as the peer's window permits, or else a pending ACK. `newest`
  // is the last unacknowledged segment, or null if there is none.
  void Output(std::size_t allowance, tcp_seg* newest);

  // Sends an unacknowledged segment again.
  void Resend(tcp_seg& segment);

  void SendAck();

  // From now on larger packets are fragmented.
  void LowerMtu(std::size_t mtu) { mtu_ = std::min(mtu_, mtu); }

  // Ends the connection, with a reset unless it is in TIME-WAIT.
  void Abort();

  // Queues a segment that lwIP has built. It is public only for lwIP's output function.
  void Emit(std::span<char> segment);

 private:
  class Turn;

  void feed(const Segment& header);
  void prepare();
  void limitPeer(std::span<char> syn) const;
  void settleSegmentSize();

  Outbox& outbox_;
  const Path& path_;
  std::size_t mtu_;
  tcp_pcb* pcb_ = nullptr;
};

}  // namespace net::netstack
