#include "net/server_certificate.h"

#include <cstring>

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

#include "base/text.h"
#include "net/dial.h"

namespace net {
namespace {

constexpr unsigned char protocols[] = "\x02h2\x08http/1.1";

std::string lastFailure() {
  const char* reason = ERR_reason_error_string(ERR_get_error());
  ERR_clear_error();
  if (reason) return reason;
  return errno ? LowerAscii(strerrordesc_np(errno)) : "EOF";
}

Result<void> shakeHands(const Context& context, const Descriptor& socket, SSL* session) {
  for (;;) {
    ERR_clear_error();
    errno = 0;
    const int state = SSL_get_error(session, SSL_connect(session));
    if (state == SSL_ERROR_NONE) return {};
    if (state != SSL_ERROR_WANT_READ && state != SSL_ERROR_WANT_WRITE) return Fail("{}", lastFailure());
    TRY(WaitFor(context, socket, state == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT));
  }
}

}  // namespace

Result<std::string> AskForCertificate(const Context& context, const Descriptor& socket,
                                      const std::string& host) {
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> client(SSL_CTX_new(TLS_client_method()),
                                                                 SSL_CTX_free);
  const std::unique_ptr<SSL, decltype(&SSL_free)> session(SSL_new(client.get()), SSL_free);
  if (!session || !SSL_set_fd(session.get(), socket.Get())) return Fail("{}", lastFailure());
  SSL_set_alpn_protos(session.get(), protocols, sizeof protocols - 1);
  if (!Address::Parse(host)) SSL_set_tlsext_host_name(session.get(), host.c_str());
  TRY(shakeHands(context, socket, session.get()));

  const X509* certificate = SSL_get0_peer_certificate(session.get());
  if (!certificate) return "";
  std::string der(static_cast<std::size_t>(std::max(i2d_X509(certificate, nullptr), 0)), '\0');
  auto* end = reinterpret_cast<unsigned char*>(der.data());
  i2d_X509(certificate, &end);
  return der;
}

}  // namespace net
