#include "servers/amneziawg/ipv6_aliases.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "model/protocols/tunnel_addresses.h"

namespace servers::amneziawg {
namespace {

using namespace std::chrono_literals;

// Different versions of the kernel and of `ip` say it differently.
bool isDoneAlready(bool adds, std::string_view errors) {
  if (adds) return errors.contains("File exists") || errors.contains("address already assigned");
  return errors.contains("Cannot assign requested address") || errors.contains("address not found") ||
         errors.contains("Cannot find device");
}

}  // namespace

std::set<Ipv6Alias> Ipv6AliasesOf(const Instance& instance) {
  const std::string interface = OwnIPv6Interface(instance.Server);
  std::set<Ipv6Alias> aliases;
  if (interface.empty()) return aliases;
  for (const Peer& peer : instance.Peers)
    if (std::string address = FirstIPv6(peer.AllowedIPs); !peer.Email.empty() && !address.empty())
      aliases.insert({std::move(address), interface});
  return aliases;
}

Ipv6Aliases::~Ipv6Aliases() {
  if (worker_.joinable()) worker_.join();
}

void Ipv6Aliases::Set(std::int64_t inboundId, std::set<Ipv6Alias> aliases) {
  const LockGuard lock(mutex_);
  const std::set<Ipv6Alias> former = std::exchange(wanted_[inboundId], std::move(aliases));
  const std::set<Ipv6Alias>& next = wanted_[inboundId];
  for (const Ipv6Alias& alias : next)
    if (!former.contains(alias) && ++uses_[alias] == 1) tasks_.push_back({true, alias});
  for (const Ipv6Alias& alias : former)
    if (!next.contains(alias) && --uses_[alias] == 0) {
      uses_.erase(alias);
      tasks_.push_back({false, alias});
    }
  if (next.empty()) wanted_.erase(inboundId);
  if (tasks_.empty() || works_) return;
  if (worker_.joinable()) worker_.join();  // it has ended
  works_ = true;
  worker_ = std::thread([this] { work(); });
}

void Ipv6Aliases::Wait() {
  UniqueLock lock(mutex_);
  idle_.wait(lock, [this]() REQUIRES(mutex_) { return !works_; });
}

Result<Finished> Ipv6Aliases::runOnHost(const Command& command) {
  return RunCommand(Context().WithTimeout(10s), command);
}

void Ipv6Aliases::work() {
  UniqueLock lock(mutex_);
  while (!tasks_.empty()) {
    const std::vector<Task> tasks = std::exchange(tasks_, {});
    lock.unlock();
    perform(tasks);
    lock.lock();
  }
  works_ = false;
  idle_.notify_all();
}

// Takes one command for all, as there may be hundreds. It tells what is wrong with a line, and then which
// one.
void Ipv6Aliases::perform(const std::vector<Task>& tasks) const {
  Command command{
      .Program = "ip", .Arguments = {"-6", "-force", "-batch", "-"}, .Environment = {{"LC_ALL", "C"}}};
  for (const auto& [adds, alias] : tasks) {
    command.Input +=
        fmt::format("addr {} {}/128 dev {}", adds ? "replace" : "del", alias.Address, alias.Interface);
    // So that it can be used at once, and the system chooses it for nobody else's connections.
    command.Input += adds ? " nodad preferred_lft 0\n" : "\n";
  }
  const auto finished = run_(command);
  if (logger::WarnIfFailed(finished, "amneziawgnet: IPv6 aliases are left as they were")) return;
  constexpr std::string_view which = "Command failed -:";
  std::map<std::size_t, std::string_view> faults;  // by the number of the line, from 1
  std::string_view latest;
  for (const std::string_view line : LinesOf(finished->Errors))
    if (line.starts_with(which))
      faults[ParseNumber<std::size_t>(line.substr(which.size())).value_or(0)] = latest;
    else latest = line;
  if (finished->Status != 0 && faults.empty())
    return logger::Warning("amneziawgnet: IPv6 aliases are left as they were: {} ({})", finished->Describe(),
                           Trim(finished->Errors));
  for (std::size_t i = 0; i < tasks.size(); ++i) {
    const auto& [adds, alias] = tasks[i];
    const std::string what =
        fmt::format(fmt::runtime(adds ? "IPv6 address {} onto {}" : "IPv6 alias {} from {}"), alias.Address,
                    alias.Interface);
    const auto fault = faults.find(i + 1);
    if (fault == faults.end()) logger::Info("amneziawgnet: {} {}", adds ? "aliased" : "removed", what);
    else if (!isDoneAlready(adds, fault->second))
      logger::Warning("amneziawgnet: {} {}: {}", adds ? "alias" : "remove", what, fault->second);
  }
}

}  // namespace servers::amneziawg
