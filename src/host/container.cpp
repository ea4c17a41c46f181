#include "host/container.h"

#include "base/files/files.h"
#include "base/text/text.h"

namespace host {
namespace {

std::optional<std::int64_t> digitsAt(std::string_view text, std::size_t place) {
  const auto words = WordsOf(text);
  return place < words.size() ? ParseInteger(words[place]) : std::nullopt;
}

// Reads a line such as "usage_usec 1200".
std::optional<std::int64_t> findNumber(std::string_view text, const std::string& name) {
  for (const std::string_view line : LinesOf(text))
    if (line.starts_with(name + " ")) return digitsAt(line, 1);
  return std::nullopt;
}

// "150000 100000" is one and a half processors, and "max 100000" no quota.
std::optional<double> parseQuota(std::string_view text) {
  const std::int64_t allowed = digitsAt(text, 0).value_or(0);
  const std::int64_t period = digitsAt(text, 1).value_or(0);
  if (allowed <= 0 || period <= 0) return std::nullopt;
  return static_cast<double>(allowed) / static_cast<double>(period);
}

}  // namespace

ContainerReader::ContainerReader(std::string root) : root_(std::move(root)), scope_(findScope()) {}

std::string ContainerReader::read(const std::string& path) const {
  return ReadFile(root_ + path).value_or("");
}

std::string ContainerReader::findScope() const {
  if (readGroup("cgroup.type").empty()) return "";  // the machine's own root group has no type
  if (std::string kind = Trim(read("/run/systemd/container")); !kind.empty()) return kind;
  constexpr std::string_view variable = "container=";
  for (const std::string& setting : Split(read("/proc/1/environ"), '\0'))
    if (setting.starts_with(variable) && setting != variable) return setting.substr(variable.size());
  return Exists(root_ + "/.dockerenv") ? "docker" : "container";
}

std::optional<ContainerStats> ContainerReader::Read() const {
  if (scope_.empty()) return std::nullopt;
  ContainerStats stats{.Scope = scope_,
                       .CPUs = parseQuota(readGroup("cpu.max")),
                       .Mem = readUsage("memory"),
                       .Swap = readUsage("memory.swap"),
                       .Uptime = readUptime()};
  if (const auto used = findNumber(readGroup("cpu.stat"), "usage_usec"))
    stats.CPU = std::chrono::microseconds(*used);
  // The kernel frees idle page cache when memory runs short, so that isn't in use.
  const std::int64_t cached = findNumber(readGroup("memory.stat"), "inactive_file").value_or(0);
  if (stats.Mem) stats.Mem->Current = std::max<std::int64_t>(stats.Mem->Current - cached, 0);
  return stats;
}

std::optional<Usage> ContainerReader::readUsage(const std::string& controller) const {
  const auto current = digitsAt(readGroup(controller + ".current"), 0);
  if (!current) return std::nullopt;
  const auto limit = digitsAt(readGroup(controller + ".max"), 0);
  return Usage{*current, limit.value_or(std::numeric_limits<std::int64_t>::max())};
}

// The age of the container's first process. /proc/uptime may be the machine's or the container's.
std::optional<std::int64_t> ContainerReader::readUptime() const {
  constexpr std::size_t startTime = 19;  // counted from behind the name, which may contain anything
  const std::string status = read("/proc/1/stat");
  const auto ticks = digitsAt(std::string_view(status).substr(status.rfind(')') + 1), startTime);
  timespec sinceBoot;
  if (!ticks || clock_gettime(CLOCK_BOOTTIME, &sinceBoot) != 0) return std::nullopt;
  return std::max<std::int64_t>(sinceBoot.tv_sec - *ticks / sysconf(_SC_CLK_TCK), 0);
}

}  // namespace host
