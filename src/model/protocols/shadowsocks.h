// The methods and keys of Shadowsocks inbounds and their clients. A 2022 method needs keys of a fixed length;
// the older methods accept any non-empty password.
#pragma once

#include <cstddef>
#include <string_view>

#include "model/inbounds/document.h"

// Returns the key length of a 2022 method, and 0 for any other method. Ignores the case of the name.
std::size_t Shadowsocks2022KeyBytes(std::string_view method);

// Whether this is a 2022 method that doesn't support multiple users. Ignores the case of the name.
bool Shadowsocks2022NoMultiUser(std::string_view method);

// Whether the key has the length that a 2022 method needs. It is decoded first if it is valid Base64.
bool ValidShadowsocks2022Key(std::string_view method, std::string_view key);

// Returns a Base64 key for a 2022 method, and a password for any other.
std::string RandomShadowsocksClientKey(std::string_view method);

// Whether a client may be stored with this key. Unlike ValidShadowsocks2022Key, requires Base64 for a 2022
// method.
bool ValidShadowsocksClientKey(std::string_view method, std::string_view key);

// Fails if a 2022 method doesn't support multiple users, or if the inbound's own key doesn't fit it. Other
// methods and protocols pass.
Result<void> ValidateShadowsocks2022Inbound(std::string_view protocol, const json::value& settings);

// Whether a running inbound is replaced faster than it takes this many changes of its users. For each single
// one, Shadowsocks 2022 rebuilds its table of all users.
bool IsCheaperToReplace(std::string_view protocol, const json::value& settings, std::size_t changes);

// Generates new keys for the clients whose keys don't fit the inbound's 2022 method. Returns whether there
// were any.
bool NormalizeShadowsocksClientKeys(SettingsDocument& settings);

// Copies the inbound's method into an entry that has none. For a 2022 method, removes the entry's method
// instead.
void ApplyShadowsocksClientMethod(json::object& client, const json::value& settings);
