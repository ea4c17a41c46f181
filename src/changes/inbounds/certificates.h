// Tries the TLS certificates of an inbound before it is stored.
#pragma once

#include "base/result.h"
#include "model/inbounds/inbound.h"

namespace changes {

// Fails if a certificate doesn't fit its private key or can't be parsed. The core would leave it out with no
// more than a warning, and refuse the clients' handshakes. `before` is the inbound that is replaced, if any:
// its certificates may stay. Inbounds of nodes pass, as their files lie elsewhere, and so do missing files,
// which the core reports itself.
Result<void> TryCertificates(const Inbound& inbound, const Inbound* before);

}  // namespace changes
