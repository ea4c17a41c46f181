// The sending half of an established connection: congestion control, and recovery from loss.
//
// lwIP ignores the peer's selective acknowledgements. Here a segment counts as lost once segments that were
// sent after it have arrived, which also finds a lost retransmission; and a probe finds losses at the end of
// a burst (after RFC 8985). How late a segment may be is learnt from those that were thought lost and arrived
// after all. lwIP's retransmission timeout remains the last resort.
#pragma once

#include <list>
#include <map>

#include "net/netstack/tcp/bbr.h"
#include "net/netstack/tcp/control_block.h"

namespace net::netstack {

class Sender {
 public:
  explicit Sender(ControlBlock& block) : block_(block) {}

  // To be called when the handshake has ended, with the time that it took.
  void Start(Moment::duration handshake);

  // To be called after the block has processed the segment.
  void Input(const Segment& segment, Moment now);

  // Sends what is lost and then what is new, as far as the windows allow.
  void Output(Moment now);

  // When Output must be called although nothing has arrived; Moment::max() if never.
  Moment Deadline() const;

  // To be called when the block's Tick has reported a timeout.
  void OnTimeout();

  // Frees the memory, once the block has ended.
  void Clear();

  Moment::duration RoundTrip() const { return roundTrip_; }

  // The congestion window in bytes.
  std::size_t Window() const { return bbr_.Window(); }

 private:
  // A segment that is sent and not known to have arrived.
  struct Sent {
    tcp_seg* Segment;  // lwIP frees it when it is acknowledged
    std::uint32_t End;  // the sequence number after it
    std::uint32_t Size;
    Bbr::Departure Departure;
    std::uint64_t Order;  // counts transmissions
    bool IsResent;
    bool IsLost = false;
  };
  struct BySequence {
    bool operator()(std::uint32_t a, std::uint32_t b) const { return Precedes(a, b); }
  };
  using Position = std::list<Sent>::iterator;

  void track(Moment now);
  std::size_t arrive(std::uint32_t begin, std::uint32_t end, Moment now);
  void noteArrival(const Sent& sent, Moment now);
  void tolerateMore(Moment now);
  void measure(Moment::duration sample, Moment now);
  Moment lossDeadline(const Sent& sent) const;
  Moment probeDeadline() const;
  void detectLosses(Moment now);
  void beginRecovery(Position firstLost, Moment now);
  bool sendBurst(Moment now);
  void resend(Position sent, Moment now);
  bool fitsPeerWindow(const Sent& sent) const;

  ControlBlock& block_;
  Bbr bbr_;
  std::list<Sent> flying_;  // in the order of transmission
  std::list<Sent> lost_;  // waiting to be resent
  std::map<std::uint32_t, Position, BySequence> bySequence_;  // all of flying_ and lost_
  std::size_t flyingBytes_ = 0;
  bool waitsForPace_ = false;

  tcp_seg* newest_ = nullptr;  // the last segment tracked, while it is unacknowledged
  std::uint32_t newestEnd_ = 0;
  std::uint32_t highestEnd_ = 0;  // of all segments ever tracked
  std::uint64_t transmissions_ = 0;
  std::uint64_t latestArrived_ = 0;  // the highest Order that is known to have arrived
  Moment::duration latestTrip_{};  // of that one
  bool latestIsResent_ = false;  // so perhaps it was the original that arrived
  Moment::duration tolerance_{};  // how late a segment may be; 0 until one was
  Moment toleratedMoreAt_;
  Moment arrivedAt_;
  std::optional<std::uint32_t> recoveringUntil_;  // the sequence number whose ACK ends the recovery
  int duplicateAcks_ = 0;
  int probes_ = 0;  // since the last arrival

  bool isMeasured_ = false;
  Moment::duration roundTrip_{};  // smoothed
  Moment::duration deviation_{};
};

}  // namespace net::netstack
