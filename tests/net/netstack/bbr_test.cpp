#include "net/netstack/tcp/bbr.h"

#include <gtest/gtest.h>

namespace net::netstack {
namespace {

using namespace std::chrono_literals;

// They tell nothing of what the path carries.
TEST(BbrTest, SmallAnswersBetweenPausesDoNotSlowDownALargeOne) {
  constexpr std::size_t segment = 1400, answer = 300;
  constexpr auto trip = 50ms;
  Bbr bbr;
  bbr.Start(segment, trip);
  const std::size_t window = bbr.CongestionWindow(), burst = bbr.SendQuantum();
  Moment now = Moment() + 1h;
  for (int i = 0; i < 30; ++i) {
    const Bbr::SendState sendState = bbr.NoteSent(answer, 0, now);
    bbr.NoteApplicationLimited(answer);
    now += trip;
    bbr.NoteDelivered(sendState, answer, now);
    bbr.MeasureRoundTrip(trip, now);
    bbr.Update(0, now);
  }
  EXPECT_GE(bbr.CongestionWindow(), window);
  EXPECT_GE(bbr.SendQuantum(), burst);
}

}  // namespace
}  // namespace net::netstack
