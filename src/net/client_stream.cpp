#include "net/client_stream.h"

#include <cstring>

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/c_library.h"
#include "base/text/text.h"
#include "net/address_guard.h"
#include "net/authorities.h"
#include "net/dial.h"

namespace net {
namespace {

constexpr std::size_t pieceSize = 16 << 10;

std::string streamErrorText(int number) { return LowerAscii(strerrordesc_np(number)); }

std::string lastFailure(SSL* session) {
  const long verdict = SSL_get_verify_result(session);
  const unsigned long code = ERR_peek_error();
  ERR_clear_error();
  if (ERR_GET_REASON(code) == SSL_R_CERTIFICATE_VERIFY_FAILED)
    return fmt::format("failed to verify certificate: {}", X509_verify_cert_error_string(verdict));
  if (const char* reason = ERR_reason_error_string(code)) return reason;
  return errno ? streamErrorText(errno) : "EOF";
}

std::string wireForm(const std::vector<std::string>& protocols) {
  std::string list;
  for (const std::string& protocol : protocols) list += static_cast<char>(protocol.size()) + protocol;
  return list;
}

void offerGroups(SSL_CTX* client, const std::vector<std::string>& wanted) {
  std::vector<std::string> known;
  for (const std::string& group : wanted)
    if (SSL_CTX_set1_groups_list(client, group.c_str())) known.push_back(group);
  ERR_clear_error();
  if (!known.empty()) SSL_CTX_set1_groups_list(client, Join(known, ":").c_str());
}

int groupOf(SSL* session) {
  const int group = static_cast<int>(SSL_get_negotiated_group(session));
  switch (group) {
    case NID_undef: return 0;
    case NID_X9_62_prime256v1: return 23;
    case NID_secp384r1: return 24;
    case NID_secp521r1: return 25;
    case NID_X25519: return 29;
    case NID_X448: return 30;
    default: return group & 0xFFFF;  // a group without a number of its own in the library
  }
}

std::string derOf(const X509* certificate) {
  std::string der(static_cast<std::size_t>(std::max(i2d_X509(certificate, nullptr), 0)), '\0');
  unsigned char* end = BytesOf(der);
  i2d_X509(certificate, &end);
  return der;
}

// Is told of each message and each record's header; adds up the sizes of records that hold encrypted data.
void countSealed(int isSent, int, int kind, const void* content, std::size_t, SSL*, void* sum) {
  const auto* const header = static_cast<const unsigned char*>(content);
  if (isSent || kind != SSL3_RT_HEADER || header[0] != SSL3_RT_APPLICATION_DATA) return;
  *static_cast<std::size_t*>(sum) += static_cast<std::size_t>(header[3] << 8 | header[4]);
}

TlsSession sessionOf(SSL* session) {
  TlsSession agreed{.Version = SSL_version(session), .Group = groupOf(session)};
  const unsigned char* protocol = nullptr;
  unsigned size = 0;
  SSL_get0_alpn_selected(session, &protocol, &size);
  agreed.Protocol.assign(protocol, protocol + size);
  const auto* chain = SSL_get_peer_cert_chain(session);
  for (int i = 0; i < sk_X509_num(chain); ++i) agreed.Chain.push_back(derOf(sk_X509_value(chain, i)));
  return agreed;
}

}  // namespace

struct ClientStream::Tls {
  explicit Tls(const TlsOffer& offer) {
    SSL_CTX_set_min_proto_version(Client.get(), TLS1_2_VERSION);
    SSL_CTX_set_options(Client.get(), SSL_OP_IGNORE_UNEXPECTED_EOF);
    SSL_CTX_set_mode(Client.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    offerGroups(Client.get(), offer.Groups);
    if (!offer.AnyCertificate) {
      TrustMachinesAuthorities(Client.get());
      SSL_CTX_set_verify(Client.get(), SSL_VERIFY_PEER, nullptr);
    }
    Session.reset(SSL_new(Client.get()));
    const std::string protocols = wireForm(offer.Protocols);
    SSL_set_alpn_protos(Session.get(), BytesOf(protocols), static_cast<unsigned>(protocols.size()));
    if (!offer.AnyCertificate) SSL_set1_host(Session.get(), offer.Host.c_str());
    if (!offer.Host.empty() && !Address::Parse(offer.Host))
      SSL_set_tlsext_host_name(Session.get(), offer.Host.c_str());
    SSL_set_msg_callback(Session.get(), countSealed);
    SSL_set_msg_callback_arg(Session.get(), &SealedSize);
  }

  Owned<SSL_CTX, SSL_CTX_free> Client{SSL_CTX_new(TLS_client_method())};
  Owned<SSL, SSL_free> Session;
  std::size_t SealedSize = 0;
};

ClientStream::ClientStream(Descriptor socket) : socket_(std::move(socket)) {}
ClientStream::ClientStream(ClientStream&&) noexcept = default;
ClientStream::~ClientStream() = default;

Result<TlsSession> ClientStream::StartTls(const Context& context, const TlsOffer& offer) {
  if (offer.Host.empty() && !offer.AnyCertificate) return Fail("tls: no host to verify the certificate for");
  tls_ = std::make_unique<Tls>(offer);
  SSL* const session = tls_->Session.get();
  SSL_set_fd(session, socket_.Get());
  for (;;) {
    ERR_clear_error();
    errno = 0;
    const int result = SSL_connect(session);
    if (result == 1) {
      TlsSession agreed = sessionOf(session);
      agreed.SealedSize = tls_->SealedSize;
      return agreed;
    }
    const Step step = TRY(stepOf(result, POLLIN));
    if (!step.Wait) return Fail("tls: EOF");
    TRY(Wrap(WaitFor(context, socket_, step.Wait), "tls: handshake"));
  }
}

Result<std::string> ClientStream::Read(const Context& context, std::size_t most) {
  std::string bytes(most, '\0');
  for (;;) {
    const Step step = TRY(TryRead(bytes));
    if (step.Wait) {
      TRY(WaitFor(context, socket_, step.Wait));
      continue;
    }
    bytes.resize(step.Moved);
    return bytes;
  }
}

Result<void> ClientStream::Write(const Context& context, std::string_view bytes) {
  while (!bytes.empty()) {
    const Step step = TRY(TryWrite(bytes));
    if (step.Wait) TRY(WaitFor(context, socket_, step.Wait));
    bytes.remove_prefix(step.Moved);
  }
  return {};
}

Result<ClientStream::Step> ClientStream::TryRead(std::span<char> room) {
  ERR_clear_error();
  errno = 0;
  const int size = static_cast<int>(std::min(room.size(), pieceSize));
  return stepOf(tls_ ? SSL_read(tls_->Session.get(), room.data(), size)
                     : static_cast<int>(recv(socket_.Get(), room.data(), size, 0)),
                POLLIN);
}

Result<ClientStream::Step> ClientStream::TryWrite(std::string_view bytes) {
  ERR_clear_error();
  errno = 0;
  const int size = static_cast<int>(std::min(bytes.size(), pieceSize));
  return stepOf(tls_ ? SSL_write(tls_->Session.get(), bytes.data(), size)
                     : static_cast<int>(send(socket_.Get(), bytes.data(), size, MSG_NOSIGNAL)),
                POLLOUT);
}

// `plainly` is what a call without TLS waits for.
Result<ClientStream::Step> ClientStream::stepOf(int result, short plainly) {
  if (result > 0) return Step{.Moved = static_cast<std::size_t>(result)};
  if (!tls_) {
    if (result == 0) return Step();
    if (errno == EAGAIN) return Step{.Wait = plainly};
    return Fail("{}", streamErrorText(errno));
  }
  switch (SSL_get_error(tls_->Session.get(), result)) {
    case SSL_ERROR_WANT_READ: return Step{.Wait = POLLIN};
    case SSL_ERROR_WANT_WRITE: return Step{.Wait = POLLOUT};
    case SSL_ERROR_ZERO_RETURN: return Step();
    default: return Fail("tls: {}", lastFailure(tls_->Session.get()));
  }
}

}  // namespace net
