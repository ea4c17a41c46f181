#include "servers/amneziawg/kernel_peers.h"

#include <set>

#include "base/secrets/wireguard_keys.h"
#include "base/text/host_port.h"
#include "base/text/text.h"

namespace servers::amneziawg {
namespace {

constexpr std::int64_t sightingLifetime = 1800;  // seconds

Result<std::int64_t> readNumber(std::string_view name, const std::string& text) {
  if (const auto number = ParseInteger(text)) return *number;
  return Fail("amneziawgkern: parsing {} {}: not a number", name, Quoted(text));
}

std::string hostOf(const std::string& endpoint) {
  return std::string(WithoutBrackets(endpoint.substr(0, endpoint.rfind(':'))));
}

void noteAddress(std::map<std::string, std::int64_t>& addresses, const KernelPeer& peer, std::int64_t now) {
  const std::int64_t oldest = now - sightingLifetime;
  std::erase_if(addresses, [&](const auto& sighting) { return sighting.second < oldest; });
  const std::string host = hostOf(peer.Endpoint);
  if (host.empty() || peer.LatestHandshake < std::max<std::int64_t>(oldest, 1) || peer.LatestHandshake > now)
    return;
  std::int64_t& seen = addresses[host];
  seen = std::max(seen, peer.LatestHandshake);
}

}  // namespace

Result<std::vector<KernelPeer>> ParseDump(std::string_view dump) {
  std::vector<KernelPeer> peers;
  bool isInterface = true;  // the first line
  for (const std::string& line : Split(dump, '\n')) {
    const std::vector<std::string> fields = Split(Trim(line), '\t');
    if (std::exchange(isInterface, false) || fields.size() < 7) continue;
    peers.push_back({.PublicKey = fields[0],
                     .Endpoint = fields[2] == "(none)" ? "" : fields[2],
                     .LatestHandshake = TRY(readNumber("handshake", fields[4])),
                     .RxBytes = TRY(readNumber("rx", fields[5])),
                     .TxBytes = TRY(readNumber("tx", fields[6]))});
  }
  return peers;
}

std::vector<ClientTrafficDelta> KernelPeers::Read(const Instance& instance,
                                                  std::span<const KernelPeer> reading, UnixMs now,
                                                  Counted counted) {
  std::map<std::string, const Peer*> clients;  // by public key, as the kernel writes it
  for (const Peer& peer : instance.Peers)
    if (const auto key = KeyToBase64(peer.PublicKey)) clients.emplace(*key, &peer);

  const auto inbounds = peers_.Lock();
  std::vector<ClientTrafficDelta> deltas;
  std::map<std::string, Known> peers;
  std::map<std::string, Known>& before = (*inbounds)[instance.Id];
  for (const KernelPeer& peer : reading) {
    const auto client = clients.find(peer.PublicKey);
    if (client == clients.end()) continue;
    Known known = before[peer.PublicKey];
    const MovedBytes counters{peer.RxBytes, peer.TxBytes};
    const auto [up, down] = Growth(std::exchange(known.Counted, counters), counters);
    const ClientTrafficDelta delta{.TrafficID = client->second->TrafficID,
                                   .Email = client->second->Email,
                                   .InboundID = instance.Id,
                                   .InboundTag = instance.Tag,
                                   .Up = up,
                                   .Down = down};
    if (counted == Counted::Return && HasMoved(delta)) deltas.push_back(delta);
    known.Email = delta.Email;
    known.LatestHandshake = peer.LatestHandshake;
    noteAddress(known.Addresses, peer, now / 1000);
    peers.emplace(peer.PublicKey, std::move(known));
  }
  before = std::move(peers);
  return deltas;
}

void KernelPeers::Forget(std::int64_t inboundId) {
  const auto inbounds = peers_.Lock();
  inbounds->erase(inboundId);
}

ClientIPs KernelPeers::GetClientIPs() const {
  const auto inbounds = peers_.Lock();
  ClientIPs clients;
  for (const auto& [id, peers] : *inbounds)
    for (const auto& [key, peer] : peers)
      for (const auto& [address, seen] : peer.Addresses) AddSighting(clients, peer.Email, address, seen);
  return clients;
}

std::vector<std::string> KernelPeers::GetOnlineClients(UnixMs now) const {
  const auto inbounds = peers_.Lock();
  std::set<std::string> emails;
  for (const auto& [id, peers] : *inbounds)
    for (const auto& [key, peer] : peers)
      if (peer.LatestHandshake > 0 && peer.LatestHandshake >= now / 1000 - OnlineWindow)
        emails.insert(peer.Email);
  return {emails.begin(), emails.end()};
}

}  // namespace servers::amneziawg
