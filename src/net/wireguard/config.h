// The configuration of an engine, and its text: one "key=value" on each line, as in WireGuard's
// cross-platform interface, with the keys of AmneziaWG added. Keys are 64 hex digits; a range is "5" or
// "5-9".
//
//   private_key=...        the device's lines come first
//   listen_port=51820
//   public_key=...         begins a peer
//   allowed_ip=10.8.1.2/32
//
// A text always describes the whole device: a value that it doesn't name has its default, and a peer that it
// doesn't name is gone. So "replace_peers" and "replace_allowed_ips" are accepted, but change nothing.
#pragma once

#include <functional>
#include <vector>

#include "net/address_guard.h"
#include "net/io/endpoint.h"
#include "net/wireguard/chain.h"
#include "net/wireguard/messages.h"

namespace net::wireguard {

inline constexpr std::size_t mostPeers = 65'536;

// How the messages of one kind are disguised. Both ends must agree on it.
struct Disguise {
  std::uint32_t Prefix = 0;  // random bytes in front of the message
  Range Types;
};

// With the defaults the engine speaks plain WireGuard.
struct Obfuscation {
  std::uint32_t JunkCount = 0;
  std::uint32_t JunkMin = 0;  // bytes
  std::uint32_t JunkMax = 0;  // bytes; never reached unless it equals JunkMin
  std::array<std::optional<Chain>, 5> Chains;
  std::array<Disguise, 4> Disguises = {{{0, {1, 1}}, {0, {2, 2}}, {0, {3, 3}}, {0, {4, 4}}}};
  Secret HeaderKey;  // all zeros: no header protection
  Range ContentPadding;  // 0: none
  bool RandomTrailers = false;

  const Disguise& Of(Kind kind) const { return Disguises[static_cast<int>(kind)]; }
};

// In seconds, but for Attempts. No range begins at 0.
struct Timing {
  Range RekeyAfter = {120, 120};
  Range RekeyTimeout = {5, 5};
  Range RejectAfter = {180, 180};
  Range Keepalive = {10, 10};
  Range Attempts = {18, 18};  // two more initiations than this are sent

  bool operator==(const Timing&) const = default;
};

struct Settings {
  Secret PrivateKey;
  std::uint16_t ListenPort = 0;  // 0: any
  wireguard::Obfuscation Obfuscation;
  wireguard::Timing Timing;
  bool DisableCookies = false;
};

struct PeerConfig {
  Key PublicKey = {};
  Secret PresharedKey;  // all zeros: none
  std::optional<net::Endpoint> Endpoint;
  Range PersistentKeepalive;  // seconds; 0: off
  std::vector<Prefix> AllowedIps;
};

// Get it from ParseConfig: the engine relies on the checks made there.
struct Config {
  wireguard::Settings Settings;
  std::vector<PeerConfig> Peers;  // each public key once
  std::vector<std::string> Warnings;  // for the log: chain packets that were skipped, junk that was limited
};

struct PeerStatus {
  Key PublicKey = {};
  std::optional<net::Endpoint> Endpoint;  // where the peer is now
  net::Endpoint Own;  // to which it sends
  UnixMs LastHandshake = 0;
  std::uint64_t SentBytes = 0;  // whole datagrams, junk and chain packets included
  std::uint64_t ReceivedBytes = 0;  // accepted messages without prefix and trailer
  Range PersistentKeepalive;
  std::vector<Prefix> AllowedIps;
};

using EndpointParser = std::function<Result<Endpoint>(std::string_view text)>;

// Parses and validates the text; any thread may call it. Sections with the same public key are merged. An
// error names the line but never repeats it, as it may hold a secret. To accept host names as endpoints, pass
// a parser that resolves them; its errors are handed on as they are.
Result<Config> ParseConfig(std::string_view text, const EndpointParser& parseEndpoint = {});

// Returns the text of a running device, with each peer's "last_handshake_time_sec",
// "last_handshake_time_nsec", "tx_bytes" and "rx_bytes". Default values and all secrets are left out.
std::string FormatStatus(const Settings& settings, const std::vector<PeerStatus>& peers);

}  // namespace net::wireguard
