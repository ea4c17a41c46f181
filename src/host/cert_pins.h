// Pins of certificates for the forms of inbounds: each the SHA-256 of one certificate, in lower-case hex.
#pragma once

#include "net/dial.h"
#include "store/panel/settings.h"

namespace host {

// Of those in a file, or in the text when no file is named. Only files that an inbound or the panel itself
// uses as its certificate are read.
Result<std::vector<std::string>> GetCertHash(db::Handle& handle, const store::Settings& settings,
                                             const std::string& file, const std::string& text);

// Of the one that a server shows: "example.org", "example.org:8443", "[2001:db8::1]:8443".
Result<std::vector<std::string>> GetRemoteCertHash(const Context& context, const std::string& server,
                                                   net::Reach reach);

}  // namespace host
