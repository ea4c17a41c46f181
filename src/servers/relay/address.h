// Addresses as the protocols write them: a type byte, a name or an IP address, and the port. SOCKS5 and TUIC
// differ only in the types; VLESS also has the port in front.
#pragma once

#include <optional>

#include "net/io/endpoint.h"

namespace servers {

struct Address {
  std::string Name;  // a domain name of up to 255 bytes, or "" for an IP address
  net::Ip Ip;
  std::uint16_t Port = 0;

  bool operator==(const Address&) const = default;
};

struct AddressTypes {
  std::uint8_t Name;
  std::uint8_t IPv4;
  std::uint8_t IPv6;
};

void AppendAddress(std::string& bytes, const Address& address, const AddressTypes& types);

// Leaves out the port.
void AppendHost(std::string& bytes, const Address& address, const AddressTypes& types);

void AppendShort(std::string& bytes, std::uint16_t number);

// Takes fields off the front of a message. Numbers are in network order. Once a field is cut short, it and
// all that follow are empty, so it is enough to ask at the end:
//
//   FieldReader reader(bytes);
//   const std::uint16_t id = reader.Short();
//   const std::string_view token = reader.Bytes(32);
//   if (reader.IsCutShort()) return std::nullopt;
class FieldReader {
 public:
  explicit FieldReader(std::string_view bytes) : rest_(bytes) {}

  std::string_view Bytes(std::size_t count);
  std::uint8_t Byte();
  std::uint16_t Short();

  // Returns nullopt for an unknown type and an empty name, and if the address is cut short.
  std::optional<Address> ReadAddress(const AddressTypes& types);

  // Like ReadAddress, for an address without a port.
  std::optional<Address> ReadHost(const AddressTypes& types);

  bool IsCutShort() const { return cutShort_; }
  std::string_view Rest() const { return rest_; }

 private:
  std::string_view rest_;
  bool cutShort_ = false;
};

}  // namespace servers
