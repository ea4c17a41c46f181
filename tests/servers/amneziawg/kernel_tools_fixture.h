// The host's tools as kernel mode uses them, for a machine whose kernel lacks the module. `ip`, `nft` and
// `iptables` are real, and run in the network of the calling thread. An interface of the type "amneziawg" is
// one of wireguard-go, and `awg` is `wg`, to which it hands all that WireGuard knows; the rest it checks.
#pragma once

#include "net/wireguard/wireguard_go_fixture.h"

namespace servers::amneziawg {

class KernelTools {
 public:
  KernelTools();
  ~KernelTools();

  // For KernelInterfaces.
  Result<Finished> Run(Command command);

  // Returns the commands since the last call that change something, such as "awg syncconf".
  std::vector<std::string> TakeChanges() { return std::exchange(changes_, {}); }

  // Commands that begin with this text fail; "" for none.
  std::string Broken;

 private:
  Finished addLink(const std::string& interface);
  void deleteLink(const std::string& interface);
  Result<Finished> configure(const std::string& how, const std::string& interface, const std::string& file);

  const std::string network_;
  std::map<std::string, std::unique_ptr<ChildProcess>> links_;
  std::vector<std::string> changes_;
};

}  // namespace servers::amneziawg
