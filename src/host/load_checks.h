// The jobs that publish the machine's use of its processors and memory, in percent, as the events "cpu.high"
// and "memory.high". Each notifier compares them with its own threshold.
//
// Nothing is measured while no enabled notifier wants the event. Failures are ignored.
#pragma once

#include "base/event_bus.h"
#include "host/machine.h"
#include "store/panel/settings.h"

namespace host {

class LoadChecks {
 public:
  LoadChecks(const store::Settings& settings, Machine machine, std::function<void(Event)> publish)
      : settings_(settings), machine_(std::move(machine)), publish_(std::move(publish)) {}

  // Publishes the average since the previous call, so the first publishes nothing. Call it from one thread at
  // a time.
  void CheckCpu();

  void CheckMem() const;

 private:
  // `metric` ends the keys of the thresholds, as in "tgCpu".
  bool isWanted(const std::string& event, const std::string& metric) const;

  const store::Settings& settings_;
  const Machine machine_;
  const std::function<void(Event)> publish_;
  std::optional<CpuTimes> lastCpuTimes_;
};

}  // namespace host
