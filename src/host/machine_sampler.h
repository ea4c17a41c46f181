// The machine's part of a status. Rates and the use of the processors count from the sample before, so they
// are zero in the first.
//
// For one thread at a time. A figure that can't be read stays zero, with a warning.
#pragma once

#include <future>

#include "host/status.h"

namespace host {

class MachineSampler {
 public:
  using Moment = std::chrono::steady_clock::time_point;

  explicit MachineSampler(Machine machine) : machine_(std::move(machine)) {}

  Status Sample(Moment now);

 private:
  Result<double> sampleCPUUtilization();
  void refreshCpuInfo(Moment now);
  void sampleDisks(Status& status, double seconds);
  void sampleNetwork(Status& status, double seconds);

  const Machine machine_;

  Moment lastSample_;
  std::optional<CpuTimes> lastCpuTimes_;
  std::optional<DiskCounters> lastDisks_;
  std::optional<NetCounters> lastNetwork_;
  double smoothedCpu_ = 0;

  CpuInfo cpuInfo_;
  std::optional<Moment> lastCpuInfoAttempt_;
  std::future<Result<CpuInfo>> cpuInfoQuery_;  // while one runs; waited for at the end
};

}  // namespace host
