// Clients of WireGuard and AmneziaWG inbounds are peers: they need keys and addresses in the tunnel.
#pragma once

#include <unordered_set>

#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "model/protocols/tunnel_addresses.h"

// True for WireGuard and AmneziaWG.
bool IsTunnelProtocol(std::string_view protocol);

// Replaces the client's public key by the one that belongs to his private key.
Result<void> DerivePublicKey(Client& client);

// Returns the "allowedIPs" of a client's entry.
std::vector<std::string> TunnelAddressesOf(const json::value& entry);

// Whether the entry's client can connect to an AmneziaWG inbound: it is enabled, and has a key and an
// address.
bool IsAmneziaWGPeer(const json::value& entry);

// Returns the entry of the client to whom an AmneziaWG inbound forwards this port of the host, or null. Only
// clients that can connect have their ports forwarded.
const json::value* FindPortForwarder(const json::value& settings, std::int64_t port);

// Fills in the missing keys and addresses of clients that are about to join an inbound, and fails if an
// address that they bring is in use. `claimed` holds the addresses used in the other tunnel inbounds
// (store::OtherTunnelAllowedIPs). Clients with one of the folded emails in `returning` bring addresses that
// they had before, but that nobody chose for this inbound: those who can't keep them get others. Does nothing
// for other protocols.
Result<void> DefaultTunnelClients(std::string_view protocol, const SettingsDocument& settings,
                                  ClaimedAddresses claimed, std::vector<Client>& clients,
                                  const std::unordered_set<std::string>& returning = {});

// Fails if a client claims the address that the server of an AmneziaWG inbound has in the tunnel. Inbounds of
// other protocols pass.
Result<void> CheckServerAddress(std::string_view protocol, const json::value& settings,
                                std::span<const Client> clients);

// The prefixes from which an AmneziaWG inbound allocates addresses.
struct AmneziaWGSubnets {
  std::string IPv4;
  std::string IPv6;  // "" if IPv6 is disabled
};

// Fails if the settings have no valid "server".
Result<AmneziaWGSubnets> DefaultAmneziaWGSubnetBases(const json::value& settings);

// Rejects control characters in the clients' values, and features that kernel mode lacks if the inbound uses
// it. Call it before storing AmneziaWG clients. Inbounds of other protocols pass. For an inbound that is new
// to the kernel, `hostLacks` tells what the host lacks for that.
Result<void> ValidateAmneziaWGClientWrite(const Inbound& inbound, const json::value& settings,
                                          const std::vector<Client>& clients,
                                          const std::vector<std::string>& hostLacks = {});
