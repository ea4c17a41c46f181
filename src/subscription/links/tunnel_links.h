// The share links of WireGuard and AmneziaWG. A client whose private key isn't stored gets none. GetLink
// (links/list.h) calls the one for the inbound's protocol.
#pragma once

#include "model/protocols/amneziawg.h"
#include "subscription/collect/names.h"

namespace subscription {

std::vector<std::string> GenWireguardLink(const Entry& entry, Names& names);

// Each link is "vpn://" and a whole configuration file in base64. An endpoint gets none if a value has a
// control character, which could add lines to the file. Without a disguise, a link for WireGuard's apps
// follows each.
std::vector<std::string> GenAmneziaWGLink(const Entry& entry, Names& names);

// Returns the lines of AmneziaWG's configuration file that the server must agree with, or nobody gets
// through.
std::string CommonDisguise(const AmneziaWGServer& server);

}  // namespace subscription
