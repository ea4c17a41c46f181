// The keys of Shadowsocks clients. An inbound with a 2022 method takes keys of a fixed length (see
// model/protocols/shadowsocks.h), any other takes whatever is no empty text.
#pragma once

#include "model/inbounds/document.h"

std::string RandomShadowsocksClientKey(std::string_view method);
bool ValidShadowsocksClientKey(std::string_view method, std::string_view key);

// The method and the inbound's own key.
Result<void> ValidateShadowsocks2022Inbound(std::string_view protocol, const json::value& settings);

// Gives new keys to clients whose keys don't suit the inbound's method. Answers whether there were any.
bool NormalizeShadowsocksClientKeys(SettingsDocument& settings);

// A client to store names its inbound's method, except for the 2022 ones.
void ApplyShadowsocksClientMethod(json::object& client, const json::value& settings);
