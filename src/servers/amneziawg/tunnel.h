// A WireGuard device with a TCP/IP stack at its inner end. Packets of a family of which it has no address are
// dropped. It belongs to the thread of its loop.
#pragma once

#include "net/netstack/stack.h"
#include "net/wireguard/device.h"

namespace servers::amneziawg {

class Tunnel {
 public:
  using Stack = net::netstack::Stack;

  struct Options {
    net::Ip Listen;  // "::" is every address
    std::vector<std::string> Addresses;  // its own, with or without prefix length
    std::int64_t MTU = 0;
    std::size_t LargestFromPeers = 0;  // see netstack::Stack::Options
    std::string DebugName;  // begins the lines about its handshakes in the log; "" for none
  };

  // Fails if an address can't be read or the MTU is out of range. `Send` of the hooks is supplied.
  static Result<std::unique_ptr<Tunnel>> Open(net::Loop& loop, const Options& options, Stack::Hooks hooks);

  // See Device::Configure.
  Result<void> Configure(net::wireguard::Config config) { return device_.Configure(std::move(config)); }

  net::wireguard::Device& Outside() { return device_; }
  Stack& Inside() { return *stack_; }

 private:
  Tunnel(net::Loop& loop, const Options& options, const std::vector<net::Ip>& addresses);
  void deliver(std::string_view packet);

  const bool hasIPv4_;
  const bool hasIPv6_;
  net::wireguard::Device device_;
  std::unique_ptr<Stack> stack_;
};

// Returns where to bind an inbound's socket: "::" for every address. Fails if the text is no address of this
// machine.
Result<net::Ip> ListenAddress(std::string_view listen);

}  // namespace servers::amneziawg
