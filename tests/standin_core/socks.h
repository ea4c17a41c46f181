// The server and client sides of SOCKS5.
#pragma once

#include <map>
#include <optional>

#include "standin_core/sockets.h"

namespace standin {

struct SocksRequest {
  std::string User;
  std::string Host;
  std::int64_t Port = 0;
};

using Accounts = std::map<std::string, std::string>;  // user to password

// Reads the greeting, login and request. Returns nullopt if the login fails or no connection is asked for.
// Without `accounts`, no login is needed.
std::optional<SocksRequest> ReceiveRequest(const Socket& client, const std::optional<Accounts>& accounts);

void Grant(const Socket& client);

// Connects to host:port through the SOCKS server at the other end of `server`. Returns a closed socket on
// failure.
Socket DialThrough(Socket server, const std::string& user, const std::string& password,
                   const std::string& host, std::int64_t port);

}  // namespace standin
