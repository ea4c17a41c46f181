// The jobs that publish the machine's use of its processors and memory, in percent, as the events "cpu.high"
// and "memory.high". Each notifier compares them with its own threshold.
//
// Nothing is measured while nobody wants the event. Failures are ignored.
#pragma once

#include "base/threads/event_bus.h"
#include "host/machine.h"

namespace host {

class LoadChecks {
 public:
  struct Hooks {
    std::function<bool(const std::string& type)> IsWanted;  // whether a notifier reports such events
    std::function<void(Event)> Publish;
  };
  LoadChecks(Machine machine, Hooks hooks) : machine_(std::move(machine)), hooks_(std::move(hooks)) {}

  // Publishes the average since the previous call, so the first publishes nothing. Call it from one thread at
  // a time.
  void CheckCpu();

  void CheckMem() const;

 private:
  const Machine machine_;
  const Hooks hooks_;
  std::optional<CpuTimes> lastCpuTimes_;
};

}  // namespace host
