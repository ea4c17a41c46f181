// What clients are told about an inbound's stream, in share links and in whole configurations alike.
//
// A member that is missing or has the wrong type counts as empty, and so does a null pointer.
#pragma once

#include "base/json/json.h"

// Returns the value of `key` at any depth, or null. An object's own members come before those inside them.
const json::value* SearchKey(const json::value* root, std::string_view key);

// Returns the "Host" of a "headers" object, ignoring the case of the name; of a list, its first element.
std::string_view SearchHost(const json::value* headers);

// Returns the "host" in the settings of a transport on HTTP, or else the one among its "headers".
std::string_view TransportHost(const json::value& settings);

// Whether a header of the TCP transport can be spoken by apps that know it only as Shadowsocks' plugin for
// obfuscation, which always requests "/".
bool FitsObfsPlugin(const json::value& header);

// Whether the transport begins as a request of HTTP/1.1.
bool IsUpgrade(std::string_view network);

// Whether the transport is HTTP, so that a CDN or a web server can stand before the inbound.
bool IsHttp(std::string_view network);

// Whether the text is the value that the core assumes for this XHTTP option anyway.
bool IsXhttpDefault(std::string_view option, std::string_view text);

// A browser whose TLS handshake the core can imitate.
struct Fingerprint {
  std::string_view Name;  // "chrome"
  bool HasTls13 = true;
  bool IsCommon = true;  // all apps know it; mihomo connects without TLS, or not at all, with any other
};

std::span<const Fingerprint> Fingerprints();

// Returns null for an unknown one.
const Fingerprint* FindFingerprint(std::string_view name);
bool IsCommonFingerprint(std::string_view name);

// Returns "chrome" in place of a fingerprint that can't do TLS 1.3, and others unchanged. REALITY, flows and
// ECH work only with TLS 1.3.
std::string Tls13Fingerprint(std::string_view name);

// Converts SHA-256 pins in hex, with or without colons, or in base64 to 64 lower-case hex digits each.
// Anything else is only trimmed.
std::vector<std::string> PinsInHex(std::vector<std::string> pins);

// Returns the REALITY spider path of one client: stable for `clientKey`, and with the query of `configured`.
// Random if both are empty.
std::string DeriveSpiderX(std::string_view configured, std::string_view clientKey);

// Returns the range for port hopping, from a "udphop" mask or else from the legacy QUIC parameter, or "".
std::string HysteriaHopPorts(const json::value& stream);

// Returns the settings of the first Salamander mask that has a password, or null.
const json::object* FindSalamander(const json::value& stream);

struct PacketSize {
  std::int64_t Min = 0;
  std::int64_t Max = 0;
};

// Parses the "packetSize" of a Salamander mask, such as "100-1200". Returns nullopt unless
// 0 < Min <= Max <= 2048.
std::optional<PacketSize> ParseHysteriaPacketSize(std::string_view text);

// Gives each "fragment" mask the "length" and "delay" that older clients need, from the last of its "lengths"
// and "delays".
json::value WithLegacyFragmentRanges(json::value finalmask);

// Removes the "filter" masks, and a list of masks that is empty afterwards.
void DropServerOnlyFinalMasks(json::object& finalmask);
