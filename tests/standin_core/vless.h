// The server's side of VLESS, without encryption.
#pragma once

#include <optional>

#include "standin_core/sockets.h"

namespace standin {

struct VlessRequest {
  std::string Id;  // 32 hex digits
  std::string Host;  // "" for a connection that carries datagrams
  std::int64_t Port = 0;
};

// Returns nullopt if the request is malformed.
std::optional<VlessRequest> ReceiveVless(const Socket& client);

// Forwards datagrams for as long as the client keeps his connection open. All go to the address `redirect`
// unless that is "".
void RelayDatagrams(const Socket& client, const std::string& redirect, const Count& up, const Count& down);

}  // namespace standin
