#include "servers/amneziawg/udp_relay.h"

#include "base/text/text.h"

namespace servers::amneziawg {
namespace {

constexpr std::chrono::seconds longestSilence(120);
constexpr std::chrono::seconds betweenChecks(10);

}  // namespace

UdpRelay::UdpRelay(const Sources& sources)
    : sources_(sources), timer_(sources.Loop, [this] { closeIdle(); }) {}

void UdpRelay::Carry(const std::shared_ptr<Client>& client, const net::Path& path,
                     std::string_view datagram) {
  const auto known = associations_.find(path.Remote);
  if (known == associations_.end() && !client->Associations.Take(AssociationsOfClient, net::Now())) return;
  Association& association = known != associations_.end() ? known->second : open(client, path.Remote);
  association.Place->Touch();
  const auto sent = association.Relay->Send({.Ip = path.Local.Ip, .Port = path.Local.Port}, datagram);
  if (!sent)
    sources_.Log.Warn("udp-send", "amneziawgnet: UDPRelay: send to {}: {}", path.Local.Text(),
                      sent.error().Text);
}

void UdpRelay::CloseLostIn(const Clients& next) {
  std::erase_if(associations_, [&](const auto& entry) {
    const auto& [port, association] = entry;
    return next.OwnerOf(port.Ip) != association.Owner;
  });
}

UdpRelay::Association& UdpRelay::open(const std::shared_ptr<Client>& client, const net::Endpoint& port) {
  auto place = sources_.Limits.Enter(client.get(), [this, port] { associations_.erase(port); });
  Association& association = associations_[port];
  association.Owner = client;
  association.LastReply = net::Now();
  association.Place = std::move(place);
  const auto received = [this, port, &association](const Address& source, std::string_view payload) {
    reply(port, association, source, payload);
  };
  const auto ended = [this, port, &association](const Result<void>& reason) {
    if (!reason)
      sources_.Log.Warn("udp-relay", "amneziawgnet: datagrams of {}: {}",
                        Quoted(association.Owner->Peer.Email), reason.error().Text);
    associations_.erase(port);
  };
  const auto countSent = [this, client](std::size_t size) {
    sources_.Meter.Count(client, &MovedBytes::Up, size);
  };
  association.Relay = std::make_unique<RelayAssociation>(
      sources_.Loop, sources_.Relay, sources_.Relay.IdOf(client->Peer), client->WaitingDatagrams,
      RelayAssociation::Hooks{.Opened = [] {}, .Sent = countSent, .Received = received, .Ended = ended});
  if (!timer_.IsSet()) timer_.SetAt(net::Now() + betweenChecks);
  return association;
}

void UdpRelay::reply(const net::Endpoint& port, Association& association, const Address& source,
                     std::string_view payload) {
  sources_.Meter.Count(association.Owner, &MovedBytes::Down, payload.size());
  association.LastReply = net::Now();
  association.Place->Touch();
  const auto literal = source.Name.empty() ? source.Ip : net::Ip::Parse(source.Name);
  const auto sent = literal ? sources_.Stack.SendUdp({{*literal, source.Port}, port}, payload)
                            : tl::unexpected(literal.error());
  if (!sent) sources_.Log.Warn("udp-reply", "amneziawgnet: UDPRelay: reply write: {}", sent.error().Text);
}

// Only replies keep an association: after a silence, the next datagram may find another way.
void UdpRelay::closeIdle() {
  const net::Moment oldest = net::Now() - longestSilence;
  std::erase_if(associations_, [&](const auto& entry) { return entry.second.LastReply < oldest; });
  if (!associations_.empty()) timer_.SetAt(net::Now() + betweenChecks);
}

}  // namespace servers::amneziawg
