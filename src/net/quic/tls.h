// TLS 1.3 for QUIC, by GnuTLS. Internal to net/quic.
#pragma once

#include <gnutls/gnutls.h>
#include <ngtcp2/ngtcp2_crypto.h>

#include "net/certificates.h"
#include "net/quic/replay_memory.h"

namespace net::quic {

// Owns an object of GnuTLS.
template <class Handle>
using TlsObject = std::unique_ptr<std::remove_pointer_t<Handle>, void (*)(Handle)>;

// The TLS state of one connection.
class TlsSession {
 public:
  explicit TlsSession(TlsObject<gnutls_session_t> session) : session_(std::move(session)) {}
  TlsSession(const TlsSession&) = delete;

  // Makes this the session of the library's connection.
  void Attach(ngtcp2_conn* native);

  // For a server, before the handshake: refuses a ClientHello that lacks ALPN or QUIC's transport parameters,
  // and a second one after early data was accepted.
  void InspectHellos();

  // Whether the library has the key of early data, but not yet those of the handshake.
  bool HasOnlyTheEarlyKey() const;

  // The ALPN name that was agreed on, or empty.
  std::string Protocol() const;

  bool EarlyDataAccepted() const;
  Result<std::string> ExportKey(std::string_view label, std::string_view context, std::size_t size) const;

  // For a server, after the handshake: returns a NewSessionTicket message without sending it, or "" if
  // that fails.
  std::string MakeTicket();

 private:
  static TlsSession& of(gnutls_session_t session);

  const TlsObject<gnutls_session_t> session_;
  ngtcp2_crypto_conn_ref reference_{};
  ngtcp2_conn* native_ = nullptr;
  std::string captured_;
};

// What the sessions of one server share. It must outlive them.
class TlsContext {
 public:
  enum class EarlyData { Refused, Allowed };

  static Result<std::unique_ptr<TlsContext>> Make(const KeyPair& keys, std::vector<std::string> protocols,
                                                  EarlyData earlyData);

  Result<std::unique_ptr<TlsSession>> NewSession() const;

 private:
  TlsContext(std::vector<std::string> protocols, EarlyData earlyData);
  Result<void> prepare(const KeyPair& keys);
  Result<void> guardAgainstReplays();

  const std::vector<std::string> protocols_;
  const EarlyData earlyData_;
  std::string ticketKey_;
  ReplayMemory replays_;
  TlsObject<gnutls_certificate_credentials_t> credentials_{nullptr, gnutls_certificate_free_credentials};
  TlsObject<gnutls_priority_t> priorities_{nullptr, gnutls_priority_deinit};
  TlsObject<gnutls_anti_replay_t> antiReplay_{nullptr, gnutls_anti_replay_deinit};
};

}  // namespace net::quic
