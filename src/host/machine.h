// Reads statistics of the machine and of this process from Linux. Nothing is cached. Thread-safe.
#pragma once

#include <cstdint>

#include "base/json/fields.h"

namespace host {

// Used and total bytes.
struct Usage {
  std::int64_t Current = 0;
  std::int64_t Total = 0;

  static std::span<const Field> Fields();
};

// Returns 0 if the total is 0.
double PercentOf(const Usage& usage);

// Bytes since boot, or bytes per second in Status::DiskIO.
struct DiskCounters {
  std::int64_t Read = 0;
  std::int64_t Write = 0;

  static std::span<const Field> Fields();
};

// Bytes and packets since boot.
struct NetCounters {
  std::int64_t Sent = 0;
  std::int64_t Recv = 0;
  std::int64_t PktSent = 0;
  std::int64_t PktRecv = 0;

  static std::span<const Field> Fields();
};

// Ticks of all processors since boot.
struct CpuTimes {
  std::int64_t Busy = 0;
  std::int64_t Idle = 0;
};

// Returns how busy the processors were between two readings, from 0 to 100, or nullopt if no time passed.
std::optional<double> BusyPercent(const CpuTimes& before, const CpuTimes& after);

struct CpuInfo {
  std::int64_t Cores = 0;  // physical ones
  double SpeedMhz = 0;  // of the first processor; 0 if unknown
};

struct OwnProcess {
  std::int64_t Threads = 1;
  std::int64_t Resident = 0;  // bytes
};

class Machine {
 public:
  explicit Machine(std::string proc = "/proc") : proc_(std::move(proc)) {}

  Result<CpuTimes> GetCpuTimes() const;

  // Slow on some machines, because it wakes every processor.
  Result<CpuInfo> GetCpuInfo() const;

  // Returns how many logical processors this process may use.
  std::int64_t LogicalProcessors() const;

  // Returns the load averages over 1, 5 and 15 minutes.
  Result<std::vector<double>> GetLoads() const;

  // Returns the seconds since boot.
  Result<std::int64_t> GetUptime() const;

  Result<Usage> GetMemory() const;
  Result<Usage> GetSwap() const;

  // Returns the usage of the root file system.
  Result<Usage> GetDiskUsage() const;

  // Sums the physical disks. Partitions and virtual devices are skipped, so that no byte counts twice.
  Result<DiskCounters> GetDiskCounters() const;

  // Sums the interfaces, except loopback, network bridges and tunnels.
  Result<NetCounters> GetNetCounters() const;

  Result<std::int64_t> GetTCPCount() const;
  Result<std::int64_t> GetUDPCount() const;

  OwnProcess GetOwnProcess() const;

 private:
  Result<std::string> read(const char* name) const;
  Result<std::int64_t> countSockets(const std::string& protocol) const;

  const std::string proc_;
};

}  // namespace host
