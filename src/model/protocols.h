// The table of inbound protocols, one row for each. Forms, validation, accounts, ports and the core's
// configuration all read it.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "model/ports.h"

// What a client authenticates with. Key is that of a tunnel, as in WireGuard.
enum class Credential { None, Id, Password, Auth, Key, Secret, IdAndPassword };

// The ports on loopback at which the core takes what one of the panel's own servers sends into it.
struct RelayPorts {
  std::int64_t First = 0;
  std::int64_t Count = 0;  // 0 if the server needs no relay

  bool Include(std::int64_t port) const { return port >= First && port < First + Count; }
};

struct ProtocolInfo {
  std::string_view Name;  // "vless"
  Credential ClientCredential = Credential::None;
  bool ToldApartByEmail = false;  // clients with the same credential are no conflict
  bool HasStream = false;  // stream settings: transport and security
  bool RunsOverQuic = false;  // so it always has TLS, whatever the stream settings say
  std::string_view NodeVersion;  // the lowest panel version that a hosting node needs; "" for any
  bool HasFallbacks = false;  // behind TLS, it can hand strangers on to other inbounds
  unsigned ListensOn = 0;  // see Transports; both if the inbound's settings tell, 0 if its stream does

  // Only for protocols that one of the panel's own servers speaks, and not the core.
  std::string_view OwnServer;  // its name in messages, "TUIC"
  RelayPorts Relays;

  bool HasClients() const { return ClientCredential != Credential::None; }
  // Whether users can be added and removed without restarting the core.
  bool UsersChangeLive() const { return HasClients() && OwnServer.empty(); }
};

std::span<const ProtocolInfo> Protocols();

// Returns a row without a name for an unknown protocol, which has nothing that others have.
const ProtocolInfo& ProtocolOf(std::string_view name);

// Whether the core serves the protocol, and not one of the panel's own servers. True for an unknown one.
bool IsServedByCore(std::string_view protocol);

// Returns the names of the protocols for which `selects` returns true.
std::vector<std::string> ProtocolsWhere(const std::function<bool(const ProtocolInfo&)>& selects);

// Returns the names of the protocols whose servers send their clients' traffic into the core through relays.
std::vector<std::string> RelayedProtocols();

// Returns the port of the inbound's relay, or 0 if its protocol has none. A range is shorter than that of the
// ids, so several ids may get the same port.
std::int64_t RelayPort(std::string_view protocol, std::int64_t inboundId);
