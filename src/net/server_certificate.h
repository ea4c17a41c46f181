// The certificate that a TLS server shows, whether or not anybody vouches for it.
#pragma once

#include "base/context.h"
#include "base/descriptor.h"

namespace net {

// Shakes hands over a socket of Dial, offering what a browser offers. Answers the server's own certificate as
// DER, "" when it shows none.
Result<std::string> AskForCertificate(const Context& context, const Descriptor& socket,
                                      const std::string& host);

}  // namespace net
