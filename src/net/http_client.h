// HTTP requests to other machines.
//
//   const auto answer = TRY(client.Send(context, {.Url = url, .Proxy = proxy, .Time = 10s}));
//   if (answer.Status != 200) return Fail("HTTP {}", answer.Status);
//
// Idle connections are kept for a minute and reused by requests with the same server, proxy and TLS options.
// Thread-safe; every limit applies per request. Errors never name the URL, which may hold a secret.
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

// A field of a form, or with a FileName an uploaded file.
struct FormField {
  std::string Name;
  std::string Value;
  std::string FileName;  // the name that the server gets
  std::string Path;  // if set, this file's content is sent in place of Value
};

// How the server's certificate is verified, and which certificate this client presents.
struct TlsOptions {
  enum Mode { Verify, SkipVerify, Pin } Check = Verify;
  std::string PinnedSha256;  // of the server's certificate, 64 hex digits, for Pin
  std::string CaPem;  // the only trusted CAs; "" for the system's
  std::string CertificatePem;  // the client certificate; "" for none
  std::string KeyPem;

  bool operator==(const TlsOptions&) const = default;
};

struct Request {
  std::string Method = "GET";
  std::string Url;
  std::vector<Header> Headers;
  std::string Body;
  std::vector<FormField> Form;  // if not empty, sent as multipart/form-data in place of Body

  // "socks5://name:password@host:port", "http://..." or "" for a direct connection. A proxy resolves names by
  // itself, so the address guard can't check the target: see RejectPrivateHost.
  std::string Proxy;
  bool AllowPrivate = false;  // loopback and private addresses, but not after a redirect to another host
  std::string Address;  // connect here instead of the URL's host, which is still used for Host and TLS
  TlsOptions Tls;

  // The redirect with this number fails ("stopped after 10 redirects") instead of being followed. With 0, a
  // redirect is returned as the response, and so is any redirect to a scheme other than HTTP(S).
  int Redirects = 10;

  std::function<Result<void>(const std::string& url)> CheckRedirect;  // an error ends the request

  std::chrono::milliseconds Time{30'000};  // for the whole request, with redirects; 0 for no limit
  std::chrono::milliseconds ConnectTime{10'000};  // for connecting, including the TLS handshake
  std::chrono::seconds StallTime{30};  // the longest time without progress; 0 for no limit
  std::size_t BodyLimit = 16 << 20;
  enum Overlong { Fails, IsCut } LongBody = Fails;  // what happens to a body above BodyLimit
  std::string File;  // if set, the body of a 2xx response atomically replaces the file at this path
};

struct Response {
  int Status = 0;
  std::vector<Header> Headers;
  std::string Body;
  std::string Url;  // after redirects

  // How long connecting took; nullopt on a reused connection.
  std::optional<std::chrono::microseconds> Connecting;

  // How long the TLS handshake took; nullopt on a reused connection or without TLS.
  std::optional<std::chrono::microseconds> TlsHandshake;

  // The time from the start of the last request, after any redirects, to the first byte of its response.
  std::chrono::microseconds FirstByte{};

  // Returns the first header of that name, ignoring case, or "" if there is none.
  std::string_view GetHeader(std::string_view name) const;
};

inline constexpr ErrorKind TooLarge;  // the body exceeds BodyLimit
inline constexpr ErrorKind CertificateRefused;
inline constexpr ErrorKind PlainHttpAnswer;  // a TLS client got plain HTTP

class HttpClient {
 public:
  HttpClient();
  ~HttpClient();

  // Any HTTP status is a success. Fails with Cancelled or Expired if the context ends or Request::Time runs
  // out.
  Result<Response> Send(const Context& context, Request request) const;

  // Closes the connections that have been idle for at least `age`.
  void CloseIdle(std::chrono::seconds age = {}) const;

 private:
  class Pool;
  std::unique_ptr<Pool> pool_;
};

// Returns a status with its usual name, which HTTP/2 doesn't send: "401 Unauthorized".
std::string DescribeStatus(int status);

}  // namespace net
