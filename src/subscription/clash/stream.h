// From the core's stream settings to the transport and security keys of a Clash proxy.
#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace subscription::clash {

// Returns what a client needs of an inbound's stream settings, in the form of an outbound's. It has no secret
// of the server, and of REALITY's server names and short ids only the first.
json::object StreamData(const json::value& stream);

// Adds the keys for `stream`, in an outbound's form, to a VLESS, VMess, Trojan or Shadowsocks proxy that has
// its "type". Returns false if mihomo can't speak that protocol over that stream.
[[nodiscard]] bool ApplyStream(json::object& proxy, const json::object& stream);

// Returns the first valid SHA-256 pin as upper-case hex pairs with colons between them, or "".
std::string MihomoCertFingerprint(const std::vector<std::string>& pins);

}  // namespace subscription::clash
