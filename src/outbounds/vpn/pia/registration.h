// Registers a WireGuard key with one of PIA's servers.
#pragma once

#include "outbounds/vpn/pia/server_list.h"

namespace outbounds {

struct PiaRegistration {
  std::string PeerAddress;  // in the tunnel, such as "10.2.3.4/32"
  std::string ServerKey;
  std::string Endpoint;  // "address:port"
};

struct PiaKeyRequest {
  PiaServer Server;
  std::uint16_t Port = 0;
  std::string Authority;  // the certificate of the only authority that PIA's servers are trusted with, as PEM
  std::string Token;
  std::string PublicKey;
};

Result<PiaRegistration> RegisterPiaKey(const Context& context, const PiaKeyRequest& request);

}  // namespace outbounds
