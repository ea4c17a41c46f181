#include "servers/tuic/wire.h"

namespace servers::tuic {
namespace {

constexpr std::uint8_t version = 5;
constexpr std::size_t uuidSize = 16;
constexpr std::size_t tokenSize = 32;

enum Type : std::uint8_t { authenticate, connect, packet, dissociate, heartbeat };

constexpr AddressTypes addressTypes{.Name = 0, .IPv4 = 1, .IPv6 = 2};
constexpr std::uint8_t noAddress = 0xff;

// Whether the address is invalid shows only if the reader is not cut short.
Result<std::optional<Address>> readAddress(FieldReader& reader, const ErrorKind& kind) {
  const int type = reader.Rest().empty() ? noAddress : static_cast<std::uint8_t>(reader.Rest()[0]);
  if (type == noAddress) {
    reader.Byte();
    return std::nullopt;
  }
  std::optional<Address> address = reader.ReadAddress(addressTypes);
  if (address || reader.IsCutShort()) return address;
  if (type == addressTypes.Name) return FailAs(kind, "tuic: invalid address format");
  return FailAs(kind, "tuic: invalid address format: unknown type 0x{:02x}", type);
}

Result<Command> readPacket(FieldReader& reader, std::size_t largestPacket) {
  Packet packet;
  packet.AssocID = reader.Short();
  packet.PktID = reader.Short();
  packet.FragTotal = reader.Byte();
  packet.FragID = reader.Byte();
  const std::size_t size = reader.Short();
  if (size > largestPacket) return FailAs(BadPacket, "tuic: a packet of {} bytes", size);
  packet.Address = TRY(readAddress(reader, BadPacket));
  packet.Data = reader.Bytes(size);
  return packet;
}

Result<Command> readBody(std::uint8_t type, FieldReader& reader, std::size_t largestPacket) {
  switch (type) {
    case authenticate: {
      const std::string_view uuid = reader.Bytes(uuidSize);
      return Authenticate{uuid, reader.Bytes(tokenSize)};
    }
    case connect: return Connect{TRY(readAddress(reader, BadTarget))};
    case packet: return readPacket(reader, largestPacket);
    case dissociate: return Dissociate{reader.Short()};
    case heartbeat: return Heartbeat();
  }
  return Fail("tuic: unknown command 0x{:02x}", type);
}

}  // namespace

Result<std::optional<ReceivedCommand>> ReadCommand(std::string_view bytes, std::size_t largestPacket) {
  FieldReader reader(bytes);
  const std::uint8_t spoken = reader.Byte();
  const std::uint8_t type = reader.Byte();
  if (reader.IsCutShort()) return std::nullopt;
  if (spoken != version)
    return Fail("tuic: invalid protocol version: got 0x{:02x}, want 0x{:02x}", spoken, version);
  Command command = TRY(readBody(type, reader, largestPacket));
  if (reader.IsCutShort()) return std::nullopt;
  return ReceivedCommand{std::move(command), bytes.size() - reader.Rest().size()};
}

std::string WritePacket(const Packet& packet) {
  std::string bytes{version, Type::packet};
  AppendShort(bytes, packet.AssocID);
  AppendShort(bytes, packet.PktID);
  bytes += static_cast<char>(packet.FragTotal);
  bytes += static_cast<char>(packet.FragID);
  AppendShort(bytes, static_cast<std::uint16_t>(packet.Data.size()));
  if (packet.Address) AppendAddress(bytes, *packet.Address, addressTypes);
  else bytes += static_cast<char>(noAddress);
  return bytes.append(packet.Data);
}

}  // namespace servers::tuic
