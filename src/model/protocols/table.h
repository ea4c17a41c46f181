// The properties of the inbound protocols, one row for each. Forms, validation, accounts and the core's
// configuration all read this table.
#pragma once

#include "model/clients/client.h"

// What a client authenticates with.
enum class Credential { None, Id, Password, Auth, Key, Secret, IdAndPassword };

// Which server runs the inbound: the core or one of the panel's own.
enum class Server { Core, Mtproto, AmneziaWG, Tuic };

// A credential by which a server tells its clients apart. No two clients of an inbound may have the same.
struct Identity {
  std::string_view Key;  // in a client's entry
  std::string Client::*Value;
};

struct ProtocolInfo {
  std::string_view Name;  // "vless"
  Credential ClientCredential = Credential::None;
  const Identity* ToldApartBy = nullptr;  // null if the email does it, or there are no clients
  Server ServedBy = Server::Core;
  bool HasClients = false;
  bool HasStream = false;  // stream settings: transport and security
  bool UsersChangeLive = false;  // users can be added and removed without restarting the core
  bool NodeCanHost = false;
  std::string_view NodeVersion;  // the lowest panel version that a hosting node needs; "" for any
};

std::span<const ProtocolInfo> Protocols();

// Returns null for an unknown protocol.
const ProtocolInfo* FindProtocol(std::string_view name);

// Also true for an unknown protocol.
bool IsServedByCore(std::string_view protocol);
