// The Clash proxy of Hysteria, whether it comes from an inbound or from a link.
#pragma once

#include "model/stream/client_tls.h"
#include "subscription/clash/protocols.h"

namespace subscription::clash {

// Takes obfuscation and port hopping from the masks of `stream`, in which inbounds and outbounds are alike.
// Returns nullopt if the stream has other masks that need the client.
Proxy HysteriaProxy(std::string_view auth, const json::value& stream, const ClientTls& tls);

}  // namespace subscription::clash
