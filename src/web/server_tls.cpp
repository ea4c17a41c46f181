/*
 * Builds an OpenSSL server context from PEM files and replaces it when they change. No thread
 * watches the files: Current, IsFor and Trouble look at them first, under `mutex_`, and between
 * two looks they answer from memory. A new pair goes from loadFiles through use to makeContext,
 * and `current_` and `pair_` change only once its context has been built completely. A caller that
 * already holds the previous context keeps it alive through its shared pointer.
 */
#include "web/server_tls.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>

#include "base/c_library.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/time/time.h"

namespace web {
namespace {

constexpr std::chrono::milliseconds betweenFileLooks(10'000);
// Applies instead of `betweenFileLooks` while `trouble_` is set.
constexpr std::chrono::milliseconds betweenAttempts(5'000);

using Certificate = Owned<X509, X509_free>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Source = Owned<BIO, BIO_free>;

// The BIO reads from the string's own memory, so `pem` must outlive it.
Source open(const std::string& pem) {
  return Source(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
}

// Without it OpenSSL asks for the password of an encrypted key on the terminal.
int knowNoPassword(char*, int, int, void*) { return 0; }

// Must directly follow the failed OpenSSL call, since the reason comes from the thread's error
// queue. The rest of the queue is dropped, or a later call could report it as its own.
tl::unexpected<Error> fail(std::string_view what) {
  const unsigned long code = ERR_get_error();
  ERR_clear_error();
  const char* reason = ERR_reason_error_string(code);
  return Fail("{}: {}", what, reason ? reason : "unreadable");
}

// Ends at the first read that fails, whether the text is over or a block can't be parsed. Text
// without a certificate gives an empty list, which both callers turn into an error.
std::vector<Certificate> readCertificates(const std::string& pem) {
  std::vector<Certificate> certificates;
  const Source source = open(pem);
  while (X509* next = PEM_read_bio_X509(source.get(), nullptr, knowNoPassword, nullptr))
    certificates.emplace_back(next);
  ERR_clear_error();  // reading to the end of the PEM text leaves an error
  return certificates;
}

// The first certificate must be the server's own; those after it are sent to clients as its chain.
Result<void> useCertificates(SSL_CTX* context, const std::string& pem) {
  const auto certificates = readCertificates(pem);
  if (certificates.empty()) return Fail("no certificate found");
  if (SSL_CTX_use_certificate(context, certificates.front().get()) != 1) return fail("certificate");
  for (std::size_t i = 1; i < certificates.size(); ++i)
    if (SSL_CTX_add1_chain_cert(context, certificates[i].get()) != 1) return fail("certificate chain");
  return {};
}

// Needs the certificate in the context already, because the last check compares the key with it.
Result<void> useKey(SSL_CTX* context, const std::string& pem) {
  const Source source = open(pem);
  const Key key(PEM_read_bio_PrivateKey(source.get(), nullptr, knowNoPassword, nullptr));
  if (!key) return fail("private key");
  if (SSL_CTX_use_PrivateKey(context, key.get()) != 1) return fail("private key");
  // A key of another kind than the certificate's gets this far.
  if (SSL_CTX_check_private_key(context) != 1) return fail("private key");
  return {};
}

Result<void> verifyClients(SSL_CTX* context, const std::string& authorities) {
  const auto certificates = readCertificates(authorities);
  if (certificates.empty()) return Fail("no client authority found");
  for (const Certificate& certificate : certificates) {
    // The store decides which client certificates verify. The list on the next line is only sent
    // to clients, to help them choose one.
    X509_STORE_add_cert(SSL_CTX_get_cert_store(context), certificate.get());
    SSL_CTX_add_client_CA(context, certificate.get());
  }
  // Without SSL_VERIFY_FAIL_IF_NO_PEER_CERT a client may present nothing, but a certificate that
  // doesn't verify ends the handshake.
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  return {};
}

}  // namespace

Result<std::shared_ptr<ServerTls>> ServerTls::Load(Files files, Clock clock,
                                                   const std::shared_ptr<ServerTls>& earlier) {
  std::shared_ptr<ServerTls> tls(new ServerTls(std::move(files), std::move(clock)));
  const LockGuard lock(tls->mutex_);
  // Taken before the files are read. If one is replaced in between, the next look finds a
  // difference and loads them again.
  tls->loaded_ = tls->state();
  const Result<void> loaded = tls->loadFiles();
  if (loaded) return tls;
  // The earlier pair gets a new context here, with this object's client authorities, so this can
  // fail too. The error returned is still the one of the files.
  if (!earlier || !tls->use(earlier->inUse())) return tl::unexpected(loaded.error());
  logger::Error("Error loading certificates: {}; the earlier one stays in use", loaded.error().Text);
  // Also makes lookAtFiles try the files again even if they don't change.
  tls->trouble_ = loaded.error().Text;
  return tls;
}

Result<std::shared_ptr<ServerTls>> ServerTls::LoadOrStandIn(Files files, Clock clock,
                                                            const std::shared_ptr<ServerTls>& earlier) {
  auto loaded = Load(files, clock, earlier);
  if (loaded) return loaded;
  logger::Error("Error loading certificates: {}", loaded.error().Text);
  std::shared_ptr<ServerTls> tls(new ServerTls(std::move(files), std::move(clock)));
  const LockGuard lock(tls->mutex_);
  tls->loaded_ = tls->state();
  tls->trouble_ = loaded.error().Text;
  TRY(tls->use({TRY(net::SelfSigned({"localhost"})), true}));
  return tls;
}

std::shared_ptr<ssl_ctx_st> ServerTls::Current() {
  const LockGuard lock(mutex_);
  lookAtFiles();
  return current_;
}

// Most apps ignore the common name.
bool ServerTls::IsFor(const std::string& host) {
  const LockGuard lock(mutex_);
  lookAtFiles();
  X509* const certificate = SSL_CTX_get0_certificate(current_.get());
  // X509_check_ip_asc returns a negative number for text that is no address, hence the comparison
  // with 1. A host name then goes on to the second check.
  return pair_.IsStandIn || X509_check_ip_asc(certificate, host.c_str(), 0) == 1 ||
         X509_check_host(certificate, host.data(), host.size(), X509_CHECK_FLAG_NEVER_CHECK_SUBJECT,
                         nullptr) == 1;
}

// Doesn't look at the files, so it shows what the last look left in use.
std::string ServerTls::Shown() { return inUse().CertificatePem; }

// Takes the lock itself, so it must not be called with this object's `mutex_` held.
ServerTls::Pair ServerTls::inUse() {
  const LockGuard lock(mutex_);
  return pair_;
}

std::string ServerTls::Trouble() {
  const LockGuard lock(mutex_);
  lookAtFiles();
  return trouble_;
}

// What keeps a file from being read may end without a trace in it, as when its folder is opened.
void ServerTls::lookAtFiles() {
  const UnixMs now = clock_();
  if (!IsDue(now, nextLook_, betweenFileLooks)) return;
  if (std::string found = state(); found != loaded_ || !trouble_.empty()) {
    loaded_ = std::move(found);
    const Result<void> loaded = loadFiles();
    const std::string trouble = loaded ? "" : loaded.error().Text;
    // The same reason is logged once, not at every attempt.
    if (!loaded && trouble != trouble_) logger::Warning("changed certificate not used: {}", trouble);
    trouble_ = trouble;
  }
  // After a look at 100,000 ms the next is due at 110,000 ms, or at 105,000 ms if there was
  // trouble.
  nextLook_ = now + (trouble_.empty() ? betweenFileLooks : betweenAttempts).count();
}

Result<void> ServerTls::loadFiles() {
  const std::string certificate = TRY(ReadFile(files_.Certificate));
  const std::string key = TRY(ReadFile(files_.Key));
  return use({{certificate, key}});
}

// Leaves everything as it is if the pair can't be used.
Result<void> ServerTls::use(Pair pair) {
  current_ = TRY(makeContext(pair));
  pair_ = std::move(pair);
  return {};
}

Result<ServerTls::Context> ServerTls::makeContext(const net::KeyPair& pair) const {
  Context context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  if (!context) return fail("TLS");
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  // With partial writes SSL_write may return once a record is out, and Stream::Write goes on from
  // there. Releasing the buffers saves memory on idle connections.
  SSL_CTX_set_mode(context.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER |
                                      SSL_MODE_RELEASE_BUFFERS);
  // OpenSSL refuses to resume sessions with client verification on unless a context id is set.
  static constexpr unsigned char sessions[] = "panel";
  SSL_CTX_set_session_id_context(context.get(), sessions, sizeof sessions);
  TRY(useCertificates(context.get(), pair.CertificatePem));
  TRY(useKey(context.get(), pair.KeyPem));
  if (!files_.ClientAuthorities.empty()) TRY(verifyClients(context.get(), files_.ClientAuthorities));
  return context;
}

// Uses the time of the inode's last change, which also moves when a file is put in place with an
// old modification time. A missing file adds nothing, so its appearance counts as a change.
std::string ServerTls::state() const {
  std::string text;
  for (const std::string& path : {files_.Certificate, files_.Key}) {
    struct stat file = {};
    if (stat(path.c_str(), &file) == 0)
      text += fmt::format("{}.{} {} ", file.st_ctim.tv_sec, file.st_ctim.tv_nsec, file.st_ino);
  }
  return text;
}

}  // namespace web
