// Copies of the operator's outbounds and balancers that lead only to public addresses, or also to private
// ones. They are called as config/own_outbounds.h tells.
#pragma once

#include "core/assembly/draft.h"

namespace core {

// Adds the outbound's copy, once, and returns its tag. Returns "" for an outbound that needs none: it leads
// to a server, or has rules of its own. The copy of a loopback leads to the rules for PublicTwinOf its
// inbound tag.
std::string AddPublicOutbound(Draft& draft, std::string_view tag);

// Adds the outbound's copy that leads to private addresses, too, once, and returns its tag. Returns "" for an
// outbound that needs none: it leads to a server, or has rules of its own.
std::string AddPrivateOutbound(Draft& draft, std::string_view tag);

// Adds a copy of the balancer that chooses among the copies of its outbounds, and returns its tag. Adds
// copies of all other outbounds, too, as the operator may lead the balancer to any of them by hand. Returns
// "" if no outbound needs a copy. May put rules ahead of those that are there.
std::string AddPublicBalancer(Draft& draft, std::string_view tag);

// Has the observatories watch the copies like their originals, as some balancers go by that. Call it for
// every configuration, also for one without copies: the core takes another observatory only with a restart.
void ObservePublicTwins(Config& config);

}  // namespace core
