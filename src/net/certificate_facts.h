// What a certificate tells about its owner.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "base/time/time.h"

namespace net {

struct CertificateFacts {
  std::string CommonName;
  std::vector<std::string> DnsNames;
  std::vector<std::string> Addresses;  // IP addresses, in their canonical form
  std::string Issuer;  // the organisation, or else the common name
  UnixMs NotBefore = 0;
  UnixMs NotAfter = 0;
};

Result<CertificateFacts> ReadCertificateFacts(const std::string& der);

// VerifyChain (net/certificates.h) fails with it if nothing but the time speaks against the certificates.
inline constexpr ErrorKind CertificateEnded;

}  // namespace net
