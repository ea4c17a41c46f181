#include "net/certificate_facts.h"

#include <ctime>
#include <memory>

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include "base/c_library.h"
#include "net/address_guard.h"

namespace net {
namespace {

std::string textOf(const ASN1_STRING* text) {
  unsigned char* bytes = nullptr;
  const int size = text ? ASN1_STRING_to_UTF8(&bytes, text) : -1;
  if (size < 0) return {};
  const std::string copy(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size));
  OPENSSL_free(bytes);
  return copy;
}

std::string partOf(const X509_NAME* name, int part) {
  const int at = X509_NAME_get_index_by_NID(name, part, -1);
  return at < 0 ? "" : textOf(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, at)));
}

std::string addressOf(const ASN1_OCTET_STRING* bytes) {
  const auto begin = reinterpret_cast<const char*>(ASN1_STRING_get0_data(bytes));
  const Address address{{begin, static_cast<std::size_t>(ASN1_STRING_length(bytes))}};
  return address.Bytes.size() == 4 || address.Bytes.size() == 16 ? address.Text() : "";
}

UnixMs momentOf(const ASN1_TIME* time) {
  std::tm parts = {};
  ASN1_TIME_to_tm(time, &parts);
  return static_cast<UnixMs>(timegm(&parts)) * 1000;
}

void readAlternativeNames(const X509* certificate, CertificateFacts& facts) {
  const Owned<GENERAL_NAMES, GENERAL_NAMES_free> all(
      static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
  for (int i = 0; i < sk_GENERAL_NAME_num(all.get()); ++i) {
    const GENERAL_NAME* name = sk_GENERAL_NAME_value(all.get(), i);
    if (name->type == GEN_DNS) facts.DnsNames.push_back(textOf(name->d.dNSName));
    if (name->type == GEN_IPADD) facts.Addresses.push_back(addressOf(name->d.iPAddress));
  }
}

}  // namespace

Result<CertificateFacts> ReadCertificateFacts(const std::string& der) {
  const unsigned char* at = BytesOf(der);
  const Owned<X509, X509_free> certificate(d2i_X509(nullptr, &at, std::ssize(der)));
  ERR_clear_error();
  if (!certificate) return Fail("malformed certificate");
  const X509_NAME* issuer = X509_get_issuer_name(certificate.get());
  const std::string organisation = partOf(issuer, NID_organizationName);
  CertificateFacts facts{.CommonName = partOf(X509_get_subject_name(certificate.get()), NID_commonName),
                         .Issuer = organisation.empty() ? partOf(issuer, NID_commonName) : organisation,
                         .NotBefore = momentOf(X509_get0_notBefore(certificate.get())),
                         .NotAfter = momentOf(X509_get0_notAfter(certificate.get()))};
  readAlternativeNames(certificate.get(), facts);
  return facts;
}

}  // namespace net
