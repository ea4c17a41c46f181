// Resolves host names through a tunnel: the answers come from the far end's DNS server, not from the host's.
// It belongs to the thread of its loop.
#pragma once

#include "servers/amneziawg/tunnel.h"

namespace servers::amneziawg {

class TunnelResolver {
 public:
  using Done = std::function<void(const Result<net::Ip>& address)>;

  // `addresses` are the tunnel's own; they decide which families are asked for. `server` is an address with
  // port; "" is a public server. The stack must outlive it.
  TunnelResolver(net::Loop& loop, Tunnel::Stack& stack, const std::vector<net::Ip>& addresses,
                 std::string server);
  ~TunnelResolver();

  // Whether the tunnel has an address of this family, without which nothing comes back.
  bool Reaches(const net::Ip& address) const { return address.IsV4() ? hasIPv4_ : hasIPv6_; }

  // The tunnel's addresses, for messages.
  const std::string& Addresses() const { return addresses_; }

  const std::string& Server() const { return server_; }

  // Calls `done` within 4 s, from the loop; with an error if the resolver is destroyed meanwhile. Answers are
  // kept for a minute. Destroy the result to cancel.
  [[nodiscard]] std::shared_ptr<Done> Resolve(const std::string& host, Done done);

 private:
  class Lookup;
  struct Answer {
    net::Ip Address;
    net::Moment Expires;
  };

  void answerLater(std::weak_ptr<Done> asked, const Result<net::Ip>& address);
  void finish(const std::string& host, const Result<net::Ip>& address);

  net::Loop& loop_;
  Tunnel::Stack& stack_;
  bool hasIPv4_ = false;
  bool hasIPv6_ = false;
  const std::string addresses_;
  const std::string server_;
  std::unordered_map<std::string, Answer> answers_;
  std::map<std::string, std::unique_ptr<Lookup>> lookups_;  // in progress, by host
};

}  // namespace servers::amneziawg
