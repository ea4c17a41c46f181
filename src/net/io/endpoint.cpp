/*
 * Converts addresses and ports between text, network bytes and one 16-byte form. Parsing goes
 * through Address and FromBytes, and the way back through View, which cuts the mapped prefix off
 * again, so IPv4 and IPv6 share one type for comparing and hashing.
 */
#include "net/io/endpoint.h"

#include <cstring>

#include "base/text/text.h"
#include "net/address_guard.h"
#include "net/io/keyed_hash.h"

namespace net {
namespace {

constexpr std::array<std::uint8_t, 12> mappedPrefix{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};

}  // namespace

Result<Ip> Ip::Parse(std::string_view text) {
  const Address address = TRY(Address::Parse(text));
  return FromBytes(address.Bytes);
}

Ip Ip::FromBytes(std::string_view bytes) {
  Ip ip;
  if (bytes.size() == 4) std::ranges::copy(mappedPrefix, ip.Bytes.begin());
  // Copies to the end, so four bytes land at 12 to 15, behind the prefix. Any other length leaves
  // "::".
  if (bytes.size() == 4 || bytes.size() == 16) std::ranges::copy(bytes, ip.Bytes.end() - bytes.size());
  return ip;
}

bool Ip::IsV4() const { return std::memcmp(Bytes.data(), mappedPrefix.data(), mappedPrefix.size()) == 0; }

bool Ip::IsUnspecified() const { return View().find_first_not_of('\0') == std::string_view::npos; }

Ip Ip::Network() const {
  Ip network = *this;
  // For example, 2001:db8:1:2:3:4:5:6 becomes 2001:db8:1:2::.
  if (!IsV4()) std::fill(network.Bytes.begin() + 8, network.Bytes.end(), 0);
  return network;
}

std::string_view Ip::View() const {
  const std::string_view all(reinterpret_cast<const char*>(Bytes.data()), Bytes.size());
  return IsV4() ? all.substr(mappedPrefix.size()) : all;
}

std::string Ip::Text() const { return Address{std::string(View())}.Text(); }

Result<Endpoint> Endpoint::Parse(std::string_view text) {
  // The last colon, as an IPv6 address has colons of its own.
  const std::size_t colon = text.rfind(':');
  if (colon == std::string_view::npos) return Fail("missing port in {}", Quoted(text));
  const auto port = ParseInteger(text.substr(colon + 1));
  if (!port || *port < 0 || *port > 65535) return Fail("invalid port in {}", Quoted(text));

  const std::string_view host = text.substr(0, colon);
  const bool bracketed = host.starts_with('[') && host.ends_with(']');
  if (bracketed != host.contains(':')) return Fail("invalid address in {}", Quoted(text));
  const net::Ip ip = TRY(Ip::Parse(bracketed ? host.substr(1, host.size() - 2) : host));
  return Endpoint{ip, static_cast<std::uint16_t>(*port)};
}

std::string Endpoint::Text() const {
  return Ip.IsV4() ? fmt::format("{}:{}", Ip.Text(), Port) : fmt::format("[{}]:{}", Ip.Text(), Port);
}

}  // namespace net

std::size_t std::hash<net::Endpoint>::operator()(const net::Endpoint& endpoint) const {
  char bytes[18];
  std::memcpy(bytes, endpoint.Ip.Bytes.data(), 16);
  // The port follows the 16 address bytes. A lone Ip is hashed through here too, with port 0.
  std::memcpy(bytes + 16, &endpoint.Port, 2);
  return net::KeyedHash()({bytes, sizeof bytes});
}
