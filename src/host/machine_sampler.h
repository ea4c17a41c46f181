// Samples the machine's part of a Status. Rates and CPU usage are measured since the previous sample, so they
// are zero in the first. In a container, CPU, memory, swap and uptime are the container's.
//
// Not thread-safe. A value that can't be read stays zero, and a warning is logged.
#pragma once

#include <future>

#include "host/container.h"
#include "host/status.h"

namespace host {

class MachineSampler {
 public:
  using Moment = std::chrono::steady_clock::time_point;

  MachineSampler(Machine machine, ContainerReader container)
      : machine_(std::move(machine)), container_(std::move(container)) {}

  Status Sample(Moment now);

 private:
  Result<double> sampleCPUUtilization();
  double smoothCpu(std::optional<double> percent);
  void sampleContainer(Status& status, const ContainerStats& stats, double seconds);
  void refreshCpuInfo(Moment now);
  void sampleDisks(Status& status, double seconds);
  void sampleNetwork(Status& status, double seconds);

  const Machine machine_;
  const ContainerReader container_;

  Moment lastSample_;
  std::optional<CpuTimes> lastCpuTimes_;
  std::optional<std::chrono::microseconds> lastContainerCpu_;
  std::optional<DiskCounters> lastDisks_;
  std::optional<NetCounters> lastNetwork_;
  double smoothedCpu_ = 0;

  CpuInfo cpuInfo_;
  std::optional<Moment> lastCpuInfoAttempt_;
  std::future<Result<CpuInfo>> cpuInfoQuery_;  // valid while a query is pending; the destructor waits
};

}  // namespace host
