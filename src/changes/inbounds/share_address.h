// The share address is the host in an inbound's links: its node's address, its listen address, or a custom
// one.
#pragma once

#include "model/inbounds/inbound.h"

namespace changes {

// Returns the normalized host name or IP address, IPv6 in brackets, or "" for a blank text. Fails if there is
// a scheme, port or path.
Result<std::string> NormalizeInboundShareHost(const std::string& address);

// Normalizes the inbound's share strategy and address. Fails if the address is invalid.
Result<void> NormalizeInboundShareAddressStrict(Inbound& inbound);

// Like NormalizeInboundShareAddressStrict, but keeps an invalid address, trimmed.
void NormalizeInboundShareAddress(Inbound& inbound);

// Returns the custom share address of an MTProto inbound, or "" if it has no valid one. Such inbounds no
// longer store one, so the caller turns it into a host row.
std::string LegacyMtprotoShareAddr(const Inbound& inbound);

}  // namespace changes
