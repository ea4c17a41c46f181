// Clients of WireGuard and AmneziaWG inbounds are peers: they need keys and addresses in the tunnel.
#pragma once

#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "model/protocols/tunnel_addresses.h"

bool IsTunnelProtocol(std::string_view protocol);
std::vector<std::string> TunnelAddressesOf(const json::value& entry);  // of a client in the settings

// Gives keys and addresses to clients that are about to join an inbound, and refuses addresses that others
// have. `claimed` holds what clients of the other tunnel inbounds have (store::OtherTunnelAllowedIPs).
// Does nothing for other protocols.
Result<void> DefaultTunnelClients(std::string_view protocol, const SettingsDocument& settings,
                                  ClaimedAddresses claimed, std::vector<Client>& clients);

// The ranges from which an AmneziaWG inbound gives addresses; the second is "" without IPv6.
struct AmneziaWGSubnets {
  std::string IPv4;
  std::string IPv6;
};
Result<AmneziaWGSubnets> DefaultAmneziaWGSubnetBases(const json::value& settings);

// What every write of AmneziaWG clients must pass. Other protocols do.
Result<void> ValidateAmneziaWGClientWrite(const Inbound& inbound, const json::value& settings,
                                          const std::vector<Client>& clients);
