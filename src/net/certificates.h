// TLS certificates: making, reading and checking them.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "base/time/time.h"

namespace net {

struct KeyPair {
  std::string CertificatePem;
  std::string KeyPem;
};

// Creates the certificate authority of a master for its nodes, valid for ten years.
Result<KeyPair> GenerateNodeCA(const std::string& commonName, UnixMs now = SystemClock());

// Creates a client certificate signed by `authority`, valid for ten years.
Result<KeyPair> IssueClientCert(const KeyPair& authority, const std::string& commonName,
                                UnixMs now = SystemClock());

// Creates a self-signed server certificate for these host names and addresses.
Result<KeyPair> SelfSigned(const std::vector<std::string>& hosts, UnixMs now = SystemClock());

// Fails unless both files parse, the key matches the first certificate, and a TLS server would accept the
// pair.
Result<void> CheckPair(const std::string& certificateFile, const std::string& keyFile);

// Fails if the key isn't that of the certificate.
Result<void> CheckMatch(const KeyPair& pair);

// Like CheckPair, for PEM texts in memory.
Result<void> CheckPairPem(const KeyPair& pair);

// Returns the private key in the form that every TLS library reads: with its public part, which some programs
// leave out. A text that isn't a key comes back as it is.
std::string WithPublicPart(const std::string& keyPem);

// Fails unless the text holds certificates and nothing else.
Result<void> CheckCertificateBundle(std::string_view pem);

// Returns the DER form of the certificate in each PEM block, whatever the block's label.
Result<std::vector<std::string>> ReadPemCertificates(std::string_view pem);

// Splits concatenated DER certificates.
Result<std::vector<std::string>> ReadDerCertificates(std::string_view bytes);

// Verifies a server's certificates, in DER with its own first, against the authorities that the panel trusts.
// With a host, its own must also be valid for that name or address.
Result<void> VerifyChain(const std::vector<std::string>& chain, const std::string& host = "");

// Returns the SHA-256 of the DER form of a single certificate, in lower-case hex. Fails with "client
// certificate is not valid PEM".
Result<std::string> CertificateSha256(std::string_view pem);

// Normalizes a SHA-256 pin to 64 lower-case hex digits. Accepts hex, with or without colons, and base64.
Result<std::string> DecodeCertPin(std::string_view text);

}  // namespace net
