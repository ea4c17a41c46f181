// The client's side of VLESS as the relays of the core speak it, without a socket.
#pragma once

#include "servers/relay/address.h"

namespace servers {

// Returns the 16 bytes by which a relay knows a client. They follow from the secret of this panel's process,
// so the servers and the core's configuration agree without a table, and nobody else on the machine can guess
// them. A client keeps his id when he is renamed. `row` is his traffic row, or 0 if he has none; only then
// his email counts.
std::string RelayId(const std::string& secret, std::int64_t row, const std::string& email);

// What a connection to a relay begins with. Without a target it carries datagrams.
std::string VlessRequest(const std::string& id, const std::optional<Address>& target);

// What a relay answers, ahead of the target's first bytes.
inline constexpr std::size_t VlessAnswerSize = 2;

// The core resets a connection that carries a larger datagram.
inline constexpr std::size_t LargestRelayedDatagram = 8192;

enum class DatagramPlace { First, Later };

// Appends a datagram to what is sent over a connection.
void AppendDatagram(std::string& bytes, DatagramPlace place, const Address& target, std::string_view payload);

// What a relay sends over a connection for datagrams.
struct RelayedFrame {
  std::size_t Size = 0;  // of the whole frame; 0 if more must arrive first
  bool IsEnd = false;  // the core closes the flow
  std::optional<Address> Source;  // nullopt: the target of the first datagram
  std::optional<std::string_view> Payload;  // lies in what was read
};

// Reads the frame at the beginning of the bytes. Fails if it is none.
Result<RelayedFrame> ReadRelayedFrame(std::string_view bytes);

}  // namespace servers
