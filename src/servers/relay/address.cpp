#include "servers/relay/address.h"

namespace servers {

void AppendAddress(std::string& bytes, const Address& address, const AddressTypes& types) {
  AppendHost(bytes, address, types);
  AppendShort(bytes, address.Port);
}

void AppendHost(std::string& bytes, const Address& address, const AddressTypes& types) {
  if (!address.Name.empty()) {
    bytes += static_cast<char>(types.Name);
    bytes += static_cast<char>(address.Name.size());
    bytes += address.Name;
  } else {
    bytes += static_cast<char>(address.Ip.IsV4() ? types.IPv4 : types.IPv6);
    bytes += address.Ip.View();
  }
}

void AppendShort(std::string& bytes, std::uint16_t number) {
  bytes += static_cast<char>(number >> 8);
  bytes += static_cast<char>(number);
}

std::string_view FieldReader::Bytes(std::size_t count) {
  if (count > rest_.size()) {
    cutShort_ = true;
    rest_ = {};
    return {};
  }
  const std::string_view taken = rest_.substr(0, count);
  rest_.remove_prefix(count);
  return taken;
}

std::uint8_t FieldReader::Byte() {
  const std::string_view byte = Bytes(1);
  return byte.empty() ? 0 : static_cast<std::uint8_t>(byte[0]);
}

std::uint16_t FieldReader::Short() {
  const std::string_view bytes = Bytes(2);
  if (bytes.empty()) return 0;
  return static_cast<std::uint16_t>(static_cast<std::uint8_t>(bytes[0]) << 8 |
                                    static_cast<std::uint8_t>(bytes[1]));
}

std::optional<Address> FieldReader::ReadAddress(const AddressTypes& types) {
  std::optional<Address> address = ReadHost(types);
  if (address) address->Port = Short();
  return cutShort_ ? std::nullopt : address;
}

std::optional<Address> FieldReader::ReadHost(const AddressTypes& types) {
  Address address;
  const std::uint8_t type = Byte();
  if (type == types.Name) {
    address.Name = Bytes(Byte());
    if (address.Name.empty()) return std::nullopt;
  } else if (type == types.IPv4 || type == types.IPv6) {
    const std::string_view bytes = Bytes(type == types.IPv4 ? 4 : 16);
    if (bytes.empty()) return std::nullopt;
    address.Ip = net::Ip::FromBytes(bytes);
  } else {
    return std::nullopt;
  }
  return address;
}

}  // namespace servers
