// The panel's own tunnels to outside AmneziaWG servers, one for each such outbound of the core, and the
// SOCKS5 server through which the core uses them. Thread-safe; Reconcile and StopAll wait for each other.
//
//   amneziawg::Outbounds outbounds({.Password = password, .Environment = environment});
//   outbounds.Reconcile(context, instances);  // every 10 s; see InstanceFromOutbound
//
// Without outbounds it has no thread.
#pragma once

#include <mutex>

#include "base/process/environment.h"
#include "base/threads/ranked_mutex.h"
#include "servers/amneziawg/egress.h"
#include "servers/amneziawg/outbound.h"

namespace servers::amneziawg {

class Outbounds {
 public:
  struct Sources {
    std::string Password;  // see core::ServerAccess
    const ::Environment& Environment;  // AMNEZIAWGNET_DEBUG=1 writes handshakes to the log
  };
  explicit Outbounds(Sources sources);
  ~Outbounds();

  // Makes these the only tunnels. Failures are logged, and tried again by the next call. First resolves the
  // host names in the endpoints of new and changed outbounds, which takes up to 5 s. Does nothing once the
  // context has ended.
  void Reconcile(const Context& context, std::span<const OutboundInstance> outbounds);

  void StopAll();

  // Whether there is a tunnel with these very settings.
  bool Has(const OutboundInstance& outbound);

  // Returns the port of loopback that the core's SOCKS outbounds must name. It may change when the first
  // outbound comes. The core then needs a configuration that names the new one.
  std::int64_t EgressPort() const { return port_; }

 private:
  struct Running {
    std::string Structure;  // changes with what takes a new tunnel
    std::string Text;  // the device's configuration
    std::string DNS;
  };

  using Endpoints = std::map<std::string, Result<net::Endpoint>, std::less<>>;  // by their text

  Endpoints resolve(const Context& context, std::span<const OutboundInstance> outbounds);
  bool isKnown(const OutboundInstance& outbound) const REQUIRES(mutex_);
  void listen() REQUIRES(mutex_);
  Result<void> ensure(const OutboundInstance& outbound, const Endpoints& endpoints) REQUIRES(mutex_);
  Result<void> start(const OutboundInstance& outbound, net::wireguard::Config config) REQUIRES(mutex_);
  void stop(const std::string& tag) REQUIRES(mutex_);
  void stopAll() REQUIRES(mutex_);
  std::unique_ptr<TunnelResolver> namesFor(const OutboundInstance& outbound, Tunnel& tunnel) REQUIRES(mutex_);

  const Sources sources_;
  RankedMutex<LockRank::ProtocolServers> mutex_;
  std::map<std::string, Running> running_ GUARDED_BY(mutex_);  // by tag
  std::map<std::string, std::string> failures_ GUARDED_BY(mutex_);  // by tag, the last that was logged
  std::atomic<std::int64_t> port_ = EgressServer::UsualPort;
  std::unique_ptr<net::Loop> loop_ GUARDED_BY(mutex_);  // null without outbounds
  Exits exits_;  // belongs to the loop
  std::unique_ptr<EgressServer> egress_;  // belongs to the loop
};

}  // namespace servers::amneziawg
