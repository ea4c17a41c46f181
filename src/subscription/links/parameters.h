// The parameters of a share link that describe the inbound's transport, security and masks.
#pragma once

#include "base/json/json.h"
#include "model/stream/client_tls.h"
#include "subscription/collect/endpoint.h"
#include "subscription/collect/inbound_view.h"
#include "subscription/links/syntax.h"

namespace subscription {

// Returns the parameters for links in the form of a URL, with "type" and the masks.
LinkParams ShareNetworkParams(const InboundView& inbound);

// The members of a VMess link.
struct VmessMembers {
  LinkParams Texts;
  json::object Others;  // which no endpoint overrides
};

// Returns the members for a VMess link, with "net", "type" and the masks.
VmessMembers VmessNetworkMembers(const InboundView& inbound);

// Whether apps that know no pins must accept any certificate, as no authority vouches for the server's.
bool AcceptsAny(const ClientTls& tls);

// Sets "alpn", "sni", "fp", "ech", "vcn", "pcs" and "cs" for TLS, or "sni", "sid", "pbk", "fp", "pqv" and
// "spx" for REALITY, as far as there are values. Sets nothing for any other security.
void ApplySecurityParams(const ClientTls& tls, LinkParams& params);

// Masks stand in the parameter "fm". Sets it to the stream's masks that clients need, if there are any.
void ApplyFinalMaskParams(const json::value& stream, LinkParams& params);

// Replaces "fm" by the stream's masks followed by the endpoint's, if the endpoint has any.
void ApplyEndpointFinalMask(const json::value& stream, const Endpoint& endpoint, LinkParams& params);

// Picks the options beyond path and host that a client needs from "xhttpSettings". Leaves out defaults and
// the options of the server's side.
json::object BuildXhttpExtra(const json::object& settings);

}  // namespace subscription
