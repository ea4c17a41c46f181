// The share links of each protocol. GetLink (links/list.h) calls the one for the inbound's.
#pragma once

#include "model/protocols/amneziawg.h"
#include "subscription/collect/names.h"

namespace subscription {

// These protocols run over any transport and security.
std::vector<std::string> GenVlessLink(const Entry& entry, Names& names);
std::vector<std::string> GenTrojanLink(const Entry& entry, Names& names);
std::vector<std::string> GenShadowsocksLink(const Entry& entry, Names& names);
std::vector<std::string> GenVmessLink(const Entry& entry, Names& names);

// An external proxy without address or port gets none. Logs a warning, once for each inbound, if its
// obfuscation has settings that a link can't express.
std::vector<std::string> GenHysteriaLink(const Entry& entry, Names& names);

// Like GenHysteriaLink, a disabled client gets no link.
std::vector<std::string> GenTuicLink(const Entry& entry, Names& names);

// A client whose private key isn't stored gets none, nor with AmneziaWG.
std::vector<std::string> GenWireguardLink(const Entry& entry, Names& names);

// Each link is "vpn://" and a whole configuration file in base64. An endpoint gets none if a value has a
// control character, which could add lines to the file. Without a disguise, a link for WireGuard's apps
// follows each.
std::vector<std::string> GenAmneziaWGLink(const Entry& entry, Names& names);

// Returns the lines of AmneziaWG's configuration file that the server must agree with, or nobody gets
// through.
std::string CommonDisguise(const AmneziaWGServer& server);

}  // namespace subscription
