// What an inbound's clients are told about its certificates: what its server shows, and not what was typed.
#pragma once

#include "model/inbounds/earlier.h"
#include "model/inbounds/inbound.h"
#include "net/served_certificates.h"

// What is stored of a certificate.
struct StoredCertificate : net::ServedCertificate {
  // Apps whose last update was in between refuse it, as they were told of another one. 0 if there are none.
  UnixMs NeedsUpdateFrom = 0;
  UnixMs NeedsUpdateSince = 0;

  static std::span<const Field> Fields();
};

// Returns the certificates that the server was last seen with, in the order in which it chooses among them.
// Empty if it has no TLS, or isn't known, as with an older node.
std::vector<net::ServedCertificate> CertificatesOf(const Inbound& inbound);

// Stores what the server shows from now on. What it replaces is remembered, as apps and stored pins may name
// it.
void SetCertificates(Inbound& inbound, const std::vector<net::ServedCertificate>& shown, UnixMs now);

// Returns when those apps were told of the inbound that refuse what its server shows now. They expect another
// certificate, which they know by its hash, or one that an authority vouches for.
std::vector<ToldPeriod> RefusedBy(const Inbound& inbound, UnixMs now);
