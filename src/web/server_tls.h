// The certificate with which servers speak TLS. It is loaded anew when its files change. Any thread may use
// it.
#pragma once

#include <memory>
#include <mutex>

#include "base/time.h"
#include "net/certificates.h"

struct ssl_ctx_st;  // OpenSSL's SSL_CTX

namespace web {

class ServerTls {
 public:
  struct Files {
    std::string Certificate;
    std::string Key;
    std::string ClientAuthorities;  // PEM text: certificates of clients are asked for, never required
  };

  static Result<std::shared_ptr<ServerTls>> Load(Files files, Clock clock = SystemClock);

  // The same, but a pair made in memory stands in for files that don't load, with an error in the log.
  static Result<std::shared_ptr<ServerTls>> LoadOrStandIn(Files files, Clock clock = SystemClock);

  // For the next handshake. Changed files are noticed within a minute; while they don't load, the old ones
  // stay.
  std::shared_ptr<ssl_ctx_st> Current();

 private:
  using Context = std::shared_ptr<ssl_ctx_st>;
  ServerTls(Files files, Clock clock) : files_(std::move(files)), clock_(std::move(clock)) {}

  Result<Context> loadFiles() const;
  Result<Context> makeContext(const net::KeyPair& pair) const;
  std::string state() const;  // another text once a file has changed

  const Files files_;
  const Clock clock_;
  std::mutex mutex_;
  Context current_;
  std::string loaded_;
  UnixMs nextLook_ = 0;
};

}  // namespace web
