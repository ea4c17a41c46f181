// HTTP requests to other machines.
//
//   const auto answer = TRY(client.Send(context, {.Url = url, .Proxy = settings proxy}));
//   if (answer.Status != 200) return Fail("HTTP {}", answer.Status);
//
// Connections are kept and used again. Any thread may use one client; every limit is per request.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"

namespace net {

struct Header {
  std::string Name;
  std::string Value;
};

// How a server proves who it is.
struct TlsOptions {
  enum Mode { Verify, SkipVerify, Pin } Check = Verify;
  std::string PinnedSha256;  // of the certificate, 64 hex digits, for Pin
  std::string CaPem;  // trusted beside the machine's own authorities
  std::string CertificatePem;  // what this client shows
  std::string KeyPem;
};

struct Request {
  std::string Method = "GET";
  std::string Url;
  std::vector<Header> Headers;
  std::string Body;

  std::string Proxy;  // "socks5://...", "http://..." or "" for a direct connection
  bool AllowPrivate = false;  // addresses of this machine and its networks are refused otherwise
  TlsOptions Tls;
  int Redirects = 10;  // 0 answers the redirect itself
  std::chrono::milliseconds Time{30'000};  // for everything; 0 for no limit
  std::chrono::seconds StallTime{30};  // without any byte
  std::size_t BodyLimit = 16 << 20;  // a longer answer fails
  std::string File;  // the body goes there instead, written beside it and renamed when complete
};

struct Response {
  int Status = 0;
  std::vector<Header> Headers;
  std::string Body;
  std::string Url;  // after redirects

  std::string_view GetHeader(std::string_view name) const;  // "" when absent
};

inline constexpr ErrorKind PrivateAddress;
inline constexpr ErrorKind TooLarge;
inline constexpr ErrorKind CertificateRefused;
inline constexpr ErrorKind PlainHttpAnswer;  // a TLS client got plain HTTP

class HttpClient {
 public:
  HttpClient();
  ~HttpClient();  // closes the kept connections

  Result<Response> Send(const Context& context, const Request& request) const;

 private:
  struct Pool;
  std::unique_ptr<Pool> pool_;
};

}  // namespace net
