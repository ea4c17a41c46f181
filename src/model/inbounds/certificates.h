// What an inbound's clients are told about its certificates: what its server shows, and not what was typed.
#pragma once

#include "model/inbounds/inbound.h"
#include "net/served_certificates.h"

// Returns the certificates that the server was last seen with, in the order in which it chooses among them.
// Empty if it has no TLS, or isn't known, as with an older node.
std::vector<net::ServedCertificate> CertificatesOf(const Inbound& inbound);

// Stores what the server shows now. What it replaces is remembered, as apps and stored pins may name it.
void SetCertificates(Inbound& inbound, std::vector<net::ServedCertificate> shown);
