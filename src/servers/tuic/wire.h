// The commands of TUIC, version 5. A client sends each on a QUIC stream of its own or in a datagram.
#pragma once

#include <variant>

#include "base/result.h"
#include "servers/relay/address.h"

namespace servers::tuic {

struct Authenticate {
  std::string_view UUID;  // 16 bytes
  std::string_view Token;  // 32 bytes
};

// After it, the stream carries the bytes of a TCP connection.
struct Connect {
  std::optional<Address> Target;
};

// A datagram to or from a target, or a fragment of one.
struct Packet {
  std::uint16_t AssocID = 0;  // stands for the socket that the client's app uses
  std::uint16_t PktID = 0;  // shared by the fragments of a datagram
  std::uint8_t FragTotal = 1;
  std::uint8_t FragID = 0;
  std::optional<servers::Address> Address;  // absent in all fragments but the first
  std::string_view Data;
};

// Closes the socket.
struct Dissociate {
  std::uint16_t AssocID = 0;
};

struct Heartbeat {};

using Command = std::variant<Authenticate, Connect, Packet, Dissociate, Heartbeat>;

struct ReceivedCommand {
  tuic::Command Command;  // its views lie in the bytes that were read
  std::size_t Size = 0;  // the bytes that it takes
};

inline constexpr ErrorKind BadTarget;  // of a Connect
inline constexpr ErrorKind BadPacket;

// Reads the command at the front of the bytes. Returns nullopt if more bytes must arrive first. Fails for an
// unknown version or command, for an invalid address, and for more than `largestPacket` bytes of data.
Result<std::optional<ReceivedCommand>> ReadCommand(std::string_view bytes, std::size_t largestPacket);

// The data must be shorter than 64 KiB.
std::string WritePacket(const Packet& packet);

}  // namespace servers::tuic
