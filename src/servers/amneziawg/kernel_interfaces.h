// The AmneziaWG interfaces in the host's kernel, made and changed with the host's tools: `ip`, `awg`, `nft`
// and `iptables`.
//
//   KernelInterface interface = TRY(interfaces.Start(instance));
//   if (!TRY(interfaces.Update(interface, changedInstance))) ...  // it takes a new one
//   TRY(interfaces.Remove(interface));
//
// An interface that isn't the panel's own is never touched, see kernel_config.h. One that a killed panel has
// left behind is taken over, without an interruption for its clients.
//
// Not thread-safe. A call runs up to a dozen commands, of which each may take 20 s.
#pragma once

#include "base/process/child_process.h"
#include "servers/amneziawg/kernel_config.h"

namespace servers::amneziawg {

struct KernelInterface {
  KernelConfig Config;
  Instance Served;
  bool TakenOver = false;  // its counters hold traffic from before this panel's start
  bool IsForwarded = false;  // `iptables` has taken its rules
};

class KernelInterfaces {
 public:
  using Runner = std::function<Result<Finished>(const Command& command)>;
  static Result<Finished> RunOnHost(const Command& command);  // for 20 s at most

  // `folder` is for the files of the interfaces, with their private keys.
  explicit KernelInterfaces(std::string folder, Runner run = RunOnHost)
      : folder_(std::move(folder)), run_(std::move(run)) {}

  Result<KernelInterface> Start(const Instance& instance);

  // Returns false if only a new interface can take the change, or if this one is gone.
  Result<bool> Update(KernelInterface& interface, const Instance& instance);

  // Sets the rules of the interface again if they are gone, as after a reload of the host's firewall. Logs
  // its failures.
  void KeepRules(KernelInterface& interface);

  // Removes an interface with all that belongs to it.
  Result<void> Remove(const KernelInterface& interface);

  // Removes what an earlier panel has left of the inbound's interface. Succeeds if there is nothing.
  Result<void> RemoveLeftover(std::int64_t inboundId);

  // Returns the inbounds that have an interface of an earlier panel, unless `isKnown` tells that they are
  // looked after.
  std::vector<std::int64_t> FindLeftovers(const std::function<bool(std::int64_t)>& isKnown) const;

  // Returns what `awg show` tells of the interface's clients.
  Result<std::string> Dump(const KernelInterface& interface) const;

 private:
  using Words = std::vector<std::string>;

  Result<std::string> run(Command command) const;
  std::string pathOf(const std::string& interface) const;
  Result<std::string> readOwnFile(const std::string& interface) const;
  Result<void> checkOwner(const std::string& interface, const std::string& file) const;

  bool takeOver(const KernelConfig& config, const std::string& oldFile);
  Result<void> create(const KernelConfig& config);
  Result<void> createLink(const KernelConfig& config);
  Result<void> removeAll(std::int64_t inboundId, const std::string& interface);
  Result<void> deleteLink(const std::string& interface);
  Result<void> writeFile(const KernelConfig& config);
  Result<void> applyFile(const KernelConfig& config);
  Result<void> applyNat(const KernelConfig& config);
  bool allowForwarding(const KernelConfig& config);
  void removeForwarding(const std::string& interface);
  Result<std::vector<Words>> forwardRules(const std::string& interface) const;

  const std::string folder_;
  const Runner run_;
};

}  // namespace servers::amneziawg
