// IP addresses and ports as plain values, cheap enough to copy, compare and hash for each packet.
#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "base/result.h"

namespace net {

// An IPv4 address is kept in its IPv4-mapped form (::ffff:a.b.c.d). The default value is "::".
struct Ip {
  std::array<std::uint8_t, 16> Bytes{};

  static Result<Ip> Parse(std::string_view text);

  // Takes 4 or 16 bytes in network order.
  static Ip FromBytes(std::string_view bytes);

  bool IsV4() const;

  // True for "::" and "0.0.0.0".
  bool IsUnspecified() const;

  // What counts as one sender in limits: an IPv4 address itself, and the first 64 bits of an IPv6 address.
  Ip Network() const;

  // The inverse of FromBytes. The result points into this object.
  std::string_view View() const;

  std::string Text() const;
  auto operator<=>(const Ip&) const = default;
};

struct Endpoint {
  net::Ip Ip;
  std::uint16_t Port = 0;

  // Reads "192.0.2.1:443" or "[2001:db8::1]:443". Names are not resolved.
  static Result<Endpoint> Parse(std::string_view text);
  std::string Text() const;
  auto operator<=>(const Endpoint&) const = default;
};

// The two ends of a datagram, as seen from this machine.
struct Path {
  Endpoint Local;  // an unspecified address leaves the choice to the system
  Endpoint Remote;

  bool operator==(const Path&) const = default;
};

}  // namespace net

// The hashes are keyed anew in each process, so that peers can't choose addresses that collide.
template <>
struct std::hash<net::Endpoint> {
  std::size_t operator()(const net::Endpoint& endpoint) const;
};

template <>
struct std::hash<net::Ip> {
  std::size_t operator()(const net::Ip& ip) const { return std::hash<net::Endpoint>()({ip}); }
};
