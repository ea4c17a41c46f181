// The keys of a Clash proxy that describe TLS or REALITY.
#pragma once

#include "model/stream/client_tls.h"

namespace subscription::clash {

// Adds the keys to a VLESS, VMess, Trojan or Shadowsocks proxy that has its "type" and account. Returns false
// if mihomo can't speak that protocol with this security.
[[nodiscard]] bool ApplySecurity(json::object& proxy, const ClientTls& tls);

// Adds the keys to a proxy on QUIC, which always has TLS.
void ApplyQuicTls(json::object& proxy, const ClientTls& tls);

// Returns the first valid pin as upper-case hex pairs with colons between them, or "". mihomo takes only one.
std::string MihomoCertFingerprint(const std::vector<std::string>& pins);

}  // namespace subscription::clash
