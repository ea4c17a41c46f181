// Reads the TLS certificates that an inbound is to serve with.
#pragma once

#include "base/result.h"
#include "model/inbounds/inbound.h"
#include "net/served_certificates.h"

namespace changes {

// Fails if a certificate doesn't fit its private key or can't be parsed. The core would leave it out with no
// more than a warning, and refuse the clients' handshakes. `before` is the inbound that is replaced, if any:
// its certificates may stay. Inbounds of nodes pass, as their files lie elsewhere, and so do missing files,
// which the core reports itself.
Result<void> TryCertificates(const Inbound& inbound, const Inbound* before);

// Fails while a server couldn't load the certificates with their keys, as when a renewed key is still to
// come.
Result<void> CheckRenewedCertificates(const Inbound& inbound);

// Whether all files of certificates and keys can be read.
bool HasReadableCertificates(const Inbound& inbound);

// Whether the core never looks at the files again by itself.
bool ReadsCertificatesOnce(const Inbound& inbound);

// Whether both show clients what the same files or texts hold.
bool NameSameCertificates(const Inbound& one, const Inbound& other);

// Returns what the inbound's certificates tell clients, leaving out those that can't be read. Certificates of
// a node's inbound count only as texts, as their files lie elsewhere.
std::vector<net::ServedCertificate> ReadCertificates(const Inbound& inbound, net::ServedCertificates& files);

}  // namespace changes
