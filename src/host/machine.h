// What Linux tells about the machine and about this process. Each call reads anew; any thread may use it.
#pragma once

#include <cstdint>

#include "base/fields.h"

namespace host {

// Bytes in use, of so many.
struct Usage {
  std::int64_t Current = 0;
  std::int64_t Total = 0;

  static std::span<const Field> Fields();
};

// Bytes since boot, or in a second.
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

struct CpuInfo {
  std::int64_t Cores = 0;  // physical ones
  double SpeedMhz = 0;  // of the first; 0 where the machine doesn't tell
};

struct OwnProcess {
  std::int64_t Threads = 1;
  std::int64_t Resident = 0;  // bytes
};

class Machine {
 public:
  explicit Machine(std::string proc = "/proc") : proc_(std::move(proc)) {}

  Result<CpuTimes> GetCpuTimes() const;
  Result<CpuInfo> GetCpuInfo() const;  // slow on some machines, as it wakes every processor
  std::int64_t LogicalProcessors() const;  // that this process may use
  Result<std::vector<double>> GetLoads() const;  // over 1, 5 and 15 minutes
  Result<std::int64_t> GetUptime() const;  // seconds

  Result<Usage> GetMemory() const;
  Result<Usage> GetSwap() const;

  Result<Usage> GetDiskUsage() const;  // of the file system that holds "/"
  Result<DiskCounters> GetDiskCounters() const;  // each byte once: no partitions, no devices made of others

  Result<NetCounters> GetNetCounters() const;  // without loopback, bridges and tunnels
  Result<std::int64_t> GetTCPCount() const;
  Result<std::int64_t> GetUDPCount() const;

  OwnProcess GetOwnProcess() const;

 private:
  Result<std::string> read(const char* name) const;
  Result<std::int64_t> countSockets(const std::string& protocol) const;

  const std::string proc_;
};

}  // namespace host
