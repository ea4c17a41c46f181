// The sending half of an established connection: what is written and not acknowledged, congestion control,
// and recovery from loss.
//
// A segment counts as lost once segments that were sent after it have arrived, which also finds a lost
// retransmission; and a probe finds losses at the end of a burst (after RFC 8985). How late a segment may be
// is learnt from those that were thought lost and arrived after all. The timeout is the last resort.
#pragma once

#include <cassert>

#include "net/netstack/tcp/bbr.h"
#include "net/netstack/tcp/transmitter.h"

namespace net::netstack {

class Sender {
 public:
  // The most bytes that are kept until the peer acknowledges them.
  static constexpr std::size_t LargestBacklog = 8 << 20;

  explicit Sender(Transmitter& transmitter) : out_(transmitter) {}

  // To be called when the handshake has ended, with the time that it took. The first byte has the number
  // `Sequence` of the transmitter, and the peer has room for `window` bytes. It may hold back an ACK for
  // `ackDelay`.
  void Start(const Terms& peer, std::size_t window, Moment::duration handshake, Moment::duration ackDelay);

  // Whether a segment with this acknowledgement can belong to the connection.
  bool IsNear(std::uint32_t acknowledged) const;

  // Returns whether the peer has acknowledged anything new.
  bool Input(const Segment& segment, Moment now);

  // `bytes` must fit into LargestBacklog.
  void Write(std::string_view bytes) {
    assert(buffer_.Size() + bytes.size() <= LargestBacklog);
    buffer_.Append(bytes);
  }

  // A FIN follows what is written.
  void Close() { closes_ = true; }

  // Sends what is lost and then what is new, as far as the windows allow.
  void Output(Moment now);

  // When Output must be called although nothing has arrived; Moment::max() if never.
  Moment Deadline() const;

  // Whether the peer has been silent for too long.
  bool HasGivenUp(Moment now) const;

  // Frees the memory, once the connection has ended.
  void Clear();

  std::size_t Unsent() const { return buffer_.End() - std::min(next_, buffer_.End()); }
  std::size_t Undelivered() const { return buffer_.Size(); }
  bool HasSentAll() const { return next_ == end(); }

  // Whether all has been acknowledged, so that there is nothing to do until the next Write or Close.
  bool IsIdle() const { return acknowledged_ == end(); }

  // Whether the FIN has been acknowledged.
  bool IsFinished() const { return closes_ && acknowledged_ == end(); }

  // Whether the segment that begins with this number was sent and is not acknowledged.
  bool HasSent(std::uint32_t sequence) const {
    return sequence - sequenceOf(acknowledged_) < next_ - acknowledged_;
  }

  std::size_t Memory() const { return buffer_.Memory() + sent_.Memory(); }
  std::size_t SegmentSize() const { return segmentSize_; }
  Moment::duration SmoothedRoundTrip() const { return smoothedRoundTrip_; }

  // The congestion window in bytes.
  std::size_t CongestionWindow() const { return bbr_.CongestionWindow(); }

 private:
  static constexpr int mostTimeouts = 12;

  using Number = std::uint64_t;  // of a segment in sent_
  static constexpr Number none = -1;

  enum class State : std::uint8_t { InFlight, Lost, Delivered };

  struct Sent {
    std::uint64_t Begin = 0;  // an offset
    std::uint64_t End = 0;
    std::uint64_t Order = 0;  // counts transmissions
    Bbr::SendState SendState;
    Number Previous = none;  // in its chain
    Number Next = none;
    netstack::Sender::State State = netstack::Sender::State::InFlight;
    bool IsResent = false;
    bool EndsAlone = true;  // no other transmission has ended there
    std::uint32_t DeliveredRun = 1;  // how many were delivered from this one on, at least

    std::size_t Size() const { return End - Begin; }
  };

  // Some of the segments, in an order of their own.
  struct Chain {
    Number First = none;
    Number Last = none;

    bool IsEmpty() const { return First == none; }
  };

  std::uint64_t end() const { return buffer_.End() + closes_; }
  std::uint32_t sequenceOf(std::uint64_t offset) const { return first_ + static_cast<std::uint32_t>(offset); }

  Chain& chainOf(State state) { return state == State::InFlight ? inFlight_ : lost_; }
  void append(Number number, State state);
  void remove(Number number);

  std::size_t acknowledge(std::uint64_t until, Moment now);
  std::size_t acknowledgeSelectively(std::uint64_t begin, std::uint64_t end, Moment now);
  std::size_t deliver(Number number, std::uint64_t end, Moment now);
  void updateWindow(const Segment& segment, bool isNew);
  void announceSequence();
  void widenReorderingWindow(Moment now);
  void measure(Moment::duration sample, Moment now);
  Moment lossDeadline(const Sent& sent) const;
  Moment probeDeadline() const;
  void detectLosses(Moment now);
  void beginRecovery(Number firstLost, Moment now);
  bool sendBurst(Moment now);
  bool sendNext(std::size_t most, Moment now);
  std::size_t shifted(std::size_t size);
  void resend(Number number, Moment now);
  void depart(Number number, Moment now);
  void forgetSent();
  bool fitsPeerWindow(const Sent& sent) const { return std::min(sent.End, buffer_.End()) <= windowEnd_; }

  bool isBlocked() const;
  void noteWait(Moment now);
  Moment timeoutDeadline() const;
  void expire(Moment now);

  Transmitter& out_;
  SendBuffer buffer_;
  bool closes_ = false;
  std::uint32_t first_ = 0;  // the sequence number of offset 0
  std::size_t segmentSize_ = 0;
  std::uint8_t windowShift_ = 0;
  bool hasSack_ = false;

  // The FIN has the offset after the last byte.
  std::uint64_t acknowledged_ = 0;
  std::uint64_t next_ = 0;  // the first that is yet to be sent
  std::uint64_t highest_ = 0;  // of what was ever sent
  bool repeats_ = false;  // the next segment may end where an earlier one did
  std::uint64_t windowEnd_ = 0;  // up to where the peer has room
  std::uint32_t windowSequence_ = 0;  // of the segment that told so

  Bbr bbr_;
  NumberedQueue<Sent> sent_;  // by offset, from the first that is not acknowledged
  Chain inFlight_;  // in the order of transmission
  Chain lost_;  // waiting to be resent
  std::size_t bytesInFlight_ = 0;
  bool waitsForPace_ = false;

  std::uint64_t transmissions_ = 0;
  std::uint64_t latestDelivered_ = 0;  // the highest Order of those that were
  Moment::duration latestRoundTrip_{};  // of that one
  bool latestIsResent_ = false;  // so perhaps it was the original
  Moment::duration reorderingWindow_{};  // how late a segment may be; 0 until one was
  Moment widenedAt_;  // that window
  Moment deliveredAt_;
  std::optional<std::uint64_t> recoveringUntil_;  // the offset whose ACK ends the recovery
  int duplicateAcks_ = 0;
  int probes_ = 0;  // for losses at the tail, since something was delivered

  Moment waitsSince_ = Moment::max();  // for an answer; max() while none is due
  int timeouts_ = 0;  // since the round trip was measured or a closed window has opened
  int unanswered_ = 0;  // timeouts since the last progress
  Moment silentSince_;  // the first of them
  Moment awakeSince_;  // a timeout passed unnoticed before, as the process stood still

  bool isMeasured_ = false;
  Moment::duration smoothedRoundTrip_{};
  Moment::duration roundTripVariation_{};
  Moment::duration ackDelay_{};
  std::optional<Moment::duration> sample_;  // the last since the round trip was measured
};

}  // namespace net::netstack
