// The authorities that the panel trusts: the machine's, and those of the file that SSL_CERT_FILE names.
#pragma once

#include <cstdlib>

#include <openssl/ssl.h>

namespace net {

// The machine's authorities are looked up on demand in their folder: loading the whole bundle takes longer
// than a handshake and costs a megabyte for each connection.
inline void TrustMachinesAuthorities(SSL_CTX* tls) {
  SSL_CTX_set_default_verify_dir(tls);
  if (std::getenv("SSL_CERT_FILE")) SSL_CTX_set_default_verify_file(tls);
}

}  // namespace net
