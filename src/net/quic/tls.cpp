/*
 * Builds the TLS 1.3 server side for QUIC connections. A `TlsContext` checks the ALPN names, loads
 * the certificate, and keeps the ticket key, the priorities and the memory against replays that
 * its sessions use. `NewSession` configures a GnuTLS session from these and installs the
 * ClientHello checks. The session must then be attached to an ngtcp2 connection before the
 * handshake runs, because the callbacks find their way back through the pointer that `Attach`
 * stores. Tickets are made on request, after the handshake, and handed to the caller as bytes.
 */
#include "net/quic/tls.h"

#include <ngtcp2/ngtcp2_crypto_gnutls.h>

#include "base/random.h"
#include "net/quic/library.h"

namespace net::quic {
namespace {

// QUIC forbids older versions and the compatibility mode.
constexpr const char* priorities =
    "NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+AES-128-GCM:+AES-256-GCM:+CHACHA20-POLY1305:"
    "-GROUP-ALL:+GROUP-X25519:+GROUP-SECP256R1:+GROUP-SECP384R1:+GROUP-SECP521R1:%DISABLE_TLS13_COMPAT_MODE";

// The limits of GnuTLS.
constexpr std::size_t mostProtocols = 8;
constexpr std::size_t longestProtocol = 31;
constexpr std::size_t ticketKeySize = 64;

// GnuTLS takes early data only with tickets from the current window, so a short one would rule out most.
constexpr std::chrono::milliseconds replayWindow = std::chrono::hours(1);
constexpr std::size_t mostRememberedHellos = 65536;

// TLS for QUIC requires this value in a ticket that permits early data. The real limit on early
// bytes comes from QUIC's flow control.
constexpr std::uint32_t earlyDataSizeOfQuic = 0xffffffff;

// GnuTLS reports errors as negative numbers, so zero and positive results both count as success.
Result<void> check(int status, std::string_view what) {
  if (status < 0) return Fail("{}: {}", what, gnutls_strerror(status));
  return {};
}

// Borrows the bytes, so their owner must live as long as the datum is in use. The cast is needed
// only because the C struct has no const pointer.
gnutls_datum_t datumOf(std::string_view bytes) {
  return {const_cast<std::uint8_t*>(BytesOf(bytes)), static_cast<unsigned>(bytes.size())};
}

// GnuTLS calls this for a hello with early data; `memory` is the context's `replays_`. Zero means
// the hello is new. The error marks a repeat, whose early data GnuTLS then rejects, while the
// handshake itself can go on.
int admitHello(void* memory, std::time_t expiry, const gnutls_datum_t* key, const gnutls_datum_t*) {
  const bool fresh =
      static_cast<ReplayMemory*>(memory)->Admit(TextOf(key->data, key->size), expiry, std::time(nullptr));
  return fresh ? 0 : GNUTLS_E_DB_ENTRY_EXISTS;
}

}  // namespace

// GnuTLS keeps the address of `reference_`, so this object must stay where it is for as long as
// the session is used. ngtcp2's crypto helper and `of` both read that pointer.
void TlsSession::Attach(ngtcp2_conn* native) {
  native_ = native;
  reference_ = {
      [](ngtcp2_crypto_conn_ref* self) { return static_cast<TlsSession*>(self->user_data)->native_; }, this};
  gnutls_session_set_ptr(session_.get(), &reference_);
  ngtcp2_conn_set_tls_native_handle(native, session_.get());
}

// GnuTLS would let such hellos pass, and ngtcp2 would fail an assertion. They must be refused before a key is
// derived from them: afterwards not even a close can be written.
void TlsSession::InspectHellos() {
  const auto inspect = [](gnutls_session_t session, unsigned, unsigned when, unsigned,
                          const gnutls_datum_t*) {
    const TlsSession& self = of(session);
    // The hook runs before and after a hello is parsed. A first hello finds no keys and passes
    // here. A second one, after a HelloRetryRequest, is refused if the first already led to an
    // early key.
    if (when == GNUTLS_HOOK_PRE) return self.HasOnlyTheEarlyKey() ? GNUTLS_E_UNEXPECTED_HANDSHAKE_PACKET : 0;
    // The transport parameters settle the version.
    if (ngtcp2_conn_get_negotiated_version(self.native_) == 0) return GNUTLS_E_MISSING_EXTENSION;
    return self.Protocol().empty() ? GNUTLS_E_NO_APPLICATION_PROTOCOL : 0;
  };
  gnutls_handshake_set_hook_function(session_.get(), GNUTLS_HANDSHAKE_CLIENT_HELLO, GNUTLS_HOOK_BOTH,
                                     inspect);
}

// ngtcp2 leaves a context's native handle null until the key is installed. Needs an attached
// connection.
bool TlsSession::HasOnlyTheEarlyKey() const {
  return ngtcp2_conn_get_0rtt_crypto_ctx(native_)->aead.native_handle &&
         !ngtcp2_conn_get_crypto_ctx(native_)->aead.native_handle;
}

// The name is copied because GnuTLS returns a pointer into its own memory.
std::string TlsSession::Protocol() const {
  gnutls_datum_t name;
  if (gnutls_alpn_get_selected_protocol(session_.get(), &name) != 0) return "";
  return std::string(TextOf(name.data, name.size));
}

bool TlsSession::EarlyDataAccepted() const {
  return gnutls_session_get_flags(session_.get()) & GNUTLS_SFLAGS_EARLY_DATA;
}

// Both ends get the same bytes for the same label, context and size, since the size enters the
// derivation.
Result<std::string> TlsSession::ExportKey(std::string_view label, std::string_view context,
                                          std::size_t size) const {
  std::string key(size, '\0');
  TRY(check(gnutls_prf_rfc5705(session_.get(), label.size(), label.data(), context.size(), context.data(),
                               size, key.data()),
            "TLS exporter"));
  return key;
}

// Takes over the session's output for good, as the ticket is a server's last message.
std::string TlsSession::MakeTicket() {
  gnutls_handshake_set_read_function(
      session_.get(), [](gnutls_session_t session, auto, auto, const void* bytes, std::size_t size) {
        of(session).captured_.append(static_cast<const char*>(bytes), size);
        return 0;
      });
  // Calls the function above before it returns, so the message is already in `captured_`. A
  // failure shows only as an empty string.
  gnutls_session_ticket_send(session_.get(), 1, 0);
  return std::exchange(captured_, {});
}

// The reverse of `Attach`, and valid only after it.
TlsSession& TlsSession::of(gnutls_session_t session) {
  return *static_cast<TlsSession*>(
      static_cast<ngtcp2_crypto_conn_ref*>(gnutls_session_get_ptr(session))->user_data);
}

TlsContext::TlsContext(std::vector<std::string> protocols, EarlyData earlyData)
    : protocols_(std::move(protocols)), earlyData_(earlyData), replays_(mostRememberedHellos) {}

// The constructor can't report errors, so the steps that may fail come after it. Replay protection
// is set up just when early data is allowed, and `NewSession` takes a non-null `antiReplay_` as
// the sign of that.
Result<std::unique_ptr<TlsContext>> TlsContext::Make(const KeyPair& keys, std::vector<std::string> protocols,
                                                     EarlyData earlyData) {
  std::unique_ptr<TlsContext> context(new TlsContext(std::move(protocols), earlyData));
  TRY(context->prepare(keys));
  if (earlyData == EarlyData::Allowed) TRY(context->guardAgainstReplays());
  return context;
}

Result<std::unique_ptr<TlsSession>> TlsContext::NewSession() const {
  // QUIC has no EndOfEarlyData message, and tickets wait for `MakeTicket` instead of leaving with
  // the handshake.
  unsigned flags = GNUTLS_SERVER | GNUTLS_NO_END_OF_EARLY_DATA | GNUTLS_NO_AUTO_SEND_TICKET;
  if (earlyData_ == EarlyData::Allowed) flags |= GNUTLS_ENABLE_EARLY_DATA;
  gnutls_session_t session;
  TRY(check(gnutls_init(&session, flags), "TLS session"));
  // Owns the session from here on, so that an early return by any TRY below frees it.
  TlsObject<gnutls_session_t> owner(session, gnutls_deinit);

  std::vector<gnutls_datum_t> names;
  for (const std::string& name : protocols_) names.push_back(datumOf(name));
  // The server's order decides: with "a", "b" here and a client that offers "b", "a", the result
  // is "a". A client with no name in common fails the handshake.
  TRY(check(gnutls_alpn_set_protocols(session, names.data(), names.size(),
                                      GNUTLS_ALPN_MANDATORY | GNUTLS_ALPN_SERVER_PRECEDENCE),
            "ALPN"));
  TRY(check(gnutls_priority_set(session, priorities_.get()), "TLS priorities"));
  TRY(check(gnutls_credentials_set(session, GNUTLS_CRD_CERTIFICATE, credentials_.get()), "TLS credentials"));
  const gnutls_datum_t ticketKey = datumOf(ticketKey_);
  TRY(check(gnutls_session_ticket_enable_server(session, &ticketKey), "TLS tickets"));
  if (antiReplay_) {
    gnutls_anti_replay_enable(session, antiReplay_.get());
    TRY(check(gnutls_record_set_max_early_data_size(session, earlyDataSizeOfQuic), "TLS early data"));
  }
  TRY(check(ngtcp2_crypto_gnutls_configure_server_session(session), "TLS for QUIC"));

  auto made = std::make_unique<TlsSession>(std::move(owner));
  // The hook may be set before `Attach`, as it looks up the connection only when a hello arrives.
  made->InspectHellos();
  return made;
}

// Checks the names before anything is allocated: 9 names, an empty one or one of 32 bytes make the
// whole context fail.
Result<void> TlsContext::prepare(const KeyPair& keys) {
  const auto unfit = [](const std::string& name) { return name.empty() || name.size() > longestProtocol; };
  if (protocols_.empty() || protocols_.size() > mostProtocols || std::ranges::any_of(protocols_, unfit))
    return Fail("ALPN needs 1 to {} names of 1 to {} bytes", mostProtocols, longestProtocol);

  gnutls_certificate_credentials_t credentials;
  TRY(check(gnutls_certificate_allocate_credentials(&credentials), "TLS credentials"));
  credentials_.reset(credentials);
  const gnutls_datum_t chain = datumOf(keys.CertificatePem);
  // Needs a variable of its own, since the datum below only points into it.
  const std::string keyPem = WithPublicPart(keys.KeyPem);
  const gnutls_datum_t key = datumOf(keyPem);
  TRY(check(gnutls_certificate_set_x509_key_mem(credentials, &chain, &key, GNUTLS_X509_FMT_PEM),
            "certificate and key"));

  gnutls_priority_t parsed;
  TRY(check(gnutls_priority_init(&parsed, priorities, nullptr), "TLS priorities"));
  priorities_.reset(parsed);
  // Shared by the context's sessions, so a ticket from one connection can resume in another. A new
  // context has a new key, and clients with older tickets fall back to a full handshake.
  ticketKey_ = RandomBytes(ticketKeySize);
  return {};
}

Result<void> TlsContext::guardAgainstReplays() {
  gnutls_anti_replay_t antiReplay;
  TRY(check(gnutls_anti_replay_init(&antiReplay), "TLS replay protection"));
  antiReplay_.reset(antiReplay);
  // GnuTLS counts the window in milliseconds, here 3,600,000.
  gnutls_anti_replay_set_window(antiReplay, replayWindow.count());
  gnutls_anti_replay_set_add_function(antiReplay, admitHello);
  // GnuTLS keeps this address. It stays valid because the context lives on the heap and is handed
  // around by pointer.
  gnutls_anti_replay_set_ptr(antiReplay, &replays_);
  return {};
}

}  // namespace net::quic
