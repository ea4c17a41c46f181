// While it lives, this process trusts the certificate as its only authority.
#pragma once

#include <cstdlib>

#include "base/files/files.h"
#include "net/certificates.h"
#include "support/temporary_folder.h"

namespace test {

class TrustedCertificate {
 public:
  explicit TrustedCertificate(const net::KeyPair& certificate) {
    const std::string file = folder_ / "trusted.pem";
    if (const auto written = WriteFile(file, certificate.CertificatePem); !written)
      throw std::runtime_error(written.error().Text);
    setenv("SSL_CERT_FILE", file.c_str(), 1);
  }
  ~TrustedCertificate() { unsetenv("SSL_CERT_FILE"); }
  TrustedCertificate(const TrustedCertificate&) = delete;

 private:
  const TemporaryFolder folder_;
};

}  // namespace test
