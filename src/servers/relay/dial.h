// A connection in progress from one of the panel's protocol servers to a relay, which is the way of its
// clients into the core: core/assembly/relays.h adds the relays to the core's configuration.
#pragma once

#include "base/limits/places.h"
#include "net/io/last_call.h"
#include "net/io/tcp_socket.h"
#include "servers/relay/vless.h"

namespace servers {

// The relay of one inbound.
struct Relay {
  net::Endpoint Address;  // on loopback
  std::string Secret;  // see RelayId

  // For dials that wait for the core. A client whom it doesn't let in dials on and on.
  const Places Waiting{4096, 64};

  std::string IdOf(const auto& client) const { return RelayId(Secret, client.TrafficID, client.Email); }
};

Relay RelayOn(std::int64_t port, const std::string& secret);

// Returns the address from which a client's connections reach the relays, by his id. Each has his own, as the
// system can open only some 28,000 connections from one.
net::Ip RelaySourceOf(const std::string& id);

// Whether only relays are reached from this address. It tells nothing of where a client is.
bool IsRelaySource(const net::Ip& ip);

// It belongs to the thread of its loop. Destroy it to cancel.
class RelayDial {
 public:
  // Has no callback. What the core sends begins with the target's first bytes.
  using Opened = std::unique_ptr<net::Stream>;

  // Tries for up to 10 s, as the core may be restarting. The core routes the connection as that of the client
  // with this id. It closes the connection without a word if it doesn't know him or can't reach the target.
  // Without a target, the connection carries datagrams. The relay must outlive the dial.
  RelayDial(net::Loop& loop, const Relay& relay, const std::string& id, const std::optional<Address>& target,
            net::LastCall<Result<Opened>> done);
  RelayDial(const RelayDial&) = delete;

 private:
  void connect();
  void proceed();
  void retry(const std::string& why);
  void finish(Result<Opened> result);

  net::Loop& loop_;
  const Relay& relay_;
  const std::string id_;
  std::string unsent_;
  const net::Moment deadline_;
  net::LastCall<Result<Opened>> done_;
  Places::Place place_;
  std::unique_ptr<net::Stream> connection_;
  net::Timer timer_;  // until the next try, or the deadline
};

}  // namespace servers
