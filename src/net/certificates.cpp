#include "net/certificates.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/random.h"
#include "base/text/text.h"
#include "net/address_guard.h"
#include "net/authorities.h"
#include "net/certificate_facts.h"

namespace net {
namespace {

constexpr long lifetime = 3650L * 24 * 3600;

using PrivateKey = Owned<EVP_PKEY, EVP_PKEY_free>;
using Certificate = Owned<X509, X509_free>;
using Buffer = Owned<BIO, BIO_free_all>;

Buffer reader(std::string_view text) {
  return Buffer(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

std::string contents(const Buffer& buffer) {
  char* bytes = nullptr;
  const long size = BIO_get_mem_data(buffer.get(), &bytes);
  return {bytes, static_cast<std::size_t>(size)};
}

tl::unexpected<Error> opensslFailure(std::string_view action) {
  char text[256] = "unknown error";
  if (const unsigned long code = ERR_get_error()) ERR_error_string_n(code, text, sizeof text);
  ERR_clear_error();
  return Fail("{}: {}", action, text);
}

Certificate parseCertificate(std::string_view pem) {
  Certificate certificate(PEM_read_bio_X509(reader(pem).get(), nullptr, nullptr, nullptr));
  ERR_clear_error();
  return certificate;
}

struct Block {
  std::string Type;
  std::string Bytes;
  std::string Rest;  // behind the block
};

std::optional<Block> readBlock(std::string_view pem) {
  const Buffer input = reader(pem);
  char *type = nullptr, *header = nullptr;
  unsigned char* bytes = nullptr;
  long size = 0;
  if (!PEM_read_bio(input.get(), &type, &header, &bytes, &size)) {
    ERR_clear_error();
    return {};
  }
  Block block{type, std::string(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size)),
              contents(input)};
  OPENSSL_free(type);
  OPENSSL_free(header);
  OPENSSL_free(bytes);
  return block;
}

Certificate parseDer(const std::string& bytes) {
  const unsigned char* position = BytesOf(bytes);
  return Certificate(d2i_X509(nullptr, &position, static_cast<long>(bytes.size())));
}

PrivateKey parseKey(std::string_view pem) {
  // Without a callback OpenSSL would ask for a password on the terminal.
  const auto noPassword = [](char*, int, int, void*) { return -1; };
  PrivateKey key(PEM_read_bio_PrivateKey(reader(pem).get(), nullptr, noPassword, nullptr));
  ERR_clear_error();
  return key;
}

// The extensions of a certificate, in the syntax of OpenSSL's configuration files.
using Extensions = std::vector<std::pair<int, std::string>>;

bool add(X509* certificate, X509* issuer, const Extensions& extensions) {
  X509V3_CTX context = {};
  X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
  for (const auto& [id, value] : extensions) {
    const Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
        X509V3_EXT_conf_nid(nullptr, &context, id, value.c_str()));
    if (!extension || !X509_add_ext(certificate, extension.get(), -1)) return false;
  }
  return true;
}

bool describe(X509* certificate, const std::string& commonName, EVP_PKEY* key, UnixMs now) {
  const std::string serial = RandomBytes(16);
  const Owned<BIGNUM, BN_free> number(BN_bin2bn(BytesOf(serial), 16, nullptr));
  const std::time_t begin = now / 1000 - 3600;
  return X509_set_version(certificate, X509_VERSION_3) &&
         BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate)) &&
         ASN1_TIME_set(X509_getm_notBefore(certificate), begin) &&
         ASN1_TIME_set(X509_getm_notAfter(certificate), now / 1000 + lifetime) &&
         X509_NAME_add_entry_by_NID(X509_get_subject_name(certificate), NID_commonName, MBSTRING_UTF8,
                                    BytesOf(commonName), static_cast<int>(commonName.size()), -1, 0) &&
         X509_set_pubkey(certificate, key);
}

// Without an issuer the certificate signs itself.
Result<KeyPair> make(const std::string& commonName, UnixMs now, const Extensions& extensions,
                     X509* issuer = nullptr, EVP_PKEY* issuerKey = nullptr) {
  const PrivateKey key(EVP_EC_gen("P-256"));
  const Certificate certificate(X509_new());
  if (!key || !certificate || !describe(certificate.get(), commonName, key.get(), now))
    return opensslFailure("create certificate");
  X509* const authority = issuer ? issuer : certificate.get();
  if (!X509_set_issuer_name(certificate.get(), X509_get_subject_name(authority)) ||
      !add(certificate.get(), authority, extensions) ||
      !X509_sign(certificate.get(), issuer ? issuerKey : key.get(), EVP_sha256()))
    return opensslFailure("create certificate");

  const Buffer certificatePem(BIO_new(BIO_s_mem())), keyPem(BIO_new(BIO_s_mem()));
  if (!PEM_write_bio_X509(certificatePem.get(), certificate.get()) ||
      !PEM_write_bio_PrivateKey_traditional(keyPem.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr))
    return opensslFailure("encode certificate");
  return KeyPair{contents(certificatePem), contents(keyPem)};
}

}  // namespace

Result<KeyPair> GenerateNodeCA(const std::string& commonName, UnixMs now) {
  return make(commonName, now,
              {{NID_basic_constraints, "critical,CA:TRUE,pathlen:0"},
               {NID_key_usage, "critical,keyCertSign,cRLSign"},
               {NID_subject_key_identifier, "hash"}});
}

Result<KeyPair> IssueClientCert(const KeyPair& authority, const std::string& commonName, UnixMs now) {
  const Certificate certificate = parseCertificate(authority.CertificatePem);
  if (!certificate) return Fail("invalid CA certificate PEM");
  const PrivateKey key = parseKey(authority.KeyPem);
  if (!key) return Fail("invalid CA key PEM");
  if (!X509_check_private_key(certificate.get(), key.get())) return opensslFailure("CA certificate and key");
  return make(commonName, now,
              {{NID_key_usage, "critical,digitalSignature"},
               {NID_ext_key_usage, "clientAuth"},
               {NID_authority_key_identifier, "keyid"}},
              certificate.get(), key.get());
}

Result<KeyPair> SelfSigned(const std::vector<std::string>& hosts, UnixMs now) {
  std::vector<std::string> names;
  for (const std::string& host : hosts) {
    const std::string normal = TRY(NormalizeHost(host));
    names.push_back((Address::Parse(normal) ? "IP:" : "DNS:") + normal);
  }
  if (names.empty()) return Fail("a certificate needs a host");
  return make(hosts.front().substr(0, 64), now,
              {{NID_basic_constraints, "critical,CA:FALSE"},
               {NID_key_usage, "critical,digitalSignature"},
               {NID_ext_key_usage, "serverAuth"},
               {NID_subject_alt_name, Join(names, ",")}});
}

Result<void> CheckPair(const std::string& certificateFile, const std::string& keyFile) {
  const std::string certificate = TRY(ReadFile(certificateFile));
  const std::string key = TRY(ReadFile(keyFile));
  return CheckPairPem({certificate, key});
}

Result<void> CheckMatch(const KeyPair& pair) {
  const Certificate certificate = parseCertificate(pair.CertificatePem);
  if (!certificate) return Fail("tls: failed to find a certificate in the certificate input");
  const PrivateKey key = parseKey(pair.KeyPem);
  if (!key) return Fail("tls: failed to find a private key in the key input");
  const bool fits = X509_check_private_key(certificate.get(), key.get()) == 1;
  ERR_clear_error();
  if (!fits) return Fail("tls: private key does not match public key");
  return {};
}

Result<void> CheckPairPem(const KeyPair& pair) {
  TRY(CheckMatch(pair));
  // A server refuses keys and signatures that are too weak.
  const Certificate certificate = parseCertificate(pair.CertificatePem);
  const Owned<SSL_CTX, SSL_CTX_free> server(SSL_CTX_new(TLS_server_method()));
  if (!server || !SSL_CTX_use_certificate(server.get(), certificate.get())) return opensslFailure("tls");
  return {};
}

std::string WithPublicPart(const std::string& keyPem) {
  const PrivateKey key = parseKey(keyPem);
  if (!key) return keyPem;
  EVP_PKEY_set_int_param(key.get(), OSSL_PKEY_PARAM_EC_INCLUDE_PUBLIC, 1);  // other keys always have it
  const Buffer pem(BIO_new(BIO_s_mem()));
  const bool written = PEM_write_bio_PrivateKey(pem.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  ERR_clear_error();
  return written ? contents(pem) : keyPem;
}

Result<void> CheckCertificateBundle(std::string_view pem) {
  std::string rest = Trim(pem);
  if (rest.empty()) return Fail("certificate bundle is empty");
  while (!rest.empty()) {
    const auto block = readBlock(rest);
    if (!block || !rest.starts_with("-----BEGIN "))
      return Fail("certificate bundle contains malformed or non-PEM data");
    if (block->Type != "CERTIFICATE") return Fail("certificate bundle contains a non-certificate PEM block");
    if (!parseDer(block->Bytes)) return Fail("certificate bundle contains an invalid certificate");
    rest = Trim(block->Rest);
  }
  return {};
}

Result<std::vector<std::string>> ReadPemCertificates(std::string_view pem) {
  std::vector<std::string> certificates;
  for (auto block = readBlock(pem); block; block = readBlock(block->Rest)) {
    if (!parseDer(block->Bytes)) return opensslFailure("malformed certificate");
    certificates.push_back(std::move(block->Bytes));
  }
  return certificates;
}

Result<std::vector<std::string>> ReadDerCertificates(std::string_view bytes) {
  std::vector<std::string> certificates;
  while (!bytes.empty()) {
    const unsigned char* const begin = BytesOf(bytes);
    const unsigned char* end = begin;
    if (!Certificate(d2i_X509(nullptr, &end, std::ssize(bytes))))
      return opensslFailure("malformed certificate");
    bytes.remove_prefix(certificates.emplace_back(begin, end).size());
  }
  return certificates;
}

Result<void> VerifyChain(const std::vector<std::string>& chain, const std::string& host) {
  const std::unique_ptr<STACK_OF(X509), void (*)(STACK_OF(X509)*)> others(
      sk_X509_new_null(), [](STACK_OF(X509) * list) { sk_X509_pop_free(list, X509_free); });
  for (const std::string& der : chain)
    if (Certificate certificate = parseDer(der)) sk_X509_push(others.get(), certificate.release());
  if (!sk_X509_num(others.get())) return Fail("no certificate");

  const Owned<SSL_CTX, SSL_CTX_free> client(SSL_CTX_new(TLS_client_method()));
  TrustMachinesAuthorities(client.get());
  const Owned<X509_STORE_CTX, X509_STORE_CTX_free> check(X509_STORE_CTX_new());
  X509_STORE_CTX_init(check.get(), SSL_CTX_get_cert_store(client.get()), sk_X509_value(others.get(), 0),
                      others.get());
  X509_STORE_CTX_set_default(check.get(), "ssl_server");
  X509_VERIFY_PARAM* const wanted = X509_STORE_CTX_get0_param(check.get());
  if (!host.empty() && !X509_VERIFY_PARAM_set1_ip_asc(wanted, host.c_str()))
    X509_VERIFY_PARAM_set1_host(wanted, host.c_str(), host.size());
  const bool valid = X509_verify_cert(check.get()) == 1;
  ERR_clear_error();
  if (valid) return {};
  // The time is looked at last, when everything else is right.
  const int error = X509_STORE_CTX_get_error(check.get());
  const char* const reason = X509_verify_cert_error_string(error);
  return error == X509_V_ERR_CERT_HAS_EXPIRED ? FailAs(CertificateEnded, "{}", reason) : Fail("{}", reason);
}

Result<std::string> CertificateSha256(std::string_view pem) {
  const auto block = readBlock(pem);
  if (!block || block->Type != "CERTIFICATE" || !Trim(block->Rest).empty())
    return Fail("client certificate is not valid PEM");
  if (!parseDer(block->Bytes)) return opensslFailure("client certificate");
  return Sha256Hex(block->Bytes);
}

Result<std::string> DecodeCertPin(std::string_view text) {
  const std::string pin = Trim(text);
  if (pin.empty()) return Fail("certificate pin is empty");
  std::string digits = pin;
  std::erase(digits, ':');
  if (const auto bytes = HexDecode(digits); bytes && bytes->size() == 32) return HexEncode(*bytes);
  if (const auto bytes = Base64DecodeAny(pin); bytes && bytes->size() == 32) return HexEncode(*bytes);
  return Fail("certificate pin must be a SHA-256 hash (base64 or hex)");
}

}  // namespace net
