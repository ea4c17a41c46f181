/*
 * Fills a Status with the machine's figures and, in a container, lays the container's over them.
 * Each sample swaps its counters into the members of the previous one and turns the differences
 * into rates, so a failed reading costs the rate of the next sample too. The processor's
 * description is fetched on another thread, since that can be slow, and is kept once its speed is
 * known. Failed readings become warnings and zeros, so Sample itself has no error to return.
 */
#include "host/machine_sampler.h"

#include <cmath>

#include "base/logging/logger.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr double weightOfNewest = 0.3;
constexpr auto cpuInfoPatience = 1500ms;
constexpr auto betweenCpuInfoQueries = 300s;

template <class T>
std::optional<T> orWarn(Result<T> read, std::string_view what) {
  if (logger::WarnIfFailed(read, "get {} failed", what)) return std::nullopt;
  return *std::move(read);
}

template <class T>
T orZero(Result<T> read, std::string_view what) {
  return orWarn(std::move(read), what).value_or(T());
}

// A sum falls when a device goes away.
std::int64_t rate(std::int64_t before, std::int64_t now, double seconds) {
  // From 1000 to 5000 in 2 seconds gives 2000 per second. A fall gives 0 instead of a negative
  // rate.
  return seconds > 0 && now >= before ? static_cast<std::int64_t>(static_cast<double>(now - before) / seconds)
                                      : 0;
}

}  // namespace

Status MachineSampler::Sample(Moment now) {
  // In the first sample this spans the time since the clock's epoch. No rate uses it, because
  // there are no earlier counters yet.
  const double seconds = std::chrono::duration<double>(now - std::exchange(lastSample_, now)).count();
  Status status;
  const std::optional<ContainerStats> container = container_.Read();
  // In a container sampleContainer measures the CPU instead. Only one of them may run per sample,
  // as both feed smoothedCpu_.
  if (!container) status.Cpu = orZero(sampleCPUUtilization(), "cpu percent");
  refreshCpuInfo(now);
  status.CpuCores = cpuInfo_.Cores;
  status.CpuSpeedMhz = cpuInfo_.SpeedMhz;
  status.LogicalPro = machine_.LogicalProcessors();
  status.Uptime = orZero(machine_.GetUptime(), "uptime");
  status.Mem = orZero(machine_.GetMemory(), "virtual memory");
  status.Swap = orZero(machine_.GetSwap(), "swap memory");
  // Must follow the machine's processors, memory and swap, which it takes as upper limits.
  if (container) sampleContainer(status, *container, seconds);
  sampleDisks(status, seconds);
  status.Loads = orZero(machine_.GetLoads(), "load avg");
  sampleNetwork(status, seconds);
  const OwnProcess own = machine_.GetOwnProcess();
  status.AppStats = {.Threads = own.Threads, .Mem = own.Resident};
  return status;
}

Result<double> MachineSampler::sampleCPUUtilization() {
  const CpuTimes times = TRY(machine_.GetCpuTimes());
  // The first reading is compared with itself, so no time has passed and BusyPercent returns
  // nullopt.
  return smoothCpu(BusyPercent(std::exchange(lastCpuTimes_, times).value_or(times), times));
}

double MachineSampler::smoothCpu(std::optional<double> percent) {
  // A reading of 60 after a smoothed 20 gives 0.3 * 60 + 0.7 * 20 = 32. A smoothed 0 counts as no
  // value yet, so the next reading is taken whole. Without a reading, the old value stays.
  if (percent)
    smoothedCpu_ =
        smoothedCpu_ == 0 ? *percent : weightOfNewest * *percent + (1 - weightOfNewest) * smoothedCpu_;
  return smoothedCpu_;
}

// Replaces the machine's figures in `status`. A container can't use more than the machine has.
void MachineSampler::sampleContainer(Status& status, const ContainerStats& stats, double seconds) {
  status.ResourceScope = stats.Scope;
  const auto usable = static_cast<double>(status.LogicalPro);
  // With 1.5 processors allowed on a machine of 4, LogicalPro becomes 2, but usage is measured
  // against 1.5: 0.75 busy seconds in 1 second are 50 percent.
  const double processors = std::min(stats.CPUs.value_or(usable), usable);
  status.LogicalPro = std::llround(std::ceil(processors));
  // The exchange runs even if this reading is missing, so a percentage needs two consecutive
  // samples with one.
  if (const auto before = std::exchange(lastContainerCpu_, stats.CPU); before && stats.CPU && seconds > 0) {
    const double busy = std::chrono::duration<double>(*stats.CPU - *before).count();
    status.Cpu = smoothCpu(std::clamp(busy / (seconds * processors) * 100, 0.0, 100.0));
  }
  // Without a figure of the container, the machine's memory stays. Swap and uptime become 0
  // instead and are listed as unavailable below.
  if (stats.Mem) status.Mem = {stats.Mem->Current, std::min(stats.Mem->Total, status.Mem.Total)};
  const Usage swap = stats.Swap.value_or(Usage());
  status.Swap = {swap.Current, std::min(swap.Total, status.Swap.Total)};
  status.Uptime = stats.Uptime.value_or(0);

  if (!stats.CPU) status.UnavailableMetrics.push_back("cpu");
  if (!stats.Swap) status.UnavailableMetrics.push_back("swap");
  if (!stats.Uptime) status.UnavailableMetrics.push_back("uptime");
}

// A result that arrives after the timeout is used by a later sample.
void MachineSampler::refreshCpuInfo(Moment now) {
  const bool due = !lastCpuInfoAttempt_ || now - *lastCpuInfoAttempt_ > betweenCpuInfoQueries;
  // A speed of 0 means unknown, so a machine that names none is asked again after each pause. A
  // pending query must not be replaced: the destructor of its future would block until it ends.
  if (cpuInfo_.SpeedMhz == 0 && due && !cpuInfoQuery_.valid()) {
    lastCpuInfoAttempt_ = now;
    // The task uses this object, which must therefore stay in place while the query is pending.
    cpuInfoQuery_ = std::async(std::launch::async, [this] { return machine_.GetCpuInfo(); });
    if (cpuInfoQuery_.wait_for(cpuInfoPatience) != std::future_status::ready)
      logger::Warning("cpu info query timed out; will retry later");
  }
  // Polls without waiting, and so also collects a query that an earlier sample gave up on. The
  // get() below makes the future invalid, which permits the next query.
  if (!cpuInfoQuery_.valid() || cpuInfoQuery_.wait_for(0s) != std::future_status::ready) return;
  const auto info = orWarn(cpuInfoQuery_.get(), "cpu info");
  if (!info) return;
  if (info->Cores == 0) logger::Warning("could not find cpu info");
  cpuInfo_ = *info;
}

void MachineSampler::sampleDisks(Status& status, double seconds) {
  status.Disk = orZero(machine_.GetDiskUsage(), "disk usage");
  const auto now = orWarn(machine_.GetDiskCounters(), "disk io counters");
  // Stores a failed reading as well. Otherwise the next difference would span two intervals but be
  // divided by the seconds of one.
  const auto before = std::exchange(lastDisks_, now);
  if (now) status.DiskTraffic = *now;
  if (now && before)
    status.DiskIO = {.Read = rate(before->Read, now->Read, seconds),
                     .Write = rate(before->Write, now->Write, seconds)};
}

void MachineSampler::sampleNetwork(Status& status, double seconds) {
  const auto now = orWarn(machine_.GetNetCounters(), "io counters");
  const auto before = std::exchange(lastNetwork_, now);
  if (now) status.NetTraffic = *now;
  if (now && before)
    status.NetIO = {.Up = rate(before->Sent, now->Sent, seconds),
                    .Down = rate(before->Recv, now->Recv, seconds),
                    .PktUp = rate(before->PktSent, now->PktSent, seconds),
                    .PktDown = rate(before->PktRecv, now->PktRecv, seconds)};
  status.TcpCount = orZero(machine_.GetTCPCount(), "tcp connections");
  status.UdpCount = orZero(machine_.GetUDPCount(), "udp connections");
}

}  // namespace host
