#include "servers/amneziawg/clients.h"

namespace servers::amneziawg {
namespace {

// All flows that a client may have can open at once, each with a whole packet.
constexpr std::size_t mostWaitingBytes = 2 << 20;

// Returns the peer without what may change while its client stays connected.
Peer lastingOf(Peer peer) {
  peer.PresharedKey.clear();
  peer.AllowedIPs.clear();
  peer.ForwardedPorts.clear();
  return peer;
}

// Whether nothing has changed but perhaps the email.
bool isSame(const Peer& known, Peer peer) {
  if (peer.TrafficID != 0) peer.Email = known.Email;
  return peer == known;
}

}  // namespace

Clients::Clients(std::span<const UsablePeer> peers, const Clients& former, ByteBudget& waiting) {
  clients_.reserve(peers.size());
  byKey_.reserve(peers.size());
  for (const UsablePeer& peer : peers) {
    const std::size_t position = clients_.size();
    const auto known = former.byKey_.find(peer.PublicKey);
    Peer lasting = lastingOf(peer);
    if (known != former.byKey_.end() && isSame(former.clients_[known->second]->Peer, lasting)) {
      clients_.push_back(former.clients_[known->second]);
      if (clients_.back()->Peer.Email != lasting.Email)
        renamed_.emplace_back(clients_.back(), std::move(lasting.Email));
    } else {
      clients_.push_back(
          std::shared_ptr<Client>(new Client{std::move(lasting), ByteBudget(mostWaitingBytes, &waiting)}));
    }
    byKey_.emplace(clients_.back()->Peer.PublicKey, position);
    for (const net::Prefix& prefix : peer.Prefixes) {
      addresses_.Add(prefix, position);
      const std::string& bytes = prefix.Network.Bytes;
      if (prefix.Bits == static_cast<int>(bytes.size()) * 8)
        single_.emplace_back(net::Ip::FromBytes(bytes), position);
    }
  }
}

void Clients::Rename() {
  for (auto& [client, email] : std::exchange(renamed_, {})) client->Peer.Email = std::move(email);
}

const std::shared_ptr<Client>& Clients::OwnerOf(const net::Ip& address) const {
  static const std::shared_ptr<Client> nobody;
  const auto position = addresses_.Find(net::wireguard::AsBytes(address.View()));
  return position ? clients_[*position] : nobody;
}

std::vector<net::Ip> Clients::AddressesLostIn(const Clients& next) const {
  std::vector<net::Ip> lost;
  for (const auto& [address, owner] : single_)
    if (next.OwnerOf(address) != clients_[owner]) lost.push_back(address);
  return lost;
}

}  // namespace servers::amneziawg
