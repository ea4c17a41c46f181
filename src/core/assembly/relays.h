// The ways into the core for inbounds that the panel serves itself: a SOCKS inbound on loopback for each, so
// that the core's routing counts for their clients too. Every client is an account of it, by email.
#pragma once

#include "core/assembly/draft.h"
#include "model/inbounds/inbound.h"

namespace core {

// What the panel's own protocol servers tell about themselves.
struct ProtocolServers {
  struct TuicInbound {
    std::int64_t Id = 0;
    std::string Tag;
    std::vector<std::string> Emails;  // of all clients, also of those that are switched off
  };
  // Those that it can serve.
  std::function<std::vector<TuicInbound>(std::span<const Inbound>)> TuicInbounds =
      [](std::span<const Inbound>) { return std::vector<TuicInbound>(); };

  // How the servers log in at their relays; made once for each process.
  std::string TuicPassword;
  std::string AmneziaWGPassword;

  // Where the server of AmneziaWG outbounds listens. Asked when a configuration is about to name it.
  std::function<std::int64_t()> AmneziaWGEgressPort = [] { return 64900; };
};

// An AmneziaWG inbound that runs in this process, not in the system's kernel.
struct AmneziaWGInbound {
  std::int64_t Id = 0;
  std::string Tag;
  std::vector<std::string> Emails;  // of all clients, sorted
  std::vector<std::pair<std::string, std::string>> OwnIPv6;  // emails with the address they leave from
};
std::vector<AmneziaWGInbound> ReadAmneziaWGInbounds(std::span<const Inbound> inbounds);  // enabled ones

void InjectAmneziawgnetSocks(Draft& draft, std::span<const AmneziaWGInbound> inbounds,
                             const std::string& password);
void InjectAmneziawgV6Egress(Draft& draft, std::span<const AmneziaWGInbound> inbounds);

// One user level of its own, without statistics, serves all TUIC relays.
Result<void> InjectTuicRelay(Draft& draft, std::span<const ProtocolServers::TuicInbound> inbounds,
                             const std::string& password);

// The core knows no AmneziaWG: such an outbound becomes a SOCKS outbound that leads to the panel's server.
bool IsAmneziaWGOutbound(const json::value& outbound);
Result<json::value> BuildSocksBridge(const json::value& outbound, const ProtocolServers& servers);
Result<void> TransformAmneziaWGOutbounds(json::value& outbounds, const ProtocolServers& servers);

}  // namespace core
