#include "servers/amneziawg/ipv6_aliases.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "model/protocols/tunnel_addresses.h"

namespace servers::amneziawg {
namespace {

using namespace std::chrono_literals;

// Different versions of the kernel and of `ip` say it differently.
bool isDoneAlready(bool adds, const std::string& errors) {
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
  {
    UniqueLock lock(mutex_);
    for (std::size_t left = tasks_.size() + 1;
         !idle_.wait_for(lock, 10s, [this]() REQUIRES(mutex_) { return !works_; }); left = tasks_.size()) {
      if (tasks_.size() < left) continue;
      logger::Warning("amneziawgnet: {} changes of IPv6 aliases are left undone", tasks_.size());
      tasks_.clear();
    }
  }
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
  return RunCommand(Context().WithTimeout(3s), command);
}

void Ipv6Aliases::work() {
  UniqueLock lock(mutex_);
  while (!tasks_.empty()) {
    const Task task = std::move(tasks_.front());
    tasks_.pop_front();
    lock.unlock();
    perform(task);
    lock.lock();
  }
  works_ = false;
  idle_.notify_all();
}

void Ipv6Aliases::perform(const Task& task) const {
  const auto& [adds, alias] = task;
  Command command{
      .Program = "ip",
      .Arguments = {"-6", "addr", adds ? "replace" : "del", alias.Address + "/128", "dev", alias.Interface},
      .Environment = {{"LC_ALL", "C"}}};
  // So that it can be used at once, and the system chooses it for nobody else's connections.
  if (adds) command.Arguments.insert(command.Arguments.end(), {"nodad", "preferred_lft", "0"});
  const auto finished = run_(command);
  const std::string words =
      fmt::format(fmt::runtime(adds ? "alias IPv6 address {} onto {}" : "remove IPv6 alias {} from {}"),
                  alias.Address, alias.Interface);
  if (logger::WarnIfFailed(finished, "amneziawgnet: {}", words)) return;
  if (finished->Status != 0) {
    if (!isDoneAlready(adds, finished->Errors))
      logger::Warning("amneziawgnet: {}: {} ({})", words, finished->Describe(), Trim(finished->Errors));
    return;
  }
  if (adds) logger::Info("amneziawgnet: aliased IPv6 address {} onto {}", alias.Address, alias.Interface);
  else logger::Info("amneziawgnet: removed IPv6 alias {} from {}", alias.Address, alias.Interface);
}

}  // namespace servers::amneziawg
