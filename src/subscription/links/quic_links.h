// The share links of the protocols on QUIC. An external proxy without address or port gets none. GetLink
// (links/list.h) calls the one for the inbound's protocol.
#pragma once

#include "subscription/collect/names.h"

namespace subscription {

// Logs a warning, once for each inbound, if its obfuscation has settings that a link can't express.
std::vector<std::string> GenHysteriaLink(const Entry& entry, Names& names);

// A disabled client gets no link.
std::vector<std::string> GenTuicLink(const Entry& entry, Names& names);

}  // namespace subscription
