// What differs between the protocols of inbounds: one row for each, read by forms, checks, accounts and the
// core's configuration alike.
#pragma once

#include <span>
#include <string_view>

// What a client proves itself with, by the name of its member in the settings.
enum class Credential { None, Id, Password, Auth, Key, Secret, IdAndPassword };

// Who serves the inbound.
enum class Server { Core, Mtproto, AmneziaWG, Tuic };

struct ProtocolInfo {
  std::string_view Name;  // "vless"
  Credential ClientCredential = Credential::None;
  Server ServedBy = Server::Core;
  bool HasClients = false;
  bool HasStream = false;  // stream settings: transport and security
  bool UsersChangeLive = false;  // the running core takes and drops its users one by one
  bool NodeCanHost = false;
  std::string_view NodeVersion;  // the lowest panel version of such a node, "" for any
};

std::span<const ProtocolInfo> Protocols();
const ProtocolInfo* FindProtocol(std::string_view name);

bool IsServedByCore(std::string_view protocol);  // also one that nobody here knows
