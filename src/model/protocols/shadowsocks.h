// The methods of Shadowsocks 2022, whose users have keys in place of passwords. Their case does not matter.
#pragma once

#include <cstddef>
#include <string_view>

std::size_t Shadowsocks2022KeyBytes(std::string_view method);  // 0 for every other method
bool Shadowsocks2022NoMultiUser(std::string_view method);

// Base64, or the bytes themselves.
bool ValidShadowsocks2022Key(std::string_view method, std::string_view key);
