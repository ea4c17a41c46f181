// Copies of the operator's outbounds and balancers that lead only to public addresses. They are called as
// config/own_outbounds.h tells.
#pragma once

#include "core/assembly/draft.h"

namespace core {

// Returns settings for a "freedom" outbound that reaches only public addresses.
json::object OnlyPublicAddresses();

// Returns the inbound tag under which traffic comes back from a "loopback" outbound, and "" for any other
// outbound.
std::string_view LoopbackTagOf(const json::value& outbound);

// Adds the outbound's copy, once, and returns its tag. Returns "" for an outbound that needs none: it leads
// to a server, or has rules of its own. From the copy of a "loopback" outbound, traffic comes back under the
// PublicTwinOf its tag.
std::string AddPublicOutbound(Draft& draft, std::string_view tag);

// Adds a copy of the balancer that chooses among the copies of its outbounds, and returns its tag. Adds the
// copies of all other outbounds, too, as the operator may set a balancer to any. Returns "" if none needs a
// copy. Also returns "" if the copy can't be made, as the core selects outbounds by how their tags begin: one
// of those that have no copy is called "a" and one that needs one "a-direct".
std::string AddPublicBalancer(Draft& draft, std::string_view tag);

// Has the observatories watch the copies like their originals, as some balancers go by that. Call it for
// every configuration, also for one without copies: the core takes another observatory only with a restart.
void ObservePublicTwins(Config& config);

}  // namespace core
