// The credentials that follow from a client and its inbound together, in all formats alike.
#pragma once

#include "subscription/collect/entry.h"

namespace subscription {

// Returns the text from which the client's REALITY spider path is derived.
const std::string& SubKey(const Client& client);

// Returns the client's flow, or "" if the inbound can't carry one with this security.
std::string_view VlessFlow(const Entry& entry, std::string_view security);

// For a 2022 method, the inbound's key and a ":" come before the client's.
std::string ShadowsocksPassword(const Entry& entry);

}  // namespace subscription
