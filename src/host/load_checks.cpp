/*
 * Measures processors and memory once per call and publishes what it gets.
 */
#include "host/load_checks.h"

#include "model/events.h"

namespace host {

void LoadChecks::Run() {
  const auto publish = [this](const char* type, double percent) {
    publish_({.Type = type, .Data = SystemMetricData{.Percent = percent}});
  };
  if (const auto times = machine_.GetCpuTimes()) {
    // On the first call both values are the same, so no time lies between them. After a failed
    // reading the older value stays, and the next average covers the longer span.
    const CpuTimes before = std::exchange(lastCpuTimes_, *times).value_or(*times);
    if (const auto percent = BusyPercent(before, *times)) publish("cpu.high", *percent);
  }
  if (const auto memory = machine_.GetMemory()) publish("memory.high", PercentOf(*memory));
}

}  // namespace host
