// The congestion control of one connection, by BBR: it measures the path's bandwidth and its minimum round
// trip, and sends as these allow. Losses hardly slow it down: on radio links, few of them mean a full queue.
//
// All sizes are in bytes.
#pragma once

#include <array>
#include <optional>

#include "net/io/loop.h"

namespace net::netstack {

class Bbr {
 public:
  // How things stood when a segment was sent. The sender keeps it until the segment is delivered.
  struct SendState {
    Moment SentAt;
    std::uint64_t Delivered = 0;  // by then, in all
    Moment DeliveredAt;  // when the last of that was
    Moment FirstSentAt;  // when the last of that was sent
    bool IsApplicationLimited = false;  // the path could have carried more than there was to send
  };

  // `roundTrip` is a first guess.
  void Start(std::size_t segmentSize, Moment::duration roundTrip);

  // To be called for each segment that is sent, with what was in flight before.
  SendState NoteSent(std::size_t size, std::size_t inFlight, Moment now);

  // To be called for each segment that was delivered, then Update once for all that one ACK has reported.
  void NoteDelivered(const SendState& sent, std::size_t size, Moment now);
  void Update(std::size_t inFlight, Moment now);

  // To be called with the round trip of a segment that was sent once.
  void MeasureRoundTrip(Moment::duration roundTrip, Moment now);

  void NoteLost(std::size_t size);

  // Starts again from one segment, after a retransmission timeout. The path may be another one now.
  void Restart(Moment now);

  // Tells that the path could carry more than there is to send.
  void NoteApplicationLimited(std::size_t inFlight) { applicationLimitedUntil_ = delivered_ + inFlight; }

  // How much may be in flight.
  std::size_t CongestionWindow() const;

  // How much may be sent at once from NextSendAt on. What was sent late is made up for, unless Rest was
  // called.
  std::size_t SendQuantum() const;
  Moment NextSendAt() const { return nextSendAt_; }

  // Tells that until now something else than the pace has kept the sender from sending.
  void Rest(Moment now) { nextSendAt_ = std::max(nextSendAt_, now); }

  // Of the last seconds.
  Moment::duration MinRoundTrip() const { return minRoundTrip_; }

 private:
  enum class Phase { Startup, Drain, ProbeBandwidth };

  double bandwidth() const { return *std::ranges::max_element(bandwidths_); }
  double pacingGain() const;
  std::size_t targetInFlight(double gain) const;
  bool addBandwidth(const SendState& sent, bool isNewRound, Moment now);
  void checkFullPipe(std::size_t arrived, std::size_t lost);
  void choosePhase(std::size_t inFlight, Moment now);
  void resizeWindow(std::size_t arrived);

  std::size_t segment_ = 0;
  std::size_t congestionWindow_ = 0;
  double pacingRate_ = 0;  // bytes a second
  Moment nextSendAt_;

  std::uint64_t delivered_ = 0;
  Moment deliveredAt_;
  Moment firstSentAt_;
  std::optional<SendState> latest_;  // of what was delivered since the last Update
  std::uint64_t updated_ = 0;  // delivered_ at the last Update
  std::uint64_t nextRoundDelivered_ = 0;  // a round ends when what is sent from here on is delivered
  std::size_t lostInRound_ = 0;
  std::uint64_t applicationLimitedUntil_ = 0;  // a segment sent at this point still follows a pause

  std::array<double, 10> bandwidths_{};  // the highest of each of the last round trips
  std::size_t round_ = 0;  // its place in bandwidths_
  Moment::duration minRoundTrip_{};
  Moment minRoundTripAt_;
  Moment probesRoundTripUntil_;  // little is sent, so that queues drain and the round trip can be measured

  Phase phase_ = Phase::Startup;
  double fullBandwidth_ = 0;  // the highest when it last grew much
  int fullBandwidthRounds_ = 0;  // since then
  std::size_t cycleIndex_ = 0;  // in the cycle of pacing gains
  Moment cycledAt_;
  bool hasLost_ = false;  // since then
};

}  // namespace net::netstack
