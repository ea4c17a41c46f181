/*
 * Parses the kernel's text files below proc_ into figures. Each getter reads its file anew, picks
 * lines by their first word or in a loop, and takes numbers by their place in the line. A file
 * that can't be read fails the getter, apart from a few optional ones, while a missing number
 * within a line counts as 0. The counters are plain sums since boot; callers compare two readings,
 * as BusyPercent does. Disk usage and the number of usable processors come from system calls
 * instead.
 */
#include "host/machine.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <set>

#include <malloc.h>
#include <sched.h>
#include <sys/statvfs.h>

#include "base/files/files.h"
#include "base/text/text.h"
#include "model/meanings.h"

namespace host {
namespace {

constexpr std::int64_t kibibyte = 1024;
constexpr std::int64_t sector = 512;  // in the kernel's counters, whatever the disk has

using Line = std::vector<std::string_view>;

// Returns 0 if the line has no such number.
std::int64_t numberAt(const Line& line, std::size_t place) {
  return place < line.size() ? ParseInteger(line[place]).value_or(0) : 0;
}

Result<double> parseDecimal(std::string_view text) {
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || !std::isfinite(value)) return Fail("invalid number {}", Quoted(text));
  return value;
}

// Returns the words of the first line whose first word is `first`.
Result<Line> findLine(std::string_view text, std::string_view first) {
  // The words are views into `text`, so the text must outlive the returned line. That is why
  // callers hold it in a variable of their own.
  for (const std::string_view line : LinesOf(text))
    if (Line words = WordsOf(line); !words.empty() && words.front() == first) return words;
  return Fail("no line {}", Quoted(first));
}

// "MemTotal:  16384 kB"
Result<std::int64_t> findBytes(std::string_view text, std::string_view name) {
  // The name must include its colon, as words are split at spaces only. The example above gives
  // 16384 * 1024 = 16777216 bytes.
  return numberAt(TRY(findLine(text, name)), 1) * kibibyte;
}

bool beginsWithAny(std::string_view name, std::initializer_list<std::string_view> beginnings) {
  return std::ranges::any_of(beginnings, [&](std::string_view first) { return name.starts_with(first); });
}

// What passes through a bridge or tunnel usually also passes through a physical interface, so
// counting both would count it twice.
bool isVirtualInterface(std::string_view interface) {
  const std::string name = LowerAscii(interface);
  return name == "lo" || name == "lo0" ||
         beginsWithAny(name,
                       {"loopback", "docker", "br-", "veth", "virbr", "tun", "tap", "wg", "tailscale", "zt"});
}

// "dm-" and "md" devices lie on top of other disks, whose counters already include the same
// transfers.
bool isVirtualDisk(std::string_view name) {
  return beginsWithAny(name, {"loop", "ram", "zram", "dm-", "md"});
}

// "sda1" of "sda", "nvme0n1p1" of "nvme0n1"; but "nvme0n10" is a disk.
bool isPartition(std::string_view name, std::string_view disk) {
  if (disk.empty() || !name.starts_with(disk)) return false;
  name.remove_prefix(disk.size());
  // If the disk's name ends in a digit, a "p" must separate the partition's number. After
  // "nvme0n1", the rest "p1" is a partition, while "0" is not. After "sda", the rest "1" is one,
  // while the "a" of "sdaa" is not.
  const bool numbered = ParseInteger(disk.substr(disk.size() - 1)).has_value();
  if (numbered && !name.starts_with('p')) return false;
  return ParseInteger(name.substr(numbered ? 1 : 0)).has_value();
}

}  // namespace

std::span<const Field> Usage::Fields() {
  static constexpr Field fields[] = {Key<&Usage::Current>("current").Means(InBytes),
                                     Key<&Usage::Total>("total").Means(InBytes)};
  return fields;
}

double PercentOf(const Usage& usage) {
  return usage.Total ? static_cast<double>(usage.Current) * 100 / static_cast<double>(usage.Total) : 0;
}

std::optional<double> BusyPercent(const CpuTimes& before, const CpuTimes& after) {
  // From {Busy 100, Idle 900} to {130, 970}, 30 of 100 ticks were busy, so 30 percent. The
  // kernel's counters can fall a little: with 10 busy ticks and -2 idle ones the quotient is 125
  // percent, which the clamp cuts to 100.
  const auto busy = static_cast<double>(after.Busy - before.Busy);
  const double total = busy + static_cast<double>(after.Idle - before.Idle);
  if (total <= 0) return std::nullopt;
  return std::clamp(busy / total * 100, 0.0, 100.0);
}

std::span<const Field> DiskCounters::Fields() {
  static constexpr Field fields[] = {Key<&DiskCounters::Read>("read").Means("in bytes per second"),
                                     Key<&DiskCounters::Write>("write").Means("in bytes per second")};
  return fields;
}

std::span<const Field> NetCounters::Fields() {
  static constexpr Field fields[] = {
      Key<&NetCounters::Sent>("sent").Means(InBytes),
      Key<&NetCounters::Recv>("recv").Means(InBytes),
      Key<&NetCounters::PktSent>("pktSent").Means("in packets"),
      Key<&NetCounters::PktRecv>("pktRecv").Means("in packets"),
  };
  return fields;
}

Result<std::string> Machine::read(const char* name) const { return ReadFile(proc_ + "/" + name); }

Result<CpuTimes> Machine::GetCpuTimes() const {
  // Word 0 is "cpu" itself. Waiting for I/O counts as busy here. The guest times that follow
  // `steal` are left out, because the kernel already includes them in `user` and `nice`.
  enum Place { user = 1, nice, system, idle, ioWait, interrupt, softInterrupt, steal };
  const std::string text = TRY(read("stat"));
  // Matches the whole word, so this is the line with the sum and not "cpu0".
  const auto line = findLine(text, "cpu");
  if (!line) return Fail("no cpu times available");
  CpuTimes times{.Idle = numberAt(*line, idle)};
  for (const Place busy : {user, nice, system, ioWait, interrupt, softInterrupt, steal})
    times.Busy += numberAt(*line, busy);
  return times;
}

Result<CpuInfo> Machine::GetCpuInfo() const {
  const std::string text = TRY(read("cpuinfo"));
  CpuInfo info;
  std::int64_t processors = 0;
  std::string socket;
  // Pairs of socket and core, because core numbers repeat on each socket. Two sockets of four
  // cores with two threads each list 16 processors but only 8 pairs.
  std::set<std::pair<std::string, std::string>> cores;
  for (const std::string_view line : LinesOf(text)) {
    const std::size_t colon = line.find(':');
    if (colon == line.npos) continue;
    const std::string name = Trim(line.substr(0, colon));
    const std::string value = Trim(line.substr(colon + 1));
    if (name == "processor") ++processors;
    // Stands before "core id" in each processor's block, so `socket` is already that processor's
    // when the pair is added.
    if (name == "physical id") socket = value;
    if (name == "core id") cores.emplace(socket, value);
    if (name == "cpu MHz" && info.SpeedMhz == 0) info.SpeedMhz = parseDecimal(value).value_or(0);
  }
  info.Cores = cores.empty() ? processors : std::ssize(cores);  // ARM names no cores
  return info;
}

std::int64_t Machine::LogicalProcessors() const {
  // The call fails if the kernel's mask doesn't fit into cpu_set_t, as on very large machines.
  // Then all processors that are online count.
  cpu_set_t usable;
  return sched_getaffinity(0, sizeof usable, &usable) == 0 ? CPU_COUNT(&usable)
                                                           : sysconf(_SC_NPROCESSORS_ONLN);
}

Result<std::vector<double>> Machine::GetLoads() const {
  const std::string text = TRY(read("loadavg"));
  const Line words = WordsOf(text);
  if (words.size() < 3) return Fail("too few load averages");
  std::vector<double> loads;
  // Only the first three words are decimals; the next is a pair such as "1/234".
  for (const std::string_view word : std::span(words).first(3)) loads.push_back(TRY(parseDecimal(word)));
  return loads;
}

Result<std::int64_t> Machine::GetUptime() const {
  return static_cast<std::int64_t>(TRY(parseDecimal(TRY(read("uptime")))));
}

Result<Usage> Machine::GetMemory() const {
  const std::string text = TRY(read("meminfo"));
  const std::int64_t total = TRY(findBytes(text, "MemTotal:"));
  auto available = findBytes(text, "MemAvailable:");
  // An estimate: buffers and cache count as available, because the kernel can mostly reclaim them.
  // Only MemFree is required.
  if (!available)  // as in some containers
    available = TRY(findBytes(text, "MemFree:")) + findBytes(text, "Buffers:").value_or(0) +
                findBytes(text, "Cached:").value_or(0);
  return Usage{std::max<std::int64_t>(total - *available, 0), total};
}

Result<Usage> Machine::GetSwap() const {
  const std::string text = TRY(read("meminfo"));
  const std::int64_t total = TRY(findBytes(text, "SwapTotal:"));
  const std::int64_t free = TRY(findBytes(text, "SwapFree:"));
  return Usage{std::max<std::int64_t>(total - free, 0), total};
}

Result<Usage> Machine::GetDiskUsage() const {
  struct statvfs disk;
  if (statvfs("/", &disk) != 0) return Fail("{}", LowerAscii(strerrordesc_np(errno)));
  // statvfs counts blocks in units of f_frsize, not of f_bsize.
  const auto bytes = [&](fsblkcnt_t blocks) { return static_cast<std::int64_t>(blocks * disk.f_frsize); };
  // f_bfree includes the blocks reserved for root, so those don't count as used.
  return Usage{bytes(disk.f_blocks - disk.f_bfree), bytes(disk.f_blocks)};
}

Result<DiskCounters> Machine::GetDiskCounters() const {
  // In "8 0 sda 100 0 2048 50 20 0 4096", word 5 gives 2048 * 512 = 1048576 bytes read and word 9
  // gives 2097152 written.
  enum Place { name = 2, sectorsRead = 5, sectorsWritten = 9 };
  const std::string text = TRY(read("diskstats"));
  DiskCounters sum;
  std::string_view disk;  // its partitions follow it
  for (const std::string_view line : LinesOf(text)) {
    const Line words = WordsOf(line);
    // The length is tested first, because the other tests access the name without a check.
    if (words.size() <= sectorsWritten || isVirtualDisk(words[name]) || isPartition(words[name], disk))
      continue;
    // Changes only at a whole disk, so that "sda2" is still compared with "sda" after "sda1" was
    // skipped.
    disk = words[name];
    sum.Read += numberAt(words, sectorsRead) * sector;
    sum.Write += numberAt(words, sectorsWritten) * sector;
  }
  return sum;
}

Result<NetCounters> Machine::GetNetCounters() const {
  // Places are counted after the colon, because the first number may follow it without a space.
  // The two heading lines have no colon and drop out.
  enum Place { bytesIn = 0, packetsIn = 1, bytesOut = 8, packetsOut = 9 };
  const std::string text = TRY(read("net/dev"));
  NetCounters sum;
  for (const std::string_view line : LinesOf(text)) {
    const std::size_t colon = line.rfind(':');
    if (colon == line.npos || isVirtualInterface(Trim(line.substr(0, colon)))) continue;
    const Line words = WordsOf(line.substr(colon + 1));
    sum.Sent += numberAt(words, bytesOut);
    sum.Recv += numberAt(words, bytesIn);
    sum.PktSent += numberAt(words, packetsOut);
    sum.PktRecv += numberAt(words, packetsIn);
  }
  return sum;
}

Result<std::int64_t> Machine::GetTCPCount() const { return countSockets("TCP"); }
Result<std::int64_t> Machine::GetUDPCount() const { return countSockets("UDP"); }

// From the kernel's sums, "TCP: inuse 12 orphan 0 tw 3": the lists of a busy proxy take seconds to read.
Result<std::int64_t> Machine::countSockets(const std::string& protocol) const {
  // sockstat6 is missing where IPv6 is off. The texts can be joined because their first words
  // differ, "TCP:" and "TCP6:".
  const std::string text = TRY(read("net/sockstat")) + read("net/sockstat6").value_or("");
  const auto count = [](const Line& words) {
    std::int64_t sum = 0;
    // Closed connections that still wait, "tw", count too: the example above gives 12 + 3 = 15,
    // and "TCP6: inuse 5" would make it 20.
    for (std::size_t i = 0; i < words.size(); ++i)
      if (words[i] == "inuse" || words[i] == "tw") sum += numberAt(words, i + 1);
    return sum;
  };
  const Line overIPv4 = TRY(findLine(text, protocol + ":"));
  return count(overIPv4) + count(findLine(text, protocol + "6:").value_or(Line()));
}

OwnProcess Machine::GetOwnProcess() const {
  const std::string text = read("self/status").value_or("");
  OwnProcess own{
      .Threads = std::max<std::int64_t>(numberAt(findLine(text, "Threads:").value_or(Line()), 1), 1),
      .Resident = findBytes(text, "VmRSS:").value_or(0)};
  // Without VmRSS, the allocator's own sums stand in: its heap plus the blocks it mapped
  // separately. Code and stacks are missing from that.
  if (own.Resident == 0) {
    const auto heap = mallinfo2();
    own.Resident = static_cast<std::int64_t>(heap.arena + heap.hblkhd);
  }
  return own;
}

}  // namespace host
