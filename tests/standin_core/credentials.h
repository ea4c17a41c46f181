// What the core accepts as ids, ciphers and keys, and how it tells users apart.
#pragma once

#include "standin_core/document.h"

namespace standin {

// Returns the clients of an inbound, which WireGuard calls peers.
std::vector<const json::object*> ClientsOf(const json::object& inbound);

// Whether the protocol takes emails that differ only in letter case for the same user.
bool IgnoresCase(std::string_view protocol);

// Returns the email in the form in which the protocol compares it.
std::string UserKey(std::string_view protocol, std::string_view email);

// Accepts a UUID, with or without dashes, and any text of 1 to 30 bytes.
Result<void> CheckId(std::string_view id);

// Whether this is a method of Shadowsocks 2022.
bool Is2022(std::string_view method);

// Accepts the methods of plain Shadowsocks.
Result<void> CheckCipher(std::string_view method);

// Accepts a key in base64 that is long enough for this method of Shadowsocks 2022.
Result<void> Check2022Key(std::string_view method, std::string_view key);

// Decodes a key in hex or base64, whatever its length.
Result<std::string> WireGuardKey(std::string_view text);

// Fails if a key in the settings of a WireGuard inbound or outbound can't be decoded.
Result<void> LoadWireGuard(const json::object& settings);

}  // namespace standin
