#include "host/load_checks.h"

#include "model/events.h"

namespace host {
namespace {

constexpr const char* cpuHigh = "cpu.high";
constexpr const char* memoryHigh = "memory.high";

}  // namespace

void LoadChecks::CheckCpu() {
  const auto before = std::exchange(lastCpuTimes_, std::nullopt);
  if (!hooks_.IsWanted(cpuHigh)) return;
  const auto times = machine_.GetCpuTimes();
  if (!times) return;
  lastCpuTimes_ = *times;
  if (const auto percent = BusyPercent(before.value_or(*times), *times))
    hooks_.Publish({.Type = cpuHigh, .Data = SystemMetricData{.Percent = *percent}});
}

void LoadChecks::CheckMem() const {
  if (!hooks_.IsWanted(memoryHigh)) return;
  if (const auto memory = machine_.GetMemory())
    hooks_.Publish({.Type = memoryHigh, .Data = SystemMetricData{.Percent = PercentOf(*memory)}});
}

}  // namespace host
