#include "net/wireguard/replay_window.h"

#include <random>
#include <set>

#include <gtest/gtest.h>

namespace {

using net::wireguard::ReplayWindow;

TEST(WireguardReplayWindow, AgreesWithASetOfAllCounters) {
  constexpr std::int64_t reach = ReplayWindow::reach;
  constexpr std::int64_t steps[] = {1,  1,  1,      0,          -1,    -63,        -64,
                                    63, 64, -reach, -reach - 1, reach, reach + 64, 3 * reach};
  std::mt19937 random(1);
  ReplayWindow window;
  std::set<std::int64_t> seen;
  std::int64_t highest = 0;
  for (int i = 0; i < 100'000; ++i) {
    const std::int64_t step =
        i % 2 ? steps[random() % std::size(steps)] : -std::int64_t(random() % (reach + 99));
    const std::int64_t counter = std::max<std::int64_t>(highest + step, 0);
    highest = std::max(highest, counter);
    ASSERT_EQ(window.Accept(counter), highest - counter <= reach && seen.insert(counter).second) << i;
  }
}

}  // namespace
