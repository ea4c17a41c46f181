/*
 * Translates between raw bytes and Packet in both directions. ParseQuotedPacket picks the parser
 * by version and checks the addresses; ParsePacket builds on it and also demands the full length
 * and, for IPv4, a right header checksum. In the other direction, HeaderSize tells how much room
 * WriteHeader will fill, so both need the same Packet with its Fragment already set. Checksums of
 * headers and payloads share sum and checksum.
 */
#include "net/netstack/ip/packet.h"

#include <cstring>

#include <arpa/inet.h>

#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

constexpr std::size_t v4HeaderSize = 20;
constexpr std::size_t v6HeaderSize = 40;
constexpr std::size_t extensionUnit = 8;
constexpr std::uint16_t v4MoreFragments = 0x2000;
constexpr char hopLimit = 64;

// The extension headers of IPv6.
enum : std::uint8_t { hopOptions = 0, routing = 43, fragmentHeader = 44, destinationOptions = 60 };

// Adds words in the machine's byte order, which changes nothing but the byte order of the result.
std::uint64_t sum(std::string_view bytes) {
  // The 64-bit total collects the carries of 32-bit words. Folding it to 16 bits later gives the
  // same result as adding 16-bit words.
  std::uint64_t total = 0;
  const char* at = bytes.data();
  std::size_t left = bytes.size();
  for (std::uint32_t words[4]; left >= sizeof words; at += sizeof words, left -= sizeof words) {
    std::memcpy(words, at, sizeof words);
    total += std::uint64_t{words[0]} + words[1] + words[2] + words[3];
  }
  // Up to 15 bytes are left. The zeros behind them also pad an odd last byte, as the checksum
  // requires.
  std::uint32_t rest[4]{};
  std::copy_n(at, left, reinterpret_cast<char*>(rest));
  return total + rest[0] + rest[1] + rest[2] + rest[3];
}

// Folds the carries back in and inverts the result. Data that includes its right checksum folds to
// 0xffff, as 0x1fffe does (0xfffe + 1), and so yields 0.
std::uint16_t checksum(std::uint64_t total) {
  while (total >> 16) total = (total & 0xffff) + (total >> 16);
  return ntohs(~total);
}

int versionOf(std::string_view bytes) { return Read8(bytes, 0) >> 4; }

// A packet at offset 0 with nothing to follow is whole, even if it has a fragment header, so it
// bypasses reassembly.
std::optional<Fragment> fragmentOf(std::uint32_t id, std::size_t offset, bool moreFollow) {
  if (offset == 0 && !moreFollow) return std::nullopt;
  return Fragment{id, offset, !moreFollow};
}

std::optional<Packet> parseV4(std::string_view bytes) {
  const std::size_t headerSize = (Read8(bytes, 0) & 0xf) * 4;
  // Cuts off what follows the packet's stated length. A quoted packet may be shorter than that,
  // which is accepted here and rejected by ParsePacket.
  bytes = bytes.substr(0, Read16(bytes, 2));
  if (headerSize < v4HeaderSize || headerSize > bytes.size()) return std::nullopt;
  // The low 13 bits are the offset in units of 8 bytes: 0x20b9 means offset 185 * 8 = 1480, with
  // more to follow.
  const std::uint16_t place = Read16(bytes, 6);
  return Packet{.Source = Ip::FromBytes(bytes.substr(12, 4)),
                .Destination = Ip::FromBytes(bytes.substr(16, 4)),
                .Protocol = Protocol{Read8(bytes, 9)},
                .Payload = bytes.substr(headerSize),
                .Fragment = fragmentOf(Read16(bytes, 4), (place & 0x1fff) * 8, place & v4MoreFragments),
                .Bytes = bytes};
}

std::optional<Packet> parseV6(std::string_view bytes) {
  // The caller has checked for 20 bytes only, which is too few for this header.
  if (bytes.size() < v6HeaderSize) return std::nullopt;
  bytes = bytes.substr(0, v6HeaderSize + Read16(bytes, 4));
  Packet packet{.Source = Ip::FromBytes(bytes.substr(8, 16)),
                .Destination = Ip::FromBytes(bytes.substr(24, 16)),
                .Bytes = bytes};
  // An IPv4-mapped address would pass for the peer that owns the IPv4 address.
  if (packet.Source.IsV4() || packet.Destination.IsV4()) return std::nullopt;

  std::uint8_t next = Read8(bytes, 6);
  std::string_view rest = bytes.substr(v6HeaderSize);
  // Walks the extension headers up to the payload. It stops behind a real fragment header, because
  // what follows may come from the middle of the payload.
  while (!packet.Fragment &&
         (next == hopOptions || next == routing || next == fragmentHeader || next == destinationOptions)) {
    if (rest.size() < extensionUnit) return std::nullopt;
    // The length byte counts units of 8 bytes beyond the first, so 2 means 24 bytes. A fragment
    // header has no such byte and is always 8 long.
    const std::size_t size = extensionUnit * (next == fragmentHeader ? 1 : 1 + Read8(rest, 1));
    // A routing header with segments left means that this destination is only a stop on the way.
    const bool hasHopsLeft = next == routing && Read8(rest, 3) != 0;
    if (size > rest.size() || hasHopsLeft) return std::nullopt;
    // The offset stands above three low bits, so masking them gives bytes directly: 0x05a9 is
    // offset 1448, with more to follow.
    if (next == fragmentHeader)
      packet.Fragment = fragmentOf(Read32(rest, 4), Read16(rest, 2) & ~7, Read16(rest, 2) & 1);
    next = Read8(rest, 0);
    rest.remove_prefix(size);
  }
  packet.Protocol = Protocol{next};
  packet.Payload = rest;
  return packet;
}

void writeV4Header(char* header, const Packet& packet, std::uint16_t id) {
  const Fragment fragment = packet.Fragment.value_or(Fragment{id, 0, true});
  header[0] = 0x45;
  Write16(header + 2, v4HeaderSize + packet.Payload.size());
  Write16(header + 4, fragment.Id);
  Write16(header + 6, fragment.Offset / 8 | (fragment.IsLast ? 0 : v4MoreFragments));
  header[8] = hopLimit;
  header[9] = std::to_underlying(packet.Protocol);
  packet.Source.View().copy(header + 12, 4);
  packet.Destination.View().copy(header + 16, 4);
  // This comes last because it covers the other fields. Its own field is still 0 from WriteHeader.
  Write16(header + 10, checksum(sum({header, v4HeaderSize})));
}

void writeV6Header(char* header, const Packet& packet) {
  header[0] = 0x60;
  // The length leaves out the fixed header but includes the fragment header: 1368 bytes of payload
  // in a fragment give 1376.
  Write16(header + 4, HeaderSize(packet) - v6HeaderSize + packet.Payload.size());
  header[6] = std::to_underlying(packet.Protocol);
  header[7] = hopLimit;
  packet.Source.View().copy(header + 8, 16);
  packet.Destination.View().copy(header + 24, 16);
  if (!packet.Fragment) return;

  char* const extension = header + v6HeaderSize;
  // The payload's protocol moves into the extension, and the main header names the extension
  // instead.
  extension[0] = std::exchange(header[6], fragmentHeader);
  // The offset is a multiple of 8, so its lowest bit is free for the flag that more follow.
  Write16(extension + 2, packet.Fragment->Offset | !packet.Fragment->IsLast);
  Write32(extension + 4, packet.Fragment->Id);
}

}  // namespace

bool IsRoutable(const Ip& address) {
  constexpr Ip v6Loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
  const std::string_view bytes = address.View();
  const std::uint8_t first = Read8(bytes, 0);
  // A first byte from 224 to 239 is multicast; all ones is broadcast.
  if (bytes.size() == 4) return first != 0 && first != 127 && first >> 4 != 0xe && Read32(bytes, 0) != ~0u;
  return first != 0xff && (first != 0 || (address != Ip() && address != v6Loopback));
}

std::optional<Packet> ParseQuotedPacket(std::string_view bytes) {
  if (bytes.size() < v4HeaderSize) return std::nullopt;
  const int version = versionOf(bytes);
  const auto packet = version == 4 ? parseV4(bytes) : version == 6 ? parseV6(bytes) : std::nullopt;
  if (!packet || !IsRoutable(packet->Source) || !IsRoutable(packet->Destination)) return std::nullopt;
  return packet;
}

std::optional<Packet> ParsePacket(std::string_view bytes) {
  const auto packet = ParseQuotedPacket(bytes);
  if (!packet) return std::nullopt;
  const std::size_t size = packet->Bytes.size();
  // A length that differs means a truncated packet. The IPv4 checksum covers the options too,
  // hence everything in front of the payload.
  const bool isSound =
      versionOf(bytes) == 4
          ? size == Read16(bytes, 2) && checksum(sum(bytes.substr(0, size - packet->Payload.size()))) == 0
          : size == v6HeaderSize + Read16(bytes, 4);
  return isSound ? packet : std::nullopt;
}

std::size_t HeaderSize(const Packet& packet) {
  if (packet.Source.IsV4()) return v4HeaderSize;
  return v6HeaderSize + (packet.Fragment ? extensionUnit : 0);
}

void WriteHeader(char* to, const Packet& packet, std::uint16_t id) {
  std::fill_n(to, HeaderSize(packet), '\0');
  if (packet.Source.IsV4()) writeV4Header(to, packet, id);
  else writeV6Header(to, packet);
}

void AppendPacket(std::string& out, const Packet& packet, std::uint16_t id) {
  char header[v6HeaderSize + extensionUnit];
  WriteHeader(header, packet, id);
  out.append(header, HeaderSize(packet)).append(packet.Payload);
}

// ICMP for IPv4 has no pseudo-header, but ICMPv6 has one. The protocol and the length go through
// htons to match the byte order in which sum reads the rest.
std::uint16_t PayloadChecksum(const Packet& packet) {
  if (packet.Protocol == Protocol::Icmp) return checksum(sum(packet.Payload));
  return checksum(sum(packet.Source.View()) + sum(packet.Destination.View()) +
                  htons(std::to_underlying(packet.Protocol)) + htons(packet.Payload.size()) +
                  sum(packet.Payload));
}

}  // namespace net::netstack
