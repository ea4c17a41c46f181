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

// An authority that a master makes for its nodes, and what it issues. Each lasts ten years.
Result<KeyPair> GenerateNodeCA(const std::string& commonName, UnixMs now = SystemClock());
Result<KeyPair> IssueClientCert(const KeyPair& authority, const std::string& commonName,
                                UnixMs now = SystemClock());

// For a server that browsers reach under these names and addresses.
Result<KeyPair> SelfSigned(const std::vector<std::string>& hosts, UnixMs now = SystemClock());

// Fails unless both read, the key belongs to the (first) certificate, and a server would take them.
Result<void> CheckPair(const std::string& certificateFile, const std::string& keyFile);
Result<void> CheckPairPem(const KeyPair& pair);

// Fails unless the text holds certificates and nothing else.
Result<void> CheckCertificateBundle(std::string_view pem);

// The DER form of each certificate: of every PEM block, whatever it calls itself, or of those that follow
// each other in the bytes.
Result<std::vector<std::string>> ReadPemCertificates(std::string_view pem);
Result<std::vector<std::string>> ReadDerCertificates(std::string_view bytes);

// Of the DER form of a single certificate, in lower-case hex. Fails with "client certificate is not valid
// PEM".
Result<std::string> CertificateSha256(std::string_view pem);

// The pin of a certificate, typed as hex with or without colons or as base64: 64 lower-case hex digits.
Result<std::string> DecodeCertPin(std::string_view text);

}  // namespace net
