// The congestion control of one connection, by BBR: it measures how much the path carries and how long a trip
// takes, and sends at that pace. Losses hardly slow it down: on radio links, few of them mean a full queue.
//
// All sizes are in bytes.
#pragma once

#include <array>
#include <optional>

#include "net/io/loop.h"

namespace net::netstack {

class Bbr {
 public:
  // How things stood when a segment was sent. The sender keeps it until the segment arrives.
  struct Departure {
    Moment At;
    std::uint64_t Delivered = 0;  // by then, in all
    Moment DeliveredAt;  // when the last of that arrived
    Moment DeliveredSentAt;  // when the last of that was sent
    bool IsSpare = false;  // the path could have carried more than there was to send
  };

  // `trip` is a first guess.
  void Start(std::size_t segmentSize, Moment::duration trip);

  // To be called for each segment that is sent, with what was under way before.
  Departure Depart(std::size_t size, std::size_t flying, Moment now);

  // To be called for each segment that has arrived, then Update once for all that one ACK has reported.
  void Arrive(const Departure& sent, std::size_t size, Moment now);
  void Update(std::size_t flying, Moment now);

  // To be called with the trip of a segment that was sent once.
  void Measure(Moment::duration trip, Moment now);

  void Lose(std::size_t size);

  // Starts again from one segment, after a retransmission timeout. The path may be another one now.
  void Restart(Moment now);

  // Tells that the path could carry more than there is to send.
  void NoteSpare(std::size_t flying) { spareUntil_ = delivered_ + flying; }

  // How much may be under way.
  std::size_t Window() const;

  // How much may be sent at once from NextAt on. What was sent late is made up for, unless Rest was called.
  std::size_t Burst() const;
  Moment NextAt() const { return nextAt_; }

  // Tells that until now something else than the pace has kept the sender from sending.
  void Rest(Moment now) { nextAt_ = std::max(nextAt_, now); }

  // Within the last seconds.
  Moment::duration ShortestTrip() const { return shortestTrip_; }

 private:
  enum class Phase { Startup, Drain, Cruise };

  double rate() const { return *std::ranges::max_element(rates_); }
  double gain() const;
  std::size_t needed(double gain) const;
  bool addRate(const Departure& sent, bool isNewRound, Moment now);
  void noticeFullPath(std::size_t arrived, std::size_t lost);
  void choosePhase(std::size_t flying, Moment now);
  void resize(std::size_t arrived);

  std::size_t segment_ = 0;
  std::size_t window_ = 0;
  double pace_ = 0;  // bytes a second
  Moment nextAt_;

  std::uint64_t delivered_ = 0;
  Moment deliveredAt_;
  Moment deliveredSentAt_;
  std::optional<Departure> latest_;  // of what has arrived since the last Update
  std::uint64_t updated_ = 0;  // delivered_ at the last Update
  std::uint64_t roundEnd_ = 0;  // a round trip ends when what is sent from here on arrives
  std::size_t lostInRound_ = 0;
  std::uint64_t spareUntil_ = 0;  // a segment sent at this point still follows a pause

  std::array<double, 10> rates_{};  // the highest of each of the last round trips
  std::size_t round_ = 0;  // its place in rates_
  Moment::duration shortestTrip_{};
  Moment shortestAt_;
  Moment quietUntil_;  // little is sent, so that queues drain and the trip can be measured

  Phase phase_ = Phase::Startup;
  double fullRate_ = 0;  // the highest when it last grew much
  int steadyRounds_ = 0;  // since then
  std::size_t step_ = 0;  // of the cruise
  Moment stepAt_;
  bool hasLost_ = false;  // in this step
};

}  // namespace net::netstack
