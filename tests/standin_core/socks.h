// The server and client sides of SOCKS5.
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

using Accounts = std::map<std::string, std::string>;  // user to password

// Reads the greeting, login and request. Returns nullopt if the login fails or the request is malformed.
// Without `accounts`, no login is needed.
std::optional<SocksRequest> ReceiveRequest(const Socket& client, const std::optional<Accounts>& accounts);

void Answer(const Socket& client, bool granted, std::int64_t port = 0);

// Forwards datagrams for as long as the client keeps its TCP connection open. All go to the address
// `redirect` unless that is "".
void RelayDatagrams(const Socket& client, const std::string& redirect, const Count& up, const Count& down);

// Connects to host:port through the SOCKS server at the other end of `server`. Returns a closed socket on
// failure.
Socket DialThrough(Socket server, const std::string& user, const std::string& password,
                   const std::string& host, std::int64_t port);

}  // namespace standin
