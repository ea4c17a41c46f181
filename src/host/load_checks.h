// The job that publishes the machine's use of its processors and memory, in percent, as the events "cpu.high"
// and "memory.high". Each notifier compares them with its own threshold.
#pragma once

#include "base/threads/event_bus.h"
#include "host/machine.h"

namespace host {

class LoadChecks {
 public:
  LoadChecks(Machine machine, std::function<void(Event)> publish)
      : machine_(std::move(machine)), publish_(std::move(publish)) {}

  // Publishes what can be measured. The processors' use is the average since the previous call, so the first
  // publishes none. Call it from one thread at a time.
  void Run();

 private:
  const Machine machine_;
  const std::function<void(Event)> publish_;
  std::optional<CpuTimes> lastCpuTimes_;
};

}  // namespace host
