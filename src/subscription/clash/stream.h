// Converts the core's stream settings to the transport and security keys of a Clash proxy.
#pragma once

#include "model/stream/client_tls.h"

namespace subscription::clash {

// Returns the network of an inbound's stream, its settings and the masks, to which an endpoint's overrides
// can be applied.
json::object TransportOf(const json::value& stream);

// Adds the keys for `stream` to a VLESS, VMess, Trojan or Shadowsocks proxy that has its "type" and account.
// Returns false if mihomo can't speak that protocol over that stream.
[[nodiscard]] bool ApplyStream(json::object& proxy, const json::object& stream, const ClientTls& tls);

}  // namespace subscription::clash
