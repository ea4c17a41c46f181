// The share links of the protocols that run over any transport and security. GetLink (links/list.h) calls the
// one for the inbound's protocol.
#pragma once

#include "subscription/collect/names.h"

namespace subscription {

std::vector<std::string> GenVlessLink(const Entry& entry, Names& names);
std::vector<std::string> GenTrojanLink(const Entry& entry, Names& names);
std::vector<std::string> GenShadowsocksLink(const Entry& entry, Names& names);
std::vector<std::string> GenVmessLink(const Entry& entry, Names& names);

}  // namespace subscription
