// What the AmneziaWG server of one inbound is to run with.
#pragma once

#include "model/inbounds/inbound.h"
#include "model/protocols/amneziawg.h"

namespace servers::amneziawg {

// A client counts as connected for so long after a handshake, in seconds. Its app makes one every 2 minutes.
inline constexpr std::int64_t OnlineWindow = 180;

// A client, as the tunnel knows it.
struct Peer {
  std::string Email;
  std::string PublicKey;
  std::string PresharedKey;  // "" is none
  std::vector<std::string> AllowedIPs;  // its addresses in the tunnel
  std::string ForwardedPorts;  // see model/protocols/forwarded_ports.h
  std::int64_t TrafficID = 0;  // of its traffic row; 0 if unknown

  bool operator==(const Peer&) const = default;
};

struct Instance {
  std::int64_t Id = 0;
  std::string Tag;
  std::string Listen;  // "" is every address
  std::int64_t Port = 0;
  std::string Fault;  // why it can't be served, or ""
  AmneziaWGServer Server;
  std::vector<Peer> Peers;

  bool operator==(const Instance&) const = default;

  // For example "awg7".
  std::string InterfaceName() const { return fmt::format("awg{}", Id); }

  std::vector<std::string> Addresses() const { return OwnAddresses(Server); }
};

// Reads an AmneziaWG inbound with its enabled clients that have a key and an address. Returns nullopt if
// there is none. Fails, saying why, if the inbound can't be served.
Result<std::optional<Instance>> InstanceFromInbound(const Inbound& inbound);

}  // namespace servers::amneziawg
