// AmneziaWG outbounds of the core's configuration. The core doesn't know the protocol: the panel itself is
// the client of such a tunnel, and the core reaches it through a SOCKS outbound.
#pragma once

#include "base/json/json.h"
#include "model/protocols/amneziawg_obfuscation.h"

namespace servers::amneziawg {

struct OutboundPeer {
  std::string PublicKey;
  std::string PresharedKey;  // "" is none
  std::vector<std::string> AllowedIPs;  // with prefix length
  std::string Endpoint;  // host and port
  std::int64_t KeepAlive = 0;  // seconds; 0 is off

  static std::span<const Field> Fields();
};

struct OutboundInstance {
  std::string Tag;
  std::vector<std::string> Address;  // its own in the tunnel, with prefix length
  std::int64_t MTU = 0;  // see EffectiveMTU
  std::string PrivateKey;
  Obfuscation31 Obfuscation;
  std::vector<OutboundPeer> Peers;
  std::int64_t ListenPort = 0;  // 0 or less is any
  std::string DNS;  // an address with port, in the tunnel; "" for the default

  static std::span<const Field> Fields();
};

// Reads an outbound whose protocol is "amneziawg", without the peers that lack a value. Returns nullopt if
// nothing can be reached through it.
std::optional<OutboundInstance> InstanceFromOutbound(const std::string& tag, const json::value& outbound);

// Explains what keeps the outbound from working. If it succeeds, InstanceFromOutbound returns an instance.
Result<void> ValidateAmneziaWGOutbound(const std::string& tag, const json::value& outbound);

// Returns the configuration of the tunnel's device.
Result<std::string> DeviceTextOf(const OutboundInstance& outbound);

// Returns an IP address in its usual form and with port 53 if it has none. Any other text is only trimmed.
std::string NormalizeDNSServer(std::string_view text);

}  // namespace servers::amneziawg
