/*
 * Each step gets the request and the next handler, and acts before the call, after it or instead
 * of it. The steps share the request by reference: TrustProxies changes OverTls before it calls
 * on, and SecurityHeaders reads it only after its handler has returned. The settings are captured
 * when the middleware is built and don't change afterwards.
 */
#include "web/steps.h"

#include "base/encoding/compression.h"
#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/text/text.h"
#include "net/url.h"
#include "web/client_address.h"

namespace web {
namespace {

constexpr std::size_t worthPacking = 1 << 10;

// Parameters are cut off first: "application/json; charset=utf-8" is judged as "application/json".
// The endings also cover types such as "image/svg+xml".
bool isText(std::string_view type) {
  type = type.substr(0, type.find(';'));
  return type.starts_with("text/") || type.ends_with("json") || type.ends_with("javascript") ||
         type.ends_with("xml") || type.ends_with("yaml");
}

// A body that already has a Content-Encoding must not be compressed again.
bool isDownload(const Response& response) {
  return std::ranges::any_of(response.Headers, [](const Header& header) {
    return EqualIgnoringCase(header.Name, "Content-Disposition") ||
           EqualIgnoringCase(header.Name, "Content-Encoding");
  });
}

}  // namespace

Middleware SecurityHeaders(bool onlyTls) {
  return [onlyTls](Request& request, const Handler& next) {
    // Set before the handler runs, so that the page can put the same nonce on its scripts as the
    // header below names.
    request.Nonce = Base64Encode(RandomBytes(16), Base64::Unpadded);
    Response response = next(request);
    response.Headers.push_back({"X-Content-Type-Options", "nosniff"});
    response.Headers.push_back({"X-Frame-Options", "SAMEORIGIN"});
    response.Headers.push_back({"Referrer-Policy", "same-origin"});
    response.Headers.push_back(
        {"Content-Security-Policy",
         "default-src 'self'; script-src 'self' 'nonce-" + request.Nonce +
             "'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; "
             "connect-src 'self' ws: wss:; worker-src 'self' blob:; object-src 'none'; base-uri 'self'; "
             "form-action 'self'; frame-ancestors 'self'"});
    // Browsers ignore this header on plain connections. The age is 365 days.
    if (onlyTls && request.OverTls)
      response.Headers.push_back({"Strict-Transport-Security", "max-age=31536000"});
    return response;
  };
}

Middleware TrustProxies(std::string trusted) {
  return [trusted = std::move(trusted)](Request& request, const Handler& next) {
    // With several proxies the header may be a list, such as "https, http"; the first entry
    // counts. Any client can send it, so it has an effect only if the peer is a trusted proxy.
    const std::string scheme = Trim(Split(request.GetHeader("X-Forwarded-Proto"), ',').front());
    if (EqualIgnoringCase(scheme, "https") && IsTrustedProxy(request.RemoteAddress, trusted))
      request.OverTls = true;
    return next(request);
  };
}

Middleware CheckDomain(std::vector<std::string> domains) {
  // A domain of blanks becomes empty here, and so allows every host. A list without entries allows
  // none.
  for (std::string& domain : domains) domain = Trim(domain);
  return [domains = std::move(domains)](Request& request, const Handler& next) {
    const std::string host = net::HostWithoutPort(request.GetHeader("Host"));
    const auto isIt = [&](const std::string& domain) {
      return domain.empty() || host == domain || host == LowerAscii(domain);
    };
    return std::ranges::any_of(domains, isIt) ? next(request) : Bare(403);
  };
}

// The first entry that names gzip or "*" decides. "br, gzip;q=0.5" gives true, "gzip;q=0" gives
// false, and a list with neither gives false.
bool TakesGzip(const Request& request) {
  for (const std::string& wish : Split(request.JoinedHeader("Accept-Encoding"), ',')) {
    const auto parts = Split(wish, ';');
    const std::string name = LowerAscii(Trim(parts.front()));
    if (name != "gzip" && name != "*") continue;
    const std::string weight = parts.size() > 1 ? Trim(parts[1]) : "";
    return !weight.starts_with("q=") || std::strtod(weight.c_str() + 2, nullptr) > 0;
  }
  return false;
}

Response CompressAnswers(Request& request, const Handler& next) {
  Response response = next(request);
  if (response.Body.size() < worthPacking || !isText(response.ContentType) || isDownload(response))
    return response;
  // Added even if this client gets the plain body, so that a cache doesn't give one client's form
  // to another.
  response.Headers.push_back({"Vary", "Accept-Encoding"});
  if (!TakesGzip(request)) return response;
  response.Body = GzipCompress(response.Body, Effort::Quick);
  response.Headers.push_back({"Content-Encoding", "gzip"});
  return response;
}

}  // namespace web
