/*
 * Creates, stores and checks the certificates for mutual TLS between a master and its nodes, all
 * kept as settings. The public methods first read a pair outside the writer and enter a write only
 * if it is incomplete; the private ensure methods then read it again and create it if both halves
 * are missing. A client certificate is issued by the authority, so making one makes the authority
 * first where needed. Each use of the client pair through EnsureMasterClientCert also compares it
 * with a stored hash.
 */
#include "store/nodes/mtls.h"

#include "base/text/text.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

constexpr const char* caCert = "nodeMtlsCaCertPem";
constexpr const char* caKey = "nodeMtlsCaKeyPem";
constexpr const char* clientCert = "nodeMtlsClientCertPem";
constexpr const char* clientKey = "nodeMtlsClientKeyPem";
constexpr const char* clientSha256 = "nodeMtlsClientCertSha256";

Result<net::KeyPair> readPair(const Settings& settings, const char* certificate, const char* key) {
  auto certificatePem = TRY(settings.GetString(certificate));
  auto keyPem = TRY(settings.GetString(key));
  return net::KeyPair{std::move(certificatePem), std::move(keyPem)};
}

bool isComplete(const net::KeyPair& pair) { return !pair.CertificatePem.empty() && !pair.KeyPem.empty(); }
// Not the opposite of isComplete: a pair with just one half is neither, and that is the case in
// which the ensure methods fail instead of overwriting the half that is left.
bool isMissing(const net::KeyPair& pair) { return pair.CertificatePem.empty() && pair.KeyPem.empty(); }

}  // namespace

Result<std::string> NodeMtls::NodeMtlsCaCert() {
  net::KeyPair authority = TRY(readPair(settings_, caCert, caKey));
  if (!isComplete(authority))
    authority = TRY(writer_.Run([&](Write& write) { return ensureAuthority(write); }));
  // Once the authority is there, this also creates or checks the client certificate, so a damaged
  // client pair makes the call fail although the authority is fine.
  TRY(EnsureMasterClientCert());
  return authority.CertificatePem;
}

// Only in the writer's turn is a pair known to be incomplete: otherwise it may be written right now.
Result<net::KeyPair> NodeMtls::ensureAuthority(Write& write) const {
  const net::KeyPair stored = TRY(readPair(settings_, caCert, caKey));
  if (isComplete(stored)) return stored;
  if (!isMissing(stored))
    return Fail("node mTLS CA is incomplete: one of cert/key is missing; refusing to regenerate\n");
  const net::KeyPair authority = TRY(net::GenerateNodeCA("korvo node mTLS CA", write.Now));
  // Stores both halves in one call, as a lone half would block every later attempt.
  TRY(settings_.SetAll(write, {{caCert, authority.CertificatePem}, {caKey, authority.KeyPem}}));
  return authority;
}

Result<net::KeyPair> NodeMtls::EnsureMasterClientCert() {
  net::KeyPair pair = TRY(readPair(settings_, clientCert, clientKey));
  if (!isComplete(pair)) pair = TRY(writer_.Run([&](Write& write) { return ensureClientCert(write); }));
  TRY(checkClientCert(pair));
  return pair;
}

Result<net::KeyPair> NodeMtls::ensureClientCert(Write& write) const {
  const net::KeyPair stored = TRY(readPair(settings_, clientCert, clientKey));
  if (isComplete(stored)) return stored;
  if (!isMissing(stored))
    return Fail("master client cert is incomplete: one of cert/key is missing; refusing to reissue\n");
  // Passes on its own write, so that the authority, if it has to be made, and the certificate it
  // issues come about in the same turn of the writer.
  const net::KeyPair client =
      TRY(net::IssueClientCert(TRY(ensureAuthority(write)), "korvo master", write.Now));
  const std::string sha256 = TRY(net::CertificateSha256(client.CertificatePem));
  // The hash goes in with the pair; checkClientCert compares against it right afterwards.
  TRY(settings_.SetAll(
      write, {{clientCert, client.CertificatePem}, {clientKey, client.KeyPem}, {clientSha256, sha256}}));
  return client;
}

// The stored hash reveals a pair that was replaced by accident. Clearing it accepts the new pair.
Result<void> NodeMtls::checkClientCert(const net::KeyPair& pair) {
  // Comes before the hash, so that an invalid pair is never accepted by storing its hash.
  if (const auto valid = net::CheckPairPem(pair); !valid)
    return Fail("stored master client certificate/key pair is invalid:  {}\n", valid.error().Text);
  const std::string sha256 = TRY(net::CertificateSha256(pair.CertificatePem));
  // Spaces and capitals in the stored hash don't matter.
  const std::string expected = LowerAscii(Trim(TRY(settings_.GetString(clientSha256))));
  if (expected.empty()) return settings_.SetString(clientSha256, sha256);
  if (expected == sha256) return {};
  return Fail("stored master client certificate does not match {}; refusing to rotate\n", clientSha256);
}

Result<void> NodeMtls::CheckMasterClientCert() const {
  const net::KeyPair pair = TRY(readPair(settings_, clientCert, clientKey));
  if (!isComplete(pair)) return Fail("master client certificate is not fully configured\n");
  return net::CheckPairPem(pair);
}

Result<void> NodeMtls::SetNodeMtlsTrustCA(std::string_view pem) {
  const std::string bundle = Trim(pem);
  // An empty bundle skips the check, because it is the valid way to accept no master.
  const auto valid = bundle.empty() ? Result<void>() : net::CheckCertificateBundle(bundle);
  if (!valid) return Fail("invalid trust CA certificate bundle:  {}\n", valid.error().Text);
  return settings_.SetString(TrustedMastersKey, bundle);
}

}  // namespace store
