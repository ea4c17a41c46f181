// Rules about the stream settings of an inbound or outbound: its transport, its security and what they allow.
//
// The functions take parsed JSON, and treat a value that is not an object like an empty object.
#pragma once

#include "base/json/json.h"

// Whether the clients of an inbound may use a TLS flow (Vision), which needs TLS 1.3 or VLESS encryption.
bool InboundCanEnableTlsFlow(std::string_view protocol, const json::value& stream,
                             const json::value& settings);

// Whether an inbound with this stream can have fallbacks, as over TCP with TLS or REALITY.
bool StreamSupportsFallbacks(const json::value& stream);

// Whether the transport runs over UDP, as mKCP does, and XHTTP if it offers nothing but HTTP/3.
bool StreamUsesUdp(const json::value& stream);
bool UsesUdp(std::string_view network, std::string_view security, const std::vector<std::string>& alpn);

// Whether the transport runs over the security. REALITY carries only some.
bool CarriesTransport(std::string_view security, std::string_view network);

// Whether "encryption" or "decryption" is set to something other than "none".
bool VlessEncryptionEnabled(const json::value& settings);

// Maps "xtls-rprx-vision-udp443", which the core's inbounds don't know, to "xtls-rprx-vision". Returns other
// flows unchanged.
std::string_view CoreFlow(std::string_view flow);

// Whether a listener expects the PROXY protocol.
bool AcceptsProxyProtocol(const json::value& stream);

// Fails if an inbound uses XDRIVE, the transport through shared storage, for anything but encrypted VLESS.
Result<void> ValidateXDriveInbound(std::string_view protocol, const json::value& settings,
                                   const json::value& stream);

// Fails if a stream uses XDRIVE and its storage service is unknown or incompletely configured.
Result<void> ValidateXDriveStorage(const json::value& stream);

// Replaces the ALPN of a transport that begins as a request of HTTP/1.1, such as WebSocket, by "http/1.1":
// once the ends agree on anything else, nothing passes. Leaves an empty one as it is.
void KeepUpgradesToHttp1(json::object& stream);

// Removes each "masterKeyLog": the core appends the keys of its connections to whatever file that names.
void DropKeyLogs(json::object& settings);

// Returns the path without "ed" in its query, or "/" if that was all. With it, clients of HTTPUpgrade send
// before the server has answered, and the core often loses that.
std::string WithoutEarlyData(std::string_view path);

// Renames the legacy "sessionPlacement" and "sessionKey" in "xhttpSettings" to "sessionIDPlacement" and
// "sessionIDKey". Returns whether anything changed.
bool LiftXhttpSessionIDKeys(json::object& stream);
