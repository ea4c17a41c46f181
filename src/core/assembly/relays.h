// Adds relays to the configuration. A relay is a SOCKS inbound on loopback through which one of the panel's
// own protocol servers sends an inbound's connections into the core, so that the core's routing applies to
// them. Every client has an account in the relay, named by its email.
#pragma once

#include "core/assembly/draft.h"
#include "model/inbounds/inbound.h"

namespace core {

// An inbound of one of the panel's own servers that needs a relay.
struct RelayedInbound {
  std::int64_t Id = 0;
  std::string Protocol;
  std::string Tag;
  std::vector<std::string> Emails;  // of all clients, so that switching one on or off changes no relay

  // The source addresses of AmneziaWG clients who have one of their own.
  struct OwnAddress {
    std::string Email;
    std::string IPv6;
  };
  std::vector<OwnAddress> OwnAddresses;
};

// Selects and parses the inbounds that need a relay: those whose protocol has relay ports. `inbounds` are
// this panel's enabled inbounds. Skips, with a warning, those that can't be served.
std::vector<RelayedInbound> ReadRelayedInbounds(std::span<const Inbound> inbounds);

// Adds a policy level for the clients of all relays, and returns its number. At this level the core counts
// nothing, because the panel's own servers count. Fails if the section is malformed.
Result<std::uint32_t> AddRelayLevel(json::value& policy);

// Adds a relay for each inbound; one whose tag is taken is left out. Fails if the "api" section is malformed.
Result<void> InjectRelays(Draft& draft, std::span<const RelayedInbound> inbounds, const std::string& password,
                          std::uint32_t level);

// Adds an outbound and a routing rule for each client in OwnAddresses, so that its IPv6 traffic leaves from
// its own address. Call it after InjectRelays.
void InjectOwnIPv6Egress(Draft& draft, std::span<const RelayedInbound> inbounds);

}  // namespace core
