// Fetches the certificate of a TLS server without verifying it.
#pragma once

#include "base/context.h"
#include "base/descriptor.h"

namespace net {

// Performs a TLS handshake on a socket from Dial, offering what a browser offers. Returns the server's leaf
// certificate as DER, or "" if it presents none.
Result<std::string> AskForCertificate(const Context& context, const Descriptor& socket,
                                      const std::string& host);

}  // namespace net
