/*
 * Prepares a GnuTLS client session for QUIC, optionally with a saved session to resume or a padded
 * ClientHello. The constructor does the whole setup, and TakeSession then hands the session over.
 * native_ is a plain handle to that same session, through which Resume, PadHello and Saved keep
 * working after the handover, but no longer than the session lives. Failed setup throws through
 * mustWork, whereas Saved returns nothing.
 */
#include "net/quic/client_tls_fixture.h"

#include <ngtcp2/ngtcp2_crypto_gnutls.h>

#include "net/quic/library.h"

namespace net::quic {
namespace {

// Everything is removed before the few wanted entries are added: QUIC needs TLS 1.3 and forbids
// its compatibility mode for middleboxes.
constexpr const char* clientPriorities =
    "NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+AES-128-GCM:-GROUP-ALL:+GROUP-X25519:+GROUP-SECP256R1:"
    "%DISABLE_TLS13_COMPAT_MODE";

constexpr int paddingExtension = 0x7a7a;  // reserved for being ignored (RFC 8701)

void mustWork(int status) {
  if (status < 0) throw std::runtime_error(gnutls_strerror(status));
}

// Refers to the bytes without copying them, so they must outlive the datum. The cast is needed as
// the struct has no const pointer.
gnutls_datum_t datumOf(std::string_view bytes) {
  return {const_cast<std::uint8_t*>(BytesOf(bytes)), static_cast<unsigned>(bytes.size())};
}

}  // namespace

ClientTls::ClientTls(const std::vector<std::string>& protocols) {
  gnutls_certificate_credentials_t credentials;
  mustWork(gnutls_certificate_allocate_credentials(&credentials));
  credentials_.reset(credentials);
  // QUIC leaves out the EndOfEarlyData message of TLS, hence the last flag.
  mustWork(gnutls_init(&native_, GNUTLS_CLIENT | GNUTLS_ENABLE_EARLY_DATA | GNUTLS_NO_END_OF_EARLY_DATA));
  // Owned from here on, so that the session is freed if a later step throws.
  session_ = std::make_unique<TlsSession>(TlsObject<gnutls_session_t>(native_, gnutls_deinit));

  std::vector<gnutls_datum_t> names;
  for (const std::string& name : protocols) names.push_back(datumOf(name));
  mustWork(gnutls_alpn_set_protocols(native_, names.data(), names.size(), GNUTLS_ALPN_MANDATORY));
  mustWork(gnutls_priority_set_direct(native_, clientPriorities, nullptr));
  // The session only points to the credentials. They are therefore a member, declared before
  // session_ so that they go after it.
  mustWork(gnutls_credentials_set(native_, GNUTLS_CRD_CERTIFICATE, credentials));
  mustWork(ngtcp2_crypto_gnutls_configure_client_session(native_));
}

void ClientTls::Resume(std::string_view saved) {
  mustWork(gnutls_session_set_data(native_, saved.data(), saved.size()));
}

void ClientTls::PadHello(std::size_t size) {
  const auto ignore = [](gnutls_session_t, const unsigned char*, std::size_t) { return 0; };
  const auto pad = [](gnutls_session_t session, gnutls_buffer_t extension) {
    gnutls_ext_priv_data_t padding;
    mustWork(gnutls_ext_get_data(session, paddingExtension, &padding));
    // The pointer holds the size itself, not an address: PadHello(1200) appends 1200 zeros.
    // Nothing is allocated, so the registration needs no function to free it.
    const std::string zeros(reinterpret_cast<std::size_t>(padding), '\0');
    return gnutls_buffer_append_data(extension, zeros.data(), zeros.size());
  };
  mustWork(gnutls_session_ext_register(native_, "filler", paddingExtension, GNUTLS_EXT_TLS, ignore, pad,
                                       nullptr, nullptr, nullptr,
                                       GNUTLS_EXT_FLAG_TLS | GNUTLS_EXT_FLAG_CLIENT_HELLO));
  gnutls_ext_set_data(native_, paddingExtension, reinterpret_cast<gnutls_ext_priv_data_t>(size));
}

std::optional<std::string> ClientTls::Saved() const {
  gnutls_datum_t data;
  // The flag is set once a ticket has arrived; before that there is nothing to resume with.
  if (!(gnutls_session_get_flags(native_) & GNUTLS_SFLAGS_SESSION_TICKET)) return {};
  if (gnutls_session_get_data2(native_, &data) != 0) return {};
  std::string saved(TextOf(data.data, data.size));
  // GnuTLS allocated the data for the caller, and the string has its own copy.
  gnutls_free(data.data);
  return saved;
}

}  // namespace net::quic
