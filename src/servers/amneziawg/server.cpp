#include "servers/amneziawg/server.h"

#include "base/encoding/encoding.h"
#include "base/maps.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/protocols/forwarded_ports.h"
#include "servers/amneziawg/port_forwards.h"
#include "servers/amneziawg/tcp_relay.h"
#include "servers/amneziawg/udp_relay.h"

namespace servers::amneziawg {
namespace {

constexpr std::size_t mostUnsentBytes = 16 << 20;

// With the headers, prefix and padding of a tunnel it fits a line of 1,280 bytes. Apps on such a line send
// larger packets nevertheless, and lose them.
constexpr std::size_t largestUpload = 1100;

// Returns the first address of one family.
std::optional<net::Ip> firstAddressOf(const UsablePeer& peer, std::size_t size) {
  for (const net::Prefix& prefix : peer.Prefixes)
    if (prefix.Network.Bytes.size() == size) return net::Ip::FromBytes(prefix.Network.Bytes);
  return std::nullopt;
}

std::vector<ForwardTarget> forwardsOf(const Instance& instance, std::span<const UsablePeer> peers,
                                      const Clients& clients) {
  std::vector<ForwardTarget> targets;
  for (std::size_t i = 0; i < peers.size(); ++i) {
    const ForwardedPorts ports(peers[i].ForwardedPorts);
    if (ports.IsEmpty()) continue;
    auto address = firstAddressOf(peers[i], 4);
    if (!address && instance.Server.IPv6Enabled) address = firstAddressOf(peers[i], 16);
    if (address) targets.push_back({clients.All()[i], *address, ports.Expand()});
  }
  return targets;
}

// In hex.
std::string keyOf(const net::wireguard::PeerStatus& peer) {
  return HexEncode(net::wireguard::AsText(peer.PublicKey));
}

ClientDiagnostic diagnosticOf(const Peer& peer, const net::wireguard::PeerStatus* status) {
  ClientDiagnostic client{.Email = peer.Email, .AllowedIPs = Join(peer.AllowedIPs, ", ")};
  if (!status) return client;
  client.LastHandshake = status->LastHandshake;
  client.RxBytes = status->ReceivedBytes;
  client.TxBytes = status->SentBytes;
  if (status->Endpoint) client.Endpoint = status->Endpoint->Text();
  return client;
}

}  // namespace

// A new configuration, made by the caller's thread: with tens of thousands of clients that takes long. Once
// it is applied, this holds the former tables, which the caller's thread destroys.
struct Change {
  net::wireguard::Engine::Plan Device;
  Clients Known;
  std::vector<net::Ip> LostAddresses;  // that have another owner now
  std::vector<ForwardTarget> Forwards;
};

// All but the loop belongs to the loop's thread. What the caller's thread reads changes only while the caller
// waits.
struct Server::Parts {
  Parts(const Options& options, const Instance& instance) : InboundId(instance.Id), Relay(options.Relay) {}

  Result<void> Open(const Options& options, const Instance& instance);
  Result<void> Apply(Change& change);
  void ForwardPorts() { ForwardsAreOpen = Forwards->Forward(ForwardTargets); }

  // For the caller's thread.
  std::vector<net::wireguard::PeerStatus> Connected(UnixMs now) const {
    std::vector<net::wireguard::PeerStatus> peers;
    Loop->Call([&] { peers = Tunnel->Outside().PeersSeenSince(now - OnlineWindow * 1000); });
    std::erase_if(peers, [](const auto& peer) { return !peer.Endpoint; });
    return peers;
  }
  void RetryForwards() {
    if (!ForwardsAreOpen) Loop->Call([this] { ForwardPorts(); });
  }

  const std::int64_t InboundId;
  std::string Tag;  // the inbound's; belongs to the caller's thread
  const servers::Relay Relay;
  TrafficLog Log;
  ByteBudget WaitingDatagrams{mostUnsentBytes};
  amneziawg::Meter Meter;
  Clients Known;
  FlowLimits Limits{FlowLimits::ForDatagrams};
  std::unique_ptr<amneziawg::Tunnel> Tunnel;
  std::unique_ptr<TcpRelay> Tcp;
  std::unique_ptr<UdpRelay> Udp;
  std::unique_ptr<PortForwards> Forwards;
  std::vector<ForwardTarget> ForwardTargets;
  bool ForwardsAreOpen = true;
  std::optional<Instance> Applied;
  std::unique_ptr<net::Loop> Loop;
};

Result<void> Server::Parts::Open(const Options& options, const Instance& instance) {
  Tunnel::Options tunnel{.Listen = options.Listen,
                         .Addresses = instance.Addresses(),
                         .MTU = EffectiveMTU(instance.Server.MTU, instance.Server.S4),
                         .LargestFromPeers = largestUpload};
  if (options.LogsHandshakes) tunnel.DebugName = fmt::format("(awg#{}) ", instance.Id);
  const auto accept = [this](const net::Path& path, std::unique_ptr<net::Stream> stream) {
    if (const auto& client = Known.OwnerOf(path.Remote.Ip)) Tcp->Carry(client, path, std::move(stream));
  };
  const auto receive = [this](const net::Path& path, std::string_view datagram) {
    if (const auto& client = Known.OwnerOf(path.Remote.Ip)) Udp->Carry(client, path, datagram);
  };
  Tunnel = TRY(Tunnel::Open(*Loop, tunnel, {.Accepted = accept, .Received = receive}));
  Tcp = std::make_unique<TcpRelay>(*Loop, Relay, Meter, Log);
  Udp = std::make_unique<UdpRelay>(UdpRelay::Sources{*Loop, Relay, Tunnel->Inside(), Limits, Meter, Log});
  Forwards =
      std::make_unique<PortForwards>(PortForwards::Sources{*Loop, InboundId, Tunnel->Inside(), Meter, Log});
  return {};
}

Result<void> Server::Parts::Apply(Change& change) {
  const Result<void> listening = Tunnel->Outside().Apply(change.Device);
  if (!Tunnel->Outside().Port()) return listening;
  // The next owner of an address inherits nothing.
  for (const auto& lost : {change.LostAddresses, Tcp->AddressesLostIn(change.Known)})
    for (const net::Ip& address : lost) Tunnel->Inside().EndFlowsOf(address);
  Udp->CloseLostIn(change.Known);
  std::swap(Known, change.Known);
  Known.Rename();
  ForwardTargets = std::move(change.Forwards);
  ForwardPorts();
  return listening;
}

Server::Server(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}

Server::~Server() {
  parts_->Loop->Call([this] {
    parts_->Tunnel.reset();
    parts_->Tcp.reset();
    parts_->Udp.reset();
    parts_->Forwards.reset();
  });
}

Result<std::unique_ptr<Server>> Server::Start(const Options& options, const Instance& instance) {
  auto parts = std::make_unique<Parts>(options, instance);
  parts->Loop = TRY(net::Loop::Start(instance.InterfaceName()));
  std::unique_ptr<Server> server(new Server(std::move(parts)));
  Result<void> opened;
  server->parts_->Loop->Call([&] { opened = server->parts_->Open(options, instance); });
  TRY(opened);
  TRY(Wrap(server->configure(instance), "amneziawgnet: bring up inbound {}", instance.Id));
  return server;
}

Result<void> Server::Update(const Instance& instance) {
  return Wrap(configure(instance), "amneziawgnet: reconfigure inbound {}", instance.Id);
}

Result<void> Server::configure(const Instance& instance) {
  parts_->Tag = instance.Tag;
  if (instance == parts_->Applied) {
    parts_->RetryForwards();
    return {};
  }
  std::vector<std::string> warnings;
  const std::vector<UsablePeer> peers = UsablePeers(instance, warnings);
  auto privateKey = TRY(Wrap(KeyToHex(instance.Server.PrivateKey), "invalid server private key"));
  const std::string text = TRY(DeviceLines(privateKey, instance.Port, instance.Server)) + PeerLines(peers);
  net::wireguard::Config config = TRY(net::wireguard::ParseConfig(text));
  std::ranges::move(config.Warnings, std::back_inserter(warnings));
  Change change{.Device = parts_->Tunnel->Outside().Prepare(std::move(config)),
                .Known = Clients(peers, parts_->Known, parts_->WaitingDatagrams)};
  change.LostAddresses = parts_->Known.AddressesLostIn(change.Known);
  change.Forwards = forwardsOf(instance, peers, change.Known);
  parts_->Applied.reset();  // a failure may leave some of it applied
  Result<void> applied;
  parts_->Loop->Call([&] { applied = parts_->Apply(change); });
  TRY(applied);
  parts_->Applied = instance;
  for (const std::string& warning : warnings)
    logger::Warning("amneziawgnet: inbound {}: {}", instance.Id, warning);
  return {};
}

std::vector<ClientTrafficDelta> Server::CollectTraffic() {
  std::vector<ClientTrafficDelta> traffic;
  parts_->Loop->Call([&] { traffic = parts_->Meter.Collect(); });
  for (ClientTrafficDelta& delta : traffic) {
    delta.InboundID = parts_->InboundId;
    delta.InboundTag = parts_->Tag;
  }
  return traffic;
}

std::vector<Whereabout> Server::Connected(UnixMs now) const {
  std::vector<Whereabout> clients;
  for (const auto& peer : parts_->Connected(now))
    clients.push_back({.PublicKey = keyOf(peer),
                       .Endpoint = peer.Endpoint->Text(),
                       .Own = peer.Own.Text(),
                       .LastHandshake = peer.LastHandshake});
  return clients;
}

void Server::Greet(std::span<const Whereabout> clients) {
  parts_->Loop->Call([&] {
    for (const Whereabout& client : clients) {
      const auto key = HexDecode(client.PublicKey);
      const auto remote = net::Endpoint::Parse(client.Endpoint);
      net::wireguard::Key peer;
      if (!key || key->size() != peer.size() || !remote) continue;
      std::ranges::copy(*key, peer.begin());
      parts_->Tunnel->Outside().Greet(peer,
                                      {net::Endpoint::Parse(client.Own).value_or(net::Endpoint()), *remote});
    }
  });
}

void Server::AddClientIPs(ClientIPs& clients, UnixMs now) const {
  const std::vector<net::wireguard::PeerStatus> statuses = parts_->Connected(now);
  std::unordered_map<std::string, const net::wireguard::PeerStatus*> byKey;
  for (const auto& status : statuses) byKey[keyOf(status)] = &status;
  for (const auto& client : parts_->Known.All())
    if (const auto peer = byKey.find(client->Peer.PublicKey); peer != byKey.end())
      AddSighting(clients, client->Peer.Email, peer->second->Endpoint->Ip.Text(),
                  peer->second->LastHandshake / 1000);
}

Diagnostics Server::Diagnose(std::span<const Peer> peers) {
  Diagnostics diagnostics{.Running = true};
  std::vector<net::wireguard::PeerStatus> statuses;
  parts_->Loop->Call([&] {
    diagnostics.ListenPort = parts_->Tunnel->Outside().Port();
    statuses = parts_->Tunnel->Outside().Peers();
  });
  diagnostics.Peers = statuses.size();
  std::unordered_map<std::string, const net::wireguard::PeerStatus*> byKey;
  for (const auto& status : statuses) byKey[keyOf(status)] = &status;
  for (const Peer& peer : peers) {
    const auto key = KeyToHex(peer.PublicKey);
    if (!key) continue;
    diagnostics.Clients.push_back(diagnosticOf(peer, ValueIn(byKey, *key).value_or(nullptr)));
  }
  return diagnostics;
}

}  // namespace servers::amneziawg
