// Debian's wireguard-go, as a peer that shares no code with ours.
#pragma once

#include <gtest/gtest.h>

#include "base/process/child_process.h"
#include "net/wireguard/device_fixture.h"

namespace test {

// Whether this machine lets a test make tunnels.
bool HasTunnels();

// It runs in the network of the thread that has made it; see WithOwnNetwork.
class WireguardGo {
 public:
  struct Options {
    std::string PrivateKey;  // in hex, like all keys here
    std::string Address;  // its own in the tunnel, with prefix length
    std::string PeerKey;
    std::string PresharedKey;
    std::string AllowedIPs;  // of the peer
    std::string Endpoint;  // of the peer; "" if it will connect
    int MTU = 1420;
  };

  // It listens on port 1000.
  explicit WireguardGo(const Options& options);
  ~WireguardGo();

  const std::string& Interface() const { return name_; }

  // What it has used by now, in seconds.
  double ProcessorTime() const;

 private:
  const std::string name_;
  Inbox ready_;
  std::unique_ptr<ChildProcess> child_;
};

}  // namespace test
