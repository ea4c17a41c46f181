#include "net/netstack/ip/icmp.h"

#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

constexpr std::size_t headerSize = 8;
constexpr std::size_t shortestQuote = 8;  // after the IP header
constexpr std::size_t longestQuote = 512;
constexpr std::uint8_t v6TooBig = 2;  // IPv4 needs none: routers may fragment all that the stack sends

// The numbers that differ between the two families.
struct Dialect {
  netstack::Protocol Protocol;
  std::uint8_t EchoRequest;
  std::uint8_t EchoReply;
  std::uint8_t Unreachable;
  std::uint8_t PortCode;
};

Dialect dialectOf(const Packet& packet) {
  return packet.Source.IsV4() ? Dialect{Protocol::Icmp, 8, 0, 3, 3}
                              : Dialect{Protocol::Icmp6, 128, 129, 1, 4};
}

std::optional<IcmpError> parseError(const Packet& packet, IcmpError::Kind kind) {
  const auto quoted = ParseQuotedPacket(packet.Payload.substr(headerSize));
  if (!quoted || quoted->Source != packet.Destination || quoted->Payload.size() < shortestQuote)
    return std::nullopt;
  if (quoted->Fragment && quoted->Fragment->Offset != 0) return std::nullopt;
  // Only the destination knows its ports. Otherwise one peer could end the flows of another.
  if (kind == IcmpError::Kind::PortUnreachable && packet.Source != quoted->Destination) return std::nullopt;
  const Path path{{quoted->Source, Read16(quoted->Payload, 0)},
                  {quoted->Destination, Read16(quoted->Payload, 2)}};
  return IcmpError{kind, quoted->Protocol, path, Read32(quoted->Payload, 4), Read32(packet.Payload, 4)};
}

}  // namespace

std::optional<IcmpError> HandleIcmp(Outbox& outbox, const Packet& packet) {
  using enum IcmpError::Kind;
  const Dialect dialect = dialectOf(packet);
  if (packet.Protocol != dialect.Protocol || packet.Payload.size() < headerSize ||
      PayloadChecksum(packet) != 0)
    return std::nullopt;

  const std::uint8_t type = Read8(packet.Payload, 0);
  if (type == dialect.Unreachable)
    return parseError(packet, Read8(packet.Payload, 1) == dialect.PortCode ? PortUnreachable : Unreachable);
  if (type == v6TooBig && dialect.Protocol == Protocol::Icmp6) return parseError(packet, TooBig);
  if (type == dialect.EchoRequest) {
    outbox.Add(packet.Destination, packet.Source, dialect.Protocol, packet.Payload.size(),
               [&](std::span<char> reply) {
                 std::ranges::copy(packet.Payload, reply.begin());
                 reply[0] = dialect.EchoReply;
               });
  }
  return std::nullopt;
}

void SendPortUnreachable(Outbox& outbox, const Packet& packet) {
  if (packet.Bytes.empty()) return;
  const Dialect dialect = dialectOf(packet);
  const std::string_view quote = packet.Bytes.substr(0, longestQuote);
  outbox.Add(packet.Destination, packet.Source, dialect.Protocol, headerSize + quote.size(),
             [&](std::span<char> message) {
               std::ranges::fill(message.first(headerSize), '\0');
               message[0] = dialect.Unreachable;
               message[1] = dialect.PortCode;
               std::ranges::copy(quote, message.begin() + headerSize);
             });
}

}  // namespace net::netstack
