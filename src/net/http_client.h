// HTTP requests to other machines.
//
//   const auto answer = TRY(client.Send(context, {.Url = url, .Proxy = proxy, .Time = 10s}));
//   if (answer.Status != 200) return Fail("HTTP {}", answer.Status);
//
// Connections are kept for a minute and used again by requests that connect in the same way. Any thread may
// use one client; every limit is per request. Errors never name the URL, which may hold a secret.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "net/address_guard.h"

namespace net {

struct Header {
  std::string Name;
  std::string Value;
};

// How a server proves who it is, and this client to it.
struct TlsOptions {
  enum Mode { Verify, SkipVerify, Pin } Check = Verify;
  std::string PinnedSha256;  // of the server's certificate, 64 hex digits, for Pin
  std::string CaPem;  // the only authorities trusted; "" for the machine's own
  std::string CertificatePem;  // what this client shows
  std::string KeyPem;

  bool operator==(const TlsOptions&) const = default;
};

struct Request {
  std::string Method = "GET";
  std::string Url;
  std::vector<Header> Headers;
  std::string Body;

  // "socks5://name:password@host:port", "http://..." or "" for a direct connection. A proxy resolves names by
  // itself, so the guard doesn't know where it connects to: see RejectPrivateHost.
  std::string Proxy;
  bool AllowPrivate = false;  // addresses of this machine and its networks are refused otherwise
  std::string Address;  // dialled in place of the URL's host, which stays the name that is asked for
  TlsOptions Tls;

  // "stopped after 10 redirects" in place of the tenth. 0 answers the first one itself, as happens to every
  // redirect to something else than HTTP.
  int Redirects = 10;
  std::function<Result<void>(const std::string& url)> CheckRedirect;  // a failure ends the request

  std::chrono::milliseconds Time{30'000};  // for everything; 0 for no limit
  std::chrono::milliseconds ConnectTime{10'000};  // until TLS stands
  std::chrono::seconds StallTime{30};  // without any byte; 0 for no limit
  std::size_t BodyLimit = 16 << 20;
  enum Overlong { Fails, IsCut } LongBody = Fails;
  std::string File;  // takes the body of a 2xx answer, written beside it and renamed when complete
};

struct Response {
  int Status = 0;
  std::vector<Header> Headers;
  std::string Body;
  std::string Url;  // after redirects

  // Each from its own beginning; none where it didn't happen, as on a kept connection.
  std::optional<std::chrono::microseconds> Connecting;
  std::optional<std::chrono::microseconds> TlsHandshake;
  std::chrono::microseconds FirstByte{};  // since the last request was begun

  std::string_view GetHeader(std::string_view name) const;  // "" when absent
};

inline constexpr ErrorKind TooLarge;
inline constexpr ErrorKind CertificateRefused;
inline constexpr ErrorKind PlainHttpAnswer;  // a TLS client got plain HTTP

class HttpClient {
 public:
  HttpClient();
  ~HttpClient();

  // Fails with Cancelled or Expired when the context or the request's time ends first.
  Result<Response> Send(const Context& context, Request request) const;

  // Closes connections that weren't used for that long.
  void CloseIdle(std::chrono::seconds age = {}) const;

 private:
  class Pool;
  std::unique_ptr<Pool> pool_;
};

}  // namespace net
