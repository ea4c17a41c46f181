// Registers a WireGuard key with one of PIA's servers, which then lets in whoever has it.
#pragma once

#include "outbounds/vpn/pia/server_list.h"

namespace outbounds {

struct PiaKeyRequest {
  PiaServer Server;
  std::uint16_t Port = 0;  // where the server registers keys
  std::string Authority;  // the certificate, as PEM, of the only authority that may vouch for the server
  std::string Token;  // of the account, see FetchPiaToken
  std::string PublicKey;
};

// What an outbound needs, beside the private key.
struct PiaRegistration {
  std::string PeerAddress;  // in the tunnel, such as "10.2.3.4/32"
  std::string ServerKey;
  std::string Endpoint;  // "address:port"
};

// Waits for the server for 20 s at most. Fails with
// - PiaTokenRejected if the operator has to sign in again,
// - PiaRegistrationRejected if the server refuses the key, and PiaRegistrationResponseInvalid if its answer
//   makes no sense,
// - PiaNetworkUnavailable or Expired if it can't be reached,
// - net::CertificateRefused if it can't prove that it is PIA's,
// - PiaInvalidInput, before it is asked, if the server or the key can't be one.
Result<PiaRegistration> RegisterPiaKey(const Context& context, const PiaKeyRequest& request);

}  // namespace outbounds
