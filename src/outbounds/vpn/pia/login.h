// Exchanges the name and password of a PIA account for a token.
#pragma once

#include "outbounds/vpn/pia/exchange.h"

namespace outbounds {

// `endpoint` is the URL of PIA's token service. PIA accepts the token for 24 hours. Takes 20 s at most. Fails
// with PiaInvalidCredentials if PIA refuses the name or the password.
Result<std::string> FetchPiaToken(const net::HttpClient& http, const Context& context,
                                  const std::string& endpoint, const std::string& username,
                                  const std::string& password);

}  // namespace outbounds
