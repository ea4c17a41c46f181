// The parameters of a share link that describe TLS or REALITY.
#pragma once

#include "model/stream/client_tls.h"
#include "subscription/links/syntax.h"

namespace subscription {

// Whether apps that know no pins must accept any certificate, as no authority vouches for the server's.
bool AcceptsAny(const ClientTls& tls);

// Sets "alpn", "sni", "fp", "ech", "vcn", "pcs" and "cs" for TLS, or "sni", "sid", "pbk", "fp", "pqv" and
// "spx" for REALITY, as far as there are values. Sets nothing for any other security.
void ApplySecurityParams(const ClientTls& tls, LinkParams& params);

}  // namespace subscription
