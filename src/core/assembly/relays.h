// Adds relays to the configuration. A relay is a SOCKS inbound on loopback through which one of the panel's
// own protocol servers sends an inbound's connections into the core, so that the core's routing applies to
// them. Every client has an account in the relay, named by its email.
#pragma once

#include "core/assembly/draft.h"
#include "model/inbounds/inbound.h"

namespace core {

// What the configuration needs to know about the panel's own protocol servers.
struct ProtocolServers {
  // The passwords with which the servers log in to their relays, generated once per process.
  std::string TuicPassword;
  std::string AmneziaWGPassword;

  // Returns the port of the server for AmneziaWG outbounds. Called only if the configuration has such an
  // outbound.
  std::function<std::int64_t()> AmneziaWGEgressPort = [] { return 64900; };
};

// An AmneziaWG inbound that runs in this process, not in the system's kernel.
struct AmneziaWGInbound {
  std::int64_t Id = 0;
  std::string Tag;
  std::vector<std::string> Emails;  // of all clients, sorted

  // The source addresses of clients who have one of their own.
  struct OwnAddress {
    std::string Email;
    std::string IPv6;
  };
  std::vector<OwnAddress> OwnAddresses;
};

// Adds a policy level for the clients of all relays, and returns its number. In it the core counts nothing,
// as the panel's own servers do. Fails if the section is malformed.
Result<std::uint32_t> AddRelayLevel(json::value& policy);

// Selects and parses the AmneziaWG inbounds that need a relay. `inbounds` are this panel's enabled inbounds.
std::vector<AmneziaWGInbound> ReadAmneziaWGInbounds(std::span<const Inbound> inbounds);

// Adds a relay for each inbound that has clients. An inbound whose tag is taken is skipped with a warning.
void InjectAmneziaWGRelays(Draft& draft, std::span<const AmneziaWGInbound> inbounds,
                           const std::string& password, std::uint32_t level);

// Adds an outbound and a routing rule for each client in OwnAddresses, so that its IPv6 traffic leaves from
// its own address. Call it after InjectAmneziaWGRelays.
void InjectOwnIPv6Egress(Draft& draft, std::span<const AmneziaWGInbound> inbounds);

struct TuicInbound {
  std::int64_t Id = 0;
  std::string Tag;
  std::vector<std::string> Emails;  // of all clients, so that switching one on or off changes no relay
};

// Selects and parses the TUIC inbounds. Skips, with a warning, those that can't be served.
std::vector<TuicInbound> ReadTuicInbounds(std::span<const Inbound> inbounds);

// Adds a relay for each TUIC inbound; one whose tag is taken is skipped with a warning. Fails if the "api"
// section is malformed.
Result<void> InjectTuicRelay(Draft& draft, std::span<const TuicInbound> inbounds, const std::string& password,
                             std::uint32_t level);

bool IsAmneziaWGOutbound(const json::value& outbound);

// The core doesn't support AmneziaWG. Returns the SOCKS outbound that replaces an AmneziaWG outbound and
// leads to the panel's own server. Fails if the outbound has no tag.
Result<json::value> BuildSocksBridge(const json::value& outbound, const ProtocolServers& servers);

// Applies BuildSocksBridge to every AmneziaWG outbound in the section.
Result<void> TransformAmneziaWGOutbounds(json::value& outbounds, const ProtocolServers& servers);

}  // namespace core
