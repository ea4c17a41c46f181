// Certificate pins for the inbound forms. A pin is the SHA-256 of one certificate, in lower-case hex.
#pragma once

#include "net/dial.h"
#include "store/panel/settings.h"

namespace host {

// Returns the pins of the PEM or DER certificates in `file`, or in `text` if `file` is blank. Refuses a file
// that neither an inbound nor the panel uses as its certificate.
Result<std::vector<std::string>> GetCertHash(db::Handle& handle, const store::Settings& settings,
                                             const std::string& file, const std::string& text);

// Returns the pin of the leaf certificate that a server presents. `server` is "example.org" (port 443),
// "example.org:8443" or "[2001:db8::1]:8443".
Result<std::vector<std::string>> GetRemoteCertHash(const Context& context, const std::string& server,
                                                   net::Reach reach);

}  // namespace host
