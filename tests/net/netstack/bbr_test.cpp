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
  const std::size_t window = bbr.Window(), burst = bbr.Burst();
  Moment now = Moment() + 1h;
  for (int i = 0; i < 30; ++i) {
    const Bbr::Departure departure = bbr.Depart(answer, 0, now);
    bbr.NoteSpare(answer);
    now += trip;
    bbr.Arrive(departure, answer, now);
    bbr.Measure(trip, now);
    bbr.Update(0, now);
  }
  EXPECT_GE(bbr.Window(), window);
  EXPECT_GE(bbr.Burst(), burst);
}

}  // namespace
}  // namespace net::netstack
