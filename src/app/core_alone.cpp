#include "app/core_alone.h"

#include "base/files.h"
#include "base/logger.h"
#include "core/program/executable.h"
#include "core/program/process.h"

namespace app {

Result<Signals::Signal> RunCoreAlone(const Environment& environment, Signals& signals) {
  constexpr std::chrono::seconds betweenLooks(5);
  const auto config = TRY(FromJson<core::Config>(TRY(ReadFile(core::GetConfigPath(environment)))));
  logger::Error("Until then the core serves the clients that it had, and no quota or expiry ends any access");
  core::Process core(environment, config);
  for (;;) {
    if (!core.IsRunning()) std::ignore = core.Start();  // it logs why it can't
    if (const auto signal = signals.Wait(betweenLooks)) return *signal;
  }
}

}  // namespace app
