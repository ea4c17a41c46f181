// The configuration of a device, as text for net::wireguard::ParseConfig.
#pragma once

#include "model/protocols/amneziawg_obfuscation.h"
#include "net/address_guard.h"
#include "servers/amneziawg/instance.h"

namespace servers::amneziawg {

// Returns the lines of the device itself, which come first. The key has 64 hex digits. Port 0 is any.
Result<std::string> DeviceLines(const std::string& privateKey, std::int64_t listenPort,
                                const Obfuscation31& obfuscation);

// Fails if no device can run with the server's settings.
Result<void> CheckDevice(const AmneziaWGServer& server);

// A peer with which the device can work: its email has 1 to 255 bytes, and its keys are hex digits. No two
// share a key or a prefix.
struct UsablePeer : Peer {
  std::vector<net::Prefix> Prefixes;  // the usable ones of AllowedIPs
};

// Returns the peers, in their order, without what can't be used: a peer whose keys can't be read or belong to
// an earlier peer, and prefixes of earlier peers. Explains to the operator what it has left out.
std::vector<UsablePeer> UsablePeers(const Instance& instance, std::vector<std::string>& warnings);

std::string PeerLines(std::span<const UsablePeer> peers);

}  // namespace servers::amneziawg
