// The address under which an inbound's links offer it: that of its node, its own listen address, or another.
#pragma once

#include "model/inbounds/inbound.h"

namespace changes {

// A host name or an IP address without anything around it, IPv6 in brackets. "" stays "".
Result<std::string> NormalizeInboundShareHost(const std::string& address);

// The first refuses an address that is none, the second keeps it.
Result<void> NormalizeInboundShareAddressStrict(Inbound& inbound);
void NormalizeInboundShareAddress(Inbound& inbound);

// MTProto inbounds have no share address any more; one that still names its own becomes a host. "" for none.
std::string LegacyMtprotoShareAddr(const Inbound& inbound);

}  // namespace changes
