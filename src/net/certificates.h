// TLS certificates: making, reading and checking them.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "base/time.h"

namespace net {

struct KeyPair {
  std::string CertificatePem;
  std::string KeyPem;
};

Result<KeyPair> GenerateNodeCA(const std::string& commonName);
Result<KeyPair> IssueClientCert(const KeyPair& authority, const std::string& commonName);
Result<KeyPair> SelfSigned(const std::vector<std::string>& hosts);

// Fails unless both files read and the key belongs to the certificate.
Result<void> CheckPair(const std::string& certificateFile, const std::string& keyFile);
Result<void> CheckPairPem(const KeyPair& pair);

Result<std::string> CertificateSha256(std::string_view pem);  // of its DER form, lower-case hex

}  // namespace net
