// Tells whether a host name leads to this machine, so that a mistyped one is noticed before anybody relies on
// it.
#pragma once

#include "host/public_address.h"

namespace host {

// Waits for the DNS, but for a few seconds at most. False for a name that can't be resolved, that only this
// machine itself would find here, or that leads to a CDN or a proxy before it.
bool LeadsHere(const Context& context, const std::string& name, const PublicIPs& own);

}  // namespace host
