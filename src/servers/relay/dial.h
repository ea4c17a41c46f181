// A connection in progress from one of the panel's protocol servers to a relay, which is the way of its
// clients into the core: core/assembly/relays.h adds the relays to the core's configuration.
#pragma once

#include "net/io/last_call.h"
#include "net/io/tcp_socket.h"
#include "servers/relay/gate.h"
#include "servers/relay/socks.h"

namespace servers {

// The relay of one inbound.
struct Relay {
  RelayGate* Gate = nullptr;  // null if dials need not wait for the core
  std::int64_t InboundId = 0;
  net::Endpoint Address;  // on loopback
  std::string Password;
  const RelayTexts& Texts;

  // Gives each client an address of its own in 127.0.0.0/8. From a single one, the system can open only some
  // 28,000 connections. These addresses show wherever the core lists where its users come from, as it leaves
  // out only 127.0.0.1.
  bool HasManySources = false;

  // Returns the address from which to reach the relay for this client.
  net::Ip SourceFor(const std::string& email) const;
};

// It belongs to the thread of its loop. Destroy it to cancel.
class RelayDial {
 public:
  struct Opened {
    std::unique_ptr<net::Stream> Connection;  // has no callback, and may hold received bytes already
    Address Bound;  // see SocksRequest::Granted
  };

  // Waits up to 10 s for the gate, and then as long for the connection and the relay's answer. The core
  // routes the connection as that of the client `email`, of 1 to 255 bytes. The relay must outlive the dial.
  RelayDial(net::Loop& loop, const Relay& relay, SocksRequest::Command command, const std::string& email,
            const Address& target, net::LastCall<Result<Opened>> done);
  RelayDial(const RelayDial&) = delete;
  ~RelayDial() { hangUp(); }

 private:
  void enter(const std::string& email);
  void connect(const std::string& account);
  void proceed();
  void finish(Result<Opened> result);
  void hangUp();
  void setDeadline();
  void expire();
  Error broken(const std::string& why) const;

  net::Loop& loop_;
  const Relay& relay_;
  const net::Ip source_;
  const SocksRequest::Command command_;
  const Address target_;
  std::optional<SocksRequest> request_;  // once the relay is dialled
  std::string unsent_ = SocksRequest::Greeting();
  net::LastCall<Result<Opened>> done_;
  std::unique_ptr<RelayGate::Place> place_;
  std::unique_ptr<net::Stream> connection_;
  net::Timer timer_;
};

}  // namespace servers
