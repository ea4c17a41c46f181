/*
 * Watches the proxy that carries the panel's requests, and restarts the core through the hooks
 * when it stays silent. Run sleeps for as long as Check tells it, so Check alone sets the pace.
 * The counters last from one check to the next: failures_ leads to a restart, restarts_ lengthens
 * the pause after it, and an answer clears both.
 */
#include "host/tunnel_monitor.h"

#include "base/logging/logger.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds betweenChecks = 60s;
constexpr int enoughFailures = 3;
constexpr std::chrono::seconds firstPause = 5min;
constexpr std::chrono::seconds longestProbePause = 1h;

}  // namespace

void TunnelMonitor::Run(const Context& context) {
  while (context.Sleep(Check(context))) {
  }
}

std::chrono::seconds TunnelMonitor::Check(const Context& context) {
  if (!hooks_.CoreRuns()) return betweenChecks;  // a restart would start what the operator stopped
  const std::string proxy = hooks_.Proxy();
  if (proxy.empty()) {
    // The flag is never cleared, so this is logged once per monitor and not every minute.
    if (!std::exchange(toldOfNoTunnel_, true))
      logger::Warning(
          "tunnel monitor: the panel's requests go through no outbound, so there is nothing to watch");
    return betweenChecks;
  }
  if (answers(context, proxy)) {
    failures_ = restarts_ = 0;
    return betweenChecks;
  }
  // The context is asked first, because a request broken off by the panel's own end says nothing
  // about the tunnel and must not count.
  if (context.Ended() || ++failures_ < enoughFailures) return betweenChecks;
  return restart();
}

bool TunnelMonitor::answers(const Context& context, const std::string& proxy) {
  // Only the arrival of a response matters, so no redirect is followed, and a body beyond 64 KiB
  // is cut instead of making the request fail.
  const auto answer = client_.Send(context, {.Url = hooks_.Page(),
                                             .Proxy = proxy,
                                             .Redirects = 0,
                                             .Time = 10s,
                                             .BodyLimit = 64 << 10,
                                             .LongBody = net::Request::IsCut});
  if (!answer) logger::Debug("tunnel monitor: {}", answer.error().Text);
  return answer.has_value();
}

std::chrono::seconds TunnelMonitor::restart() {
  failures_ = 0;
  logger::Warning("tunnel monitor: no answer {} times in a row, restarting the core", enoughFailures);
  if (const auto done = hooks_.RestartCore(); !done) logger::Error("tunnel monitor: {}", done.error().Text);
  // The pauses are 5, 10, 20 and 40 minutes, and then an hour instead of 80 minutes. The exponent
  // stops at 8, so that the shift can't overflow however long the tunnel is dead. A restart that
  // failed counts, too.
  return std::min(firstPause * (1 << std::min(restarts_++, 8)), longestProbePause);
}

}  // namespace host
