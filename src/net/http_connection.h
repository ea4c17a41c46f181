// One connection to one server, with one request at a time. HttpClient keeps them.
#pragma once

#include "net/http_client.h"
#include "net/http_url.h"

namespace net {

// All that shapes a connection: requests that agree in it may use the same one.
struct HttpRoute {
  std::string Scheme;
  std::string Host;
  std::uint16_t Port = 0;
  std::string Proxy;
  std::string Address;
  bool AllowPrivate = false;
  TlsOptions Tls;

  bool operator==(const HttpRoute&) const = default;
};

class HttpConnection {
 public:
  static Result<std::unique_ptr<HttpConnection>> New(HttpRoute route);
  virtual ~HttpConnection() = default;

  // Connects when there is no connection yet, or no longer. Follows no redirect.
  virtual Result<Response> Exchange(const Context& context, const Request& request, const HttpUrl& url) = 0;

  const HttpRoute Route;
  std::chrono::steady_clock::time_point LastUse;

 protected:
  explicit HttpConnection(HttpRoute route) : Route(std::move(route)) {}
};

}  // namespace net
