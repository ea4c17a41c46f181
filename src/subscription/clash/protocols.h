// The keys that a protocol has in a Clash proxy, whether it comes from an inbound or from a link.
//
// mihomo refuses a whole document for one cipher or key that it can't read. So these functions respell what
// has another spelling, and return nullopt for the rest.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "model/stream/client_tls.h"

namespace subscription::clash {

// The keys of one proxy, or nullopt if Clash can't express it.
using Proxy = std::optional<json::object>;

Proxy VlessProxy(std::string_view id, std::string_view flow, std::string_view encryption);
Proxy VmessProxy(std::string_view id, std::string_view cipher);
Proxy TrojanProxy(std::string_view password);

// For a 2022 method, `password` is one key or several joined with ":".
Proxy ShadowsocksProxy(std::string_view method, std::string_view password);

// Keys are in hex or base64; only the private key is required.
struct WireguardKeys {
  std::string_view Private;
  std::string_view ServerPublic;
  std::string_view PreShared;
};

// `addresses` may have prefix lengths. The last one of each family counts, and one is required.
Proxy WireguardProxy(const WireguardKeys& keys, const std::vector<std::string>& addresses);

bool IsPort(std::int64_t number);

// Adds "server" and "port". An IPv6 address loses its brackets.
Proxy WithServer(Proxy proxy, std::string_view address, std::int64_t port);

// The proxy of Hysteria. Takes obfuscation and port hopping from the masks of `stream`, in which inbounds and
// outbounds are alike. Returns nullopt if the stream has other masks that need the client.
Proxy HysteriaProxy(std::string_view auth, const json::value& stream, const ClientTls& tls);

}  // namespace subscription::clash
