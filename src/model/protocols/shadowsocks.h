// The methods of Shadowsocks 2022, whose users have keys in place of passwords. Their case does not matter.
#pragma once

#include <cstddef>
#include <string_view>

#include "model/inbounds/document.h"

std::size_t Shadowsocks2022KeyBytes(std::string_view method);  // 0 for every other method
bool Shadowsocks2022NoMultiUser(std::string_view method);

// Base64, or the bytes themselves.
bool ValidShadowsocks2022Key(std::string_view method, std::string_view key);

// The keys of Shadowsocks clients. An inbound with a 2022 method takes keys of a fixed length (see
// model/protocols/shadowsocks.h), any other takes whatever is no empty text.
std::string RandomShadowsocksClientKey(std::string_view method);
bool ValidShadowsocksClientKey(std::string_view method, std::string_view key);

// The method and the inbound's own key.
Result<void> ValidateShadowsocks2022Inbound(std::string_view protocol, const json::value& settings);

// Gives new keys to clients whose keys don't suit the inbound's method. Answers whether there were any.
bool NormalizeShadowsocksClientKeys(SettingsDocument& settings);

// A client to store names its inbound's method, except for the 2022 ones.
void ApplyShadowsocksClientMethod(json::object& client, const json::value& settings);
