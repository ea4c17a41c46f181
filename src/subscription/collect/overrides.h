// Applies an endpoint's overrides to a copy of the stream settings, for the formats that write whole streams.
// Call the Apply functions in the order in which they stand here.
#pragma once

#include "subscription/collect/endpoint.h"

namespace subscription {

// Switches the stream to TLS, with empty TLS settings, or to no security, if the endpoint forces that. In
// either case the REALITY settings go.
void ApplyForceTls(const Endpoint& endpoint, json::object& stream);

// Writes the endpoint's TLS values into "tlsSettings", and those for verification into its "settings". Does
// nothing unless the stream's security is "tls".
void ApplyExternalProxyTLSToStream(const Endpoint& endpoint, json::object& stream);

// Applies host header, path, socket options, masks and, for a host, REALITY's server name and fingerprint.
void ApplyHostStreamOverrides(const Endpoint& endpoint, json::object& stream);

// Appends the masks of `added` to those of `base`. The base's "quicParams" win, but port hopping alone takes
// the added ones beside it; of other members, the added ones win. A base that is not an object counts as
// empty.
json::object MergeFinalMask(const json::value& base, const json::object& added);

}  // namespace subscription
