// One socket of a client through which it exchanges datagrams with any number of targets, carried through the
// inbound's relay. It belongs to the thread of its loop.
//
// It opens by itself. Datagrams that are sent before wait in order, as far as there is room.
#pragma once

#include <deque>

#include "net/io/token_bucket.h"
#include "net/io/udp_socket.h"
#include "servers/relay/byte_budget.h"
#include "servers/relay/dial.h"

namespace servers {

inline constexpr ErrorKind PendingLimit;

// How many associations a client may open: each takes the loop, which serves all clients, far longer than a
// datagram. What would open another is lost, as datagrams may be.
inline constexpr net::Rate AssociationsOfClient{.PerSecond = 100, .Burst = 1000};

class RelayAssociation {
 public:
  struct Hooks {
    std::function<void()> Opened;

    // A datagram of this many bytes has left for the relay.
    std::function<void(std::size_t size)> Sent;

    // The payload is valid during the call, which must not destroy the association.
    std::function<void(const Address& source, std::string_view payload)> Received;

    // It could not be opened, broke off, or was closed by the core, which is no failure: the core does so
    // after a while without datagrams.
    net::LastCall<Result<void>> Ended;
  };

  // The relay and `pending`, from which waiting datagrams are taken, must outlive it.
  RelayAssociation(net::Loop& loop, const Relay& relay, const std::string& email, ByteBudget& pending,
                   Hooks hooks);
  RelayAssociation(const RelayAssociation&) = delete;
  ~RelayAssociation();

  // Fails with PendingLimit if there is no room to wait, and if the datagram is too large for the relay.
  Result<void> Send(const Address& target, std::string_view payload);

 private:
  void dial();
  void open(Result<RelayDial::Opened> opened);
  bool takePort(std::uint16_t port);
  void receive(const net::Path& path, std::span<char> datagram);
  void transmit(std::string_view packed, std::size_t size);
  void checkControl();

  struct Waiting {
    std::string Packed;
    std::size_t Size = 0;  // of the payload
  };
  static std::size_t costOf(const Waiting& datagram);

  net::Loop& loop_;
  const Relay& relay_;
  const std::string email_;
  const net::Ip source_;
  ByteBudget& pending_;
  Hooks hooks_;
  std::deque<Waiting> waiting_;
  std::unique_ptr<RelayDial> dial_;
  int dials_ = 0;
  std::unique_ptr<UdpPorts::Place> port_;  // null if the association may share it
  std::unique_ptr<net::Stream> control_;  // the core ends the association when this is closed
  std::unique_ptr<net::UdpSocket> socket_;  // null until the relay has answered
  net::Endpoint remote_;
};

}  // namespace servers
