#include "net/netstack/flow/udp.h"

#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

constexpr std::size_t headerSize = 8;

}  // namespace

std::optional<Datagram> ParseDatagram(const Packet& packet) {
  if (packet.Payload.size() < headerSize) return std::nullopt;
  const std::size_t size = Read16(packet.Payload, 4);
  if (size < headerSize || size > packet.Payload.size()) return std::nullopt;

  const std::string_view bytes = packet.Payload.substr(0, size);
  const bool isSound = Read16(bytes, 6) == 0
                           ? packet.Source.IsV4()  // only there the checksum is optional
                           : PayloadChecksum({packet.Source, packet.Destination, Protocol::Udp, bytes}) == 0;
  if (!isSound) return std::nullopt;
  return Datagram{{{packet.Destination, Read16(bytes, 2)}, {packet.Source, Read16(bytes, 0)}},
                  bytes.substr(headerSize)};
}

Result<void> SendDatagram(Outbox& outbox, const Path& path, std::string_view payload) {
  if (path.Local.Ip.IsV4() != path.Remote.Ip.IsV4() || !IsRoutable(path.Local.Ip) ||
      !IsRoutable(path.Remote.Ip))
    return Fail("invalid UDP addresses: {} -> {}", path.Local.Text(), path.Remote.Text());
  if (headerSize + payload.size() > LargestPayload(path.Local.Ip))
    return Fail("UDP datagram too large: {} bytes", payload.size());

  outbox.Add(path.Local.Ip, path.Remote.Ip, Protocol::Udp, headerSize + payload.size(),
             [&](std::span<char> message) {
               Write16(&message[0], path.Local.Port);
               Write16(&message[2], path.Remote.Port);
               Write16(&message[4], headerSize + payload.size());
               payload.copy(message.data() + headerSize, payload.size());
             });
  return {};
}

// An association is open until End, which may come from inside any call to the stack. From then on it
// receives nothing and counts as nothing.
UdpAssociation::UdpAssociation(const Ground& ground, const Path& path, std::chrono::milliseconds idleTimeout,
                               Hooks hooks)
    : Flow(ground.Table, Protocol::Udp, path),
      outbox_(ground.Outbox),
      idleTimeout_(idleTimeout),
      received_(std::make_shared<std::function<void(std::string_view)>>(std::move(hooks.Received))),
      ended_(std::move(hooks.Ended)),
      deadline_(Now() + idleTimeout),
      timer_(ground.Loop, [this] { expire(); }) {
  timer_.SetAt(deadline_);
}

void UdpAssociation::Input(std::string_view payload) {
  deadline_ = Now() + idleTimeout_;
  const auto received = received_;
  (*received)(payload);
}

Result<void> UdpAssociation::Send(std::string_view datagram) {
  if (failure_) return tl::unexpected(*failure_);
  return SendDatagram(*outbox_, path(), datagram);
}

void UdpAssociation::End(const Error& reason) {
  if (failure_) return;
  failure_ = reason;
  stopReceiving();
  charge({});
  timer_.Cancel();
  ended_(reason);
}

void UdpAssociation::OnIcmp(const IcmpError& error) {
  if (error.What == IcmpError::Kind::PortUnreachable) End(Error{"connection refused", {&Refused}});
}

void UdpAssociation::expire() {
  if (Now() < deadline_) return timer_.SetAt(deadline_);
  End(Error{"timed out", {&TimedOut}});
}

}  // namespace net::netstack
