// SOCKS5, both ends of it.
#pragma once

#include <map>
#include <optional>

#include "standin_core/sockets.h"

namespace standin {

struct SocksRequest {
  enum Kind { Connect = 1, Associate = 3 } Command = Connect;
  std::string User;
  std::string Host;
  std::int64_t Port = 0;
};

// Greeting, login and request. Absent when the peer is refused or talks nonsense. Without accounts nobody
// needs to log in.
using Accounts = std::map<std::string, std::string>;  // user to password
std::optional<SocksRequest> ReceiveRequest(const Socket& client, const std::optional<Accounts>& accounts);
void Answer(const Socket& client, bool granted, std::int64_t port = 0);

// Passes datagrams on while the client keeps its connection.
void RelayDatagrams(const Socket& client, const Count& up, const Count& down);

// Through another server.
Socket DialThrough(Socket server, const std::string& user, const std::string& password,
                   const std::string& host, std::int64_t port);

}  // namespace standin
