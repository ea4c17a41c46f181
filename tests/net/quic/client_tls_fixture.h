// The client's side of TLS for QUIC, which only tests need. It accepts any certificate.
#pragma once

#include "net/quic/tls.h"

namespace net::quic {

// It must outlive its session. Failures throw.
class ClientTls {
 public:
  explicit ClientTls(const std::vector<std::string>& protocols);

  // To be called once.
  std::unique_ptr<TlsSession> TakeSession() { return std::move(session_); }

  // Before the handshake.
  void Resume(std::string_view saved);

  // Before the handshake: adds an extension of this size, which servers ignore.
  void PadHello(std::size_t size);

  // What Resume takes, once a ticket has arrived. The session must still exist.
  std::optional<std::string> Saved() const;

 private:
  TlsObject<gnutls_certificate_credentials_t> credentials_{nullptr, gnutls_certificate_free_credentials};
  gnutls_session_t native_ = nullptr;
  std::unique_ptr<TlsSession> session_;
};

}  // namespace net::quic
