/*
 * Starts the core from what it served last and keeps it running until a signal comes or the
 * caller's condition is met. ServeUntil is the sole loop: it looks after the core, reads its
 * traffic counters and saves them, and the destructor stops the core and saves once more. The
 * hooks answer in place of the database, which can't be asked.
 */
#include "app/core_alone.h"

#include "base/logging/logger.h"
#include "core/watchdog.h"

namespace app {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenReadings = 5s;
constexpr auto betweenFiles = 1min;

core::XrayService::Hooks hooksWithoutDatabase() {
  return {.GetXrayConfig = []() -> Result<core::Config> { return Fail("there is no database"); },
          .RestartXrayOnClientDisable = []() -> Result<bool> { return false; }};
}

}  // namespace

Result<std::unique_ptr<CoreAlone>> CoreAlone::Start(const Environment& environment) {
  // Read is called only for its failure, which ends the start before a core is made.
  TRY(core::LastServed(environment).Read());
  std::unique_ptr<CoreAlone> core(new CoreAlone(environment));
  // It never has what is stored, so it is the core itself that tells whether it runs.
  if (const auto started = core->xray_.RestartXray(core::Force::Yes); !core->xray_.IsXrayRunning())
    return Wrap(started.error(), "start the core alone");
  return core;
}

CoreAlone::CoreAlone(const Environment& environment)
    : loader_(core::Loader::Create(environment)),
      xray_(environment, *loader_, hooksWithoutDatabase()),
      traffic_(xray_.Counters(), environment, [] { return Result<void>(); }) {}

CoreAlone::~CoreAlone() {
  std::ignore = xray_.StopXray();
  keepTraffic();
}

std::optional<Signals::Signal> CoreAlone::ServeUntil(Signals& signals, const std::function<bool()>& isOver) {
  core::CheckXrayRunningJob watchdog(xray_);
  // The first pass reads the counters at once; files follow a minute later, and only on a pass
  // that also reads.
  auto nextReading = std::chrono::steady_clock::now();
  auto nextFile = nextReading + betweenFiles;
  while (!isOver()) {
    if (const auto signal = signals.Wait(1s)) return signal;
    watchdog.Run();
    const auto now = std::chrono::steady_clock::now();
    if (now < nextReading) continue;
    nextReading = now + betweenReadings;
    std::ignore = xray_.ReadCounters();
    if (now < nextFile) continue;
    nextFile = now + betweenFiles;
    keepTraffic();
  }
  return std::nullopt;
}

void CoreAlone::keepTraffic() {
  if (const auto kept = traffic_.Keep(); !kept)
    logger::Error("what the clients use can't be kept: {}", kept.error().Text);
}

}  // namespace app
