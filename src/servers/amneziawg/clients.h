// Who is behind an address in the tunnel of one inbound.
#pragma once

#include "net/io/endpoint.h"
#include "net/io/token_bucket.h"
#include "net/wireguard/allowed_ips.h"
#include "servers/amneziawg/device_text.h"
#include "servers/relay/byte_budget.h"

namespace servers::amneziawg {

// A client keeps its object over changes, unless `Peer` changes in more than the email. All else belongs to
// the thread of the server's loop.
struct Client {
  amneziawg::Peer Peer;  // without its preshared key, addresses and forwarded ports
  ByteBudget WaitingDatagrams;  // for the relay
  std::size_t Connections = 0;  // over TCP, now
  net::TokenBucket Associations = {};  // see AssociationsOfClient
};

// A table of all clients at one time. It doesn't change, so any thread may read it.
class Clients {
 public:
  Clients() = default;

  // Takes the objects of clients that are in `former` too. The datagrams of all clients that wait for the
  // relay are taken from `waiting`, which must outlive them.
  Clients(std::span<const UsablePeer> peers, const Clients& former, ByteBudget& waiting);

  // Gives clients that were renamed since `former` their new emails. Call it on the thread of the loop.
  void Rename();

  // Returns null if the address belongs to nobody.
  const std::shared_ptr<Client>& OwnerOf(const net::Ip& address) const;

  // In the order of the peers.
  const std::vector<std::shared_ptr<Client>>& All() const { return clients_; }

  // Returns the single addresses whose owner in `next` is another one.
  std::vector<net::Ip> AddressesLostIn(const Clients& next) const;

 private:
  std::vector<std::shared_ptr<Client>> clients_;
  std::vector<std::pair<std::shared_ptr<Client>, std::string>> renamed_;
  std::unordered_map<std::string_view, std::size_t> byKey_;  // positions in clients_
  net::wireguard::AllowedIps addresses_;  // the owners are positions in clients_
  std::vector<std::pair<net::Ip, std::size_t>> single_;  // prefixes of one address, with their owners
};

}  // namespace servers::amneziawg
