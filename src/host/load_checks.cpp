#include "host/load_checks.h"

#include "base/text.h"
#include "model/events.h"

namespace host {
namespace {

constexpr const char* cpuHigh = "cpu.high";
constexpr const char* memoryHigh = "memory.high";

struct Notifier {
  std::string Prefix;  // of its settings
  std::string Switch;
};

}  // namespace

void LoadChecks::CheckCpu() {
  const auto before = std::exchange(lastCpuTimes_, std::nullopt);
  if (!isWanted(cpuHigh, "Cpu")) return;
  const auto times = machine_.GetCpuTimes();
  if (!times) return;
  lastCpuTimes_ = *times;
  if (const auto percent = BusyPercent(before.value_or(*times), *times))
    publish_({.Type = cpuHigh, .Data = SystemMetricData{.Percent = *percent}});
}

void LoadChecks::CheckMem() const {
  if (!isWanted(memoryHigh, "Memory")) return;
  if (const auto memory = machine_.GetMemory())
    publish_({.Type = memoryHigh, .Data = SystemMetricData{.Percent = PercentOf(*memory)}});
}

bool LoadChecks::isWanted(const std::string& event, const std::string& metric) const {
  const Notifier notifiers[] = {
      {"tg", "tgBotEnable"}, {"discord", "discordBotEnable"}, {"smtp", "smtpEnable"}};
  return std::ranges::any_of(notifiers, [&](const Notifier& notifier) {
    if (!settings_.GetBool(notifier.Switch).value_or(false)) return false;
    const auto events = CommaList(settings_.GetString(notifier.Prefix + "EnabledEvents").value_or(""));
    return std::ranges::count(events, event) && settings_.GetInt(notifier.Prefix + metric).value_or(0) > 0;
  });
}

}  // namespace host
