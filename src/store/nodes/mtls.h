// Mutual TLS between a master and its nodes, as an addition to API tokens or in place of them.
//
// A master has an authority of its own and a client certificate issued by it. The operator copies the
// authority's certificate to each node, which from then on accepts the master's calls. Neither is ever
// replaced: an incomplete or damaged pair is an error until the operator has cleared its settings.
//
// Thread-safe. Don't call it inside a write.
#pragma once

#include "net/certificates.h"
#include "store/panel/settings.h"

namespace store {

class NodeMtls {
 public:
  NodeMtls(Settings& settings, Writer& writer) : settings_(settings), writer_(writer) {}

  // Returns the PEM certificate of this master's authority, for its nodes. The first call creates the
  // authority and the client certificate.
  Result<std::string> NodeMtlsCaCert();

  // Returns the certificate with which this master calls its nodes. The first call creates it.
  Result<net::KeyPair> EnsureMasterClientCert();

  // Fails unless a valid client certificate is stored. A new one is used from the next call of a node on.
  Result<void> CheckMasterClientCert() const;

  // On a node: sets the authorities of the masters that it accepts, as PEM certificates; "" accepts none. The
  // listener reads them when it starts.
  Result<void> SetNodeMtlsTrustCA(std::string_view pem);

 private:
  Result<net::KeyPair> ensureAuthority(Write& write) const;
  Result<net::KeyPair> ensureClientCert(Write& write) const;
  Result<void> checkClientCert(const net::KeyPair& pair);

  Settings& settings_;
  Writer& writer_;
};

}  // namespace store
