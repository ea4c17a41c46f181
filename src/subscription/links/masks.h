// The masks of a stream, as share links carry them in their parameter "fm".
#pragma once

#include "subscription/collect/endpoint.h"
#include "subscription/links/syntax.h"

namespace subscription {

// Sets "fm" to the stream's masks that clients need, if there are any.
void ApplyFinalMaskParams(const json::value& stream, LinkParams& params);

// Replaces "fm" by the stream's masks followed by the endpoint's, if the endpoint has any.
void ApplyEndpointFinalMask(const json::value& stream, const Endpoint& endpoint, LinkParams& params);

}  // namespace subscription
