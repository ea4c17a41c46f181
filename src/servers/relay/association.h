// One socket of a client through which it exchanges datagrams with any number of targets, carried through the
// inbound's relay. It belongs to the thread of its loop.
//
// It opens by itself. Datagrams that can't leave yet wait in order, as far as there is room.
#pragma once

#include "net/io/token_bucket.h"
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

    // Datagrams with so many bytes have left for the relay.
    std::function<void(std::size_t size)> Sent;

    // The payload is valid during the call, which must not destroy the association.
    std::function<void(const Address& source, std::string_view payload)> Received;

    // It could not be opened, broke off, or was closed by the core, which is no failure: the core does so
    // after a while without datagrams, and at once if it doesn't let the first one pass.
    net::LastCall<Result<void>> Ended;
  };

  // For `id`, see RelayDial. The relay and `pending`, from which waiting datagrams are taken, must outlive
  // it.
  RelayAssociation(net::Loop& loop, const Relay& relay, const std::string& id, ByteBudget& pending,
                   Hooks hooks);
  RelayAssociation(const RelayAssociation&) = delete;
  ~RelayAssociation() { pending_.Return(cost_); }

  // Fails with PendingLimit if there is no room to wait, and if the datagram is too large for the relay.
  Result<void> Send(const Address& target, std::string_view payload);

 private:
  void open(Result<RelayDial::Opened> opened);
  void run();
  void transmit();
  void receive();

  ByteBudget& pending_;
  Hooks hooks_;
  std::optional<Address> first_;  // the target of the first datagram
  std::string unsent_;
  std::size_t unsentPayload_ = 0;  // bytes
  std::size_t cost_ = 0;  // what was taken from pending_
  std::string received_;  // the beginning of a frame
  std::unique_ptr<RelayDial> dial_;
  std::unique_ptr<net::Stream> connection_;  // null until it is opened
};

}  // namespace servers
