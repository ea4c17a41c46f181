#include "servers/tuic/udp_relay.h"

namespace servers::tuic {
namespace {

constexpr std::size_t mostAssociations = 256;
constexpr std::size_t mostWaitingBytes = 512 << 10;  // all associations can open at once, each with a packet
constexpr std::chrono::seconds longestIdle(300);

// With the longest header, a fragment still fits the smallest datagram that QUIC guarantees.
constexpr std::size_t datagramFragment = 850;
constexpr std::size_t streamFragment = 8192;

}  // namespace

UdpRelay::UdpRelay(const Sources& sources)
    : sources_(sources),
      waiting_(mostWaitingBytes, &sources.Waiting),
      replies_(sources.Connection),
      fromDatagrams_(sources.LargestPacket),
      fromStreams_(sources.LargestPacket) {}

UdpRelay::~UdpRelay() {
  while (!associations_.empty()) close(associations_.begin());
}

void UdpRelay::Relay(Carrier carrier, const Packet& packet) {
  if (!IsValid(packet)) return sources_.Log.Warn("udp-malformed", "UDP packet rejected");
  Reassembler& reassembler = carrier == Carrier::Stream ? fromStreams_ : fromDatagrams_;
  const auto datagram = reassembler.Feed(packet, net::Now());
  if (!datagram) return;
  Association* const association = findOrOpen(packet.AssocID, carrier);
  if (!association) return sources_.Log.Warn("udp-malformed", "UDP packet rejected");
  association->LastActive = net::Now();
  const auto sent = association->Relay->Send(datagram->Target, datagram->Data);
  if (sent) return;
  if (sent.error().Is(PendingLimit))
    return sources_.Log.Warn("udp-queue", "UDP relay packet could not be queued: {}", sent.error().Text);
  sources_.Log.Warn("udp-send", "UDP relay request failed: {}", sent.error().Text);
}

void UdpRelay::Dissociate(std::uint16_t assocID) {
  forgetFragments(assocID);
  const auto place = associations_.find(assocID);
  if (place == associations_.end()) return;
  close(place);
  sources_.Log.Write(logger::Level::Debug, "UDP association {} closed", assocID);
}

void UdpRelay::ReapIdle() {
  for (auto place = associations_.begin(); place != associations_.end();) {
    const auto next = std::next(place);
    if (place->second.LastActive + longestIdle < net::Now()) close(place);
    place = next;
  }
}

// Returns null if the user has too many flows, or opens them too fast.
UdpRelay::Association* UdpRelay::findOrOpen(std::uint16_t assocID, Carrier carrier) {
  const auto known = associations_.find(assocID);
  if (known != associations_.end()) return &known->second;
  if (!sources_.User.Associations.Take(AssociationsOfClient, net::Now())) return nullptr;
  if (associations_.size() >= mostAssociations) closeLongestIdle();
  if (sources_.User.Flows >= MostFlows) return nullptr;
  Association& association = associations_[assocID] = {.Carrier = carrier};
  ++sources_.User.Flows;
  open(assocID, association);
  return &association;
}

// Some clients open an association for each DNS query and never close it.
void UdpRelay::closeLongestIdle() {
  close(
      std::ranges::min_element(associations_, {}, [](const auto& entry) { return entry.second.LastActive; }));
}

void UdpRelay::open(std::uint16_t assocID, Association& association) {
  const auto opened = [this, &association, assocID] {
    association.IsOpen = true;
    sources_.Log.Write(logger::Level::Debug, "UDP association {} started", assocID);
  };
  const auto countSent = [this](std::size_t size) {
    sources_.User.Moved.Up += static_cast<std::int64_t>(size);
    sources_.User.LastActive = net::Now();
  };
  const auto received = [this, &association, assocID](const Address& source, std::string_view payload) {
    reply(assocID, association, source, payload);
  };
  const auto ended = [this, assocID](const Result<void>& reason) { end(assocID, reason); };
  association.Relay = std::make_unique<RelayAssociation>(
      sources_.Loop, sources_.Relay, sources_.Relay.IdOf(sources_.User.Client), waiting_,
      RelayAssociation::Hooks{opened, countSent, received, ended});
}

void UdpRelay::reply(std::uint16_t assocID, Association& association, const Address& source,
                     std::string_view payload) {
  if (payload.size() > sources_.LargestPacket) return;
  sources_.User.Moved.Down += static_cast<std::int64_t>(payload.size());
  association.LastActive = sources_.User.LastActive = net::Now();

  const std::size_t size = association.Carrier == Carrier::Stream ? streamFragment : datagramFragment;
  const std::size_t count = std::max<std::size_t>(1, (payload.size() + size - 1) / size);
  Packet fragment{.AssocID = assocID,
                  .PktID = ++association.LastPktID,
                  .FragTotal = static_cast<std::uint8_t>(count),
                  .Address = source};
  for (; fragment.FragID < count; ++fragment.FragID, fragment.Address.reset()) {
    fragment.Data = payload.substr(fragment.FragID * size, size);
    const auto sent = send(association.Carrier, fragment);
    if (!sent) return sources_.Log.Warn("udp-response", "UDP relay response failed: {}", sent.error().Text);
  }
}

Result<void> UdpRelay::send(Carrier carrier, const Packet& fragment) {
  if (carrier == Carrier::Stream) {
    replies_.Send(WritePacket(fragment));
    return {};
  }
  const Result<void> sent = sources_.Connection.SendDatagram(WritePacket(fragment));
  // A full queue loses datagrams, as the network may.
  return sent || sent.error().Is(net::quic::DatagramQueueFull) ? Result<void>() : sent;
}

void UdpRelay::end(std::uint16_t assocID, const Result<void>& reason) {
  const auto place = associations_.find(assocID);
  if (!reason && place->second.IsOpen)
    sources_.Log.Warn("udp-receive", "UDP relay receive failed: {}", reason.error().Text);
  if (!reason && !place->second.IsOpen)
    sources_.Log.Warn("udp-dial", "UDP relay could not be opened: {}", reason.error().Text);
  forgetFragments(assocID);
  close(place);
}

void UdpRelay::forgetFragments(std::uint16_t assocID) {
  fromDatagrams_.Forget(assocID);
  fromStreams_.Forget(assocID);
}

void UdpRelay::close(Associations::iterator place) {
  associations_.erase(place);
  --sources_.User.Flows;
}

}  // namespace servers::tuic
