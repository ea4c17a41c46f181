// IPv4 and IPv6 packets: their headers and checksums.
#pragma once

#include <optional>

#include "net/io/endpoint.h"

namespace net::netstack {

enum class Protocol : std::uint8_t { Icmp = 1, Tcp = 6, Udp = 17, Icmp6 = 58 };

// Where a packet's payload belongs in a larger one.
struct Fragment {
  std::uint32_t Id = 0;
  std::size_t Offset = 0;  // in bytes, a multiple of 8
  bool IsLast = false;
};

// The views point into the bytes that were parsed.
struct Packet {
  Ip Source;
  Ip Destination;
  netstack::Protocol Protocol{};
  std::string_view Payload;
  std::optional<netstack::Fragment> Fragment;
  std::string_view Bytes;  // with the headers; empty for a packet that was reassembled or is yet to be sent
};

// Whether an address can be the end of a flow: not unspecified, loopback, multicast or broadcast.
bool IsRoutable(const Ip& address);

// Returns nullopt if the packet is malformed or one of its addresses is not routable.
std::optional<Packet> ParsePacket(std::string_view bytes);

// Like ParsePacket for the beginning of a packet, as an ICMP error quotes it.
std::optional<Packet> ParseQuotedPacket(std::string_view bytes);

// The size of the header that WriteHeader writes.
std::size_t HeaderSize(const Packet& packet);

// The largest payload between addresses of this family, after reassembly.
inline std::size_t LargestPayload(const Ip& address) { return address.IsV4() ? 65535 - 20 : 65535; }

// Writes the header that belongs in front of the payload. `id` identifies an IPv4 packet that is no fragment.
void WriteHeader(char* to, const Packet& packet, std::uint16_t id);

// Appends the header and the payload to `out`.
void AppendPacket(std::string& out, const Packet& packet, std::uint16_t id);

// The checksum of the payload, with the pseudo-header if the protocol has one. It is 0 if the payload already
// contains its right checksum.
std::uint16_t PayloadChecksum(const Packet& packet);

}  // namespace net::netstack
