// Converts the core's stream settings to the transport and security keys of a Clash proxy.
#pragma once

#include "base/json/json.h"
#include "model/stream/client_tls.h"

namespace subscription::clash {

// Returns the network of an inbound's stream, its settings and the masks, to which an endpoint's overrides
// can be applied.
json::object TransportOf(const json::value& stream);

// Adds the keys for `stream` to a VLESS, VMess, Trojan or Shadowsocks proxy that has its "type" and account.
// Returns false if mihomo can't speak that protocol over that stream.
[[nodiscard]] bool ApplyStream(json::object& proxy, const json::object& stream, const ClientTls& tls);

// Adds the keys to a VLESS, VMess, Trojan or Shadowsocks proxy that has its "type" and account. Returns false
// if mihomo can't speak that protocol with this security.
[[nodiscard]] bool ApplySecurity(json::object& proxy, const ClientTls& tls);

// Adds the keys to a proxy on QUIC, which always has TLS.
void ApplyQuicTls(json::object& proxy, const ClientTls& tls);

// Returns the first valid pin as upper-case hex pairs with colons between them, or "". mihomo takes only one.
std::string MihomoCertFingerprint(const std::vector<std::string>& pins);

// Returns "xhttp-opts" for the core's "xhttpSettings". May be empty.
json::object BuildXhttpClashOpts(const json::value& settings);

}  // namespace subscription::clash
