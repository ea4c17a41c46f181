// One connection to one server, for one request at a time. HttpClient pools them.
#pragma once

#include "net/http_client.h"
#include "net/http_url.h"

namespace net {

// The key of the connection pool: requests with equal routes may share a connection.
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

  // Sends one request, connecting or reconnecting as needed. Does not follow redirects.
  virtual Result<Response> Exchange(const Context& context, const Request& request, const HttpUrl& url) = 0;

  const HttpRoute Route;
  std::chrono::steady_clock::time_point LastUse;

 protected:
  explicit HttpConnection(HttpRoute route) : Route(std::move(route)) {}
};

}  // namespace net
