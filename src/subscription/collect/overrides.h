// Applies an endpoint's overrides to a copy of the stream settings, for the formats that write whole streams.
// Those of its security are in client_tls.h.
#pragma once

#include "subscription/collect/endpoint.h"

namespace subscription {

// Applies host header, path, socket options and masks.
void ApplyHostStreamOverrides(const Endpoint& endpoint, json::object& stream);

// Appends the masks of `added` to those of `base`. The base's "quicParams" win, but port hopping alone takes
// the added ones beside it; of other members, the added ones win. A base that is not an object counts as
// empty.
json::object MergeFinalMask(const json::value& base, const json::object& added);

}  // namespace subscription
