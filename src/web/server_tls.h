// The TLS certificate of a server, reloaded when its files change. Thread-safe.
#pragma once

#include <memory>

#include "base/mutex.h"
#include "base/time/time.h"
#include "net/certificates.h"

struct ssl_ctx_st;  // OpenSSL's SSL_CTX

namespace web {

class ServerTls {
 public:
  struct Files {
    std::string Certificate;  // path
    std::string Key;  // path
    std::string ClientAuthorities;  // PEM text; if set, client certificates are requested but never required
  };

  // `earlier` is what the server has used so far, if anything. If the files don't load, logs an error and
  // goes on with its certificate, and fails if there is none.
  static Result<std::shared_ptr<ServerTls>> Load(Files files, Clock clock = SystemClock,
                                                 const std::shared_ptr<ServerTls>& earlier = nullptr);

  // Like Load, but in place of a failure logs an error and uses a self-signed certificate made in memory.
  static Result<std::shared_ptr<ServerTls>> LoadOrStandIn(
      Files files, Clock clock = SystemClock, const std::shared_ptr<ServerTls>& earlier = nullptr);

  // Returns the context for the next handshake. Changed files are noticed within ten seconds. If they don't
  // load, the previous certificate stays in use, and they are tried again every five seconds.
  std::shared_ptr<ssl_ctx_st> Current();

  // Whether the certificate in use is for this name or address. A stand-in counts as one for any.
  bool IsFor(const std::string& host);

  // Returns the certificate in use, with its chain, as PEM text.
  std::string Shown();

  // Returns why the certificate in the files isn't the one in use, or "".
  std::string Trouble();

 private:
  using Context = std::shared_ptr<ssl_ctx_st>;
  struct Pair : net::KeyPair {
    bool IsStandIn = false;
  };

  ServerTls(Files files, Clock clock) : files_(std::move(files)), clock_(std::move(clock)) {}

  void lookAtFiles() REQUIRES(mutex_);
  Result<void> loadFiles() REQUIRES(mutex_);
  Result<void> use(Pair pair) REQUIRES(mutex_);
  Pair inUse();
  Result<Context> makeContext(const net::KeyPair& pair) const;

  // A fingerprint of the files that differs once one of them has changed.
  std::string state() const;

  const Files files_;
  const Clock clock_;
  Mutex mutex_;
  Context current_ GUARDED_BY(mutex_);
  Pair pair_ GUARDED_BY(mutex_);  // of `current_`
  std::string loaded_ GUARDED_BY(mutex_);
  std::string trouble_ GUARDED_BY(mutex_);
  UnixMs nextLook_ GUARDED_BY(mutex_) = 0;
};

}  // namespace web
