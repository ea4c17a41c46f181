// Middleware that wraps the handlers of a site.
#pragma once

#include "web/http.h"

namespace web {

// Adds Content-Security-Policy and related headers, and sets Request::Nonce. With `onlyTls`, responses over
// TLS also get Strict-Transport-Security.
Middleware SecurityHeaders(bool onlyTls);

// Sets Request::OverTls for requests that reached a trusted proxy over TLS. See web/client_address.h for the
// list.
Middleware TrustProxies(std::string trusted);

// Responds with 403 if the Host header names none of these domains. An empty one allows every host.
Middleware CheckDomain(std::vector<std::string> domains);

// Compresses text responses of 1 KiB or more with gzip, if the client accepts it. Downloads are left alone.
Response CompressAnswers(Request& request, const Handler& next);

// Whether the request's Accept-Encoding allows gzip.
bool TakesGzip(const Request& request);

}  // namespace web
