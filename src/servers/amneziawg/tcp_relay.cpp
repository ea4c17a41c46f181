#include "servers/amneziawg/tcp_relay.h"

#include "base/text/text.h"

namespace servers::amneziawg {

void TcpRelay::Carry(const std::shared_ptr<Client>& client, const net::Path& path,
                     std::unique_ptr<net::Stream> stream) {
  if (client->Connections >= MostConnections)
    return log_.Warn("connections", "amneziawgnet: {} has more than {} connections",
                     Quoted(client->Peer.Email), MostConnections);
  const auto place = connections_.insert(connections_.end(), {client, path.Remote.Ip});
  ++client->Connections;
  const auto ended = [this, place, target = path.Local](const Result<void>& reason) {
    if (!reason)
      log_.Warn("connect", "amneziawgnet: connect {} for {}: {}", target.Text(),
                Quoted(place->Owner->Peer.Email), reason.error().Text);
    close(place);
  };
  const auto count = [this, client](std::int64_t MovedBytes::*direction) {
    return [this, client, direction](std::size_t bytes) { meter_.Count(client, direction, bytes); };
  };
  place->Stream = std::make_unique<RelayedStream>(
      loop_, relay_, relay_.IdOf(client->Peer), Address{.Ip = path.Local.Ip, .Port = path.Local.Port},
      std::move(stream),
      RelayedStream::Hooks{
          .Uploaded = count(&MovedBytes::Up), .Downloaded = count(&MovedBytes::Down), .Ended = ended});
}

std::vector<net::Ip> TcpRelay::AddressesLostIn(const Clients& next) const {
  std::vector<net::Ip> lost;
  for (const Connection& connection : connections_)
    if (next.OwnerOf(connection.Address) != connection.Owner) lost.push_back(connection.Address);
  return lost;
}

void TcpRelay::close(Connections::iterator connection) {
  --connection->Owner->Connections;
  connections_.erase(connection);
}

}  // namespace servers::amneziawg
