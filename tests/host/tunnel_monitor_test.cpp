/*
 * Drives the monitor by hand against a loopback server that answers 503 or gives no answer. The
 * page, the proxy address and the state of the core reach the monitor through callbacks, so the
 * test steers it by changing local variables. Each check returns the wait before the next one.
 */
#include "host/tunnel_monitor.h"

#include <gtest/gtest.h>

#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

TEST(TunnelMonitor, RestartsTheCoreEverLessOftenWhileNothingAnswers) {
  std::atomic<bool> alive = true;
  test::SmallServer proxy([&](test::Peer& peer) {
    while (peer.ReadRequest() && alive) peer.Write(test::HttpAnswer("", "503 Busy"));
  });
  const std::string address = fmt::format("http://127.0.0.1:{}", proxy.Port());
  std::string current;
  bool runs = false;
  int restarts = 0;
  const net::HttpClient client;
  host::TunnelMonitor monitor(client, {.Page = [] { return "http://page.invalid/"; },
                                       .Proxy = [&] { return current; },
                                       .CoreRuns = [&] { return runs; },
                                       .RestartCore = [&]() -> Result<void> {
                                         ++restarts;
                                         return {};
                                       }});
  const auto check = [&] { return monitor.Check({}); };

  alive = false;
  for (int i = 0; i < 4; ++i) EXPECT_EQ(check(), 60s);  // the core doesn't run
  runs = true;
  for (int i = 0; i < 4; ++i) EXPECT_EQ(check(), 60s);  // no tunnel
  current = address;
  // Two failed checks keep the usual wait. The third restarts the core and returns a pause, which
  // doubles from 5 to 40 minutes and then stays at 60.
  for (const auto pause : {5min, 10min, 20min, 40min, 60min, 60min}) {
    EXPECT_EQ(check(), 60s);
    EXPECT_EQ(check(), 60s);
    EXPECT_EQ(check(), pause);
  }
  EXPECT_EQ(restarts, 6);

  // Even a 503 counts as an answer. It ends the row of failures, so the next restart is followed
  // by 5 minutes again.
  alive = true;
  EXPECT_EQ(check(), 60s);
  alive = false;
  EXPECT_EQ(check(), 60s);
  EXPECT_EQ(check(), 60s);
  EXPECT_EQ(check(), 5min);
}

}  // namespace
