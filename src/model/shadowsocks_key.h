// The keys of the Shadowsocks methods of 2022, which have a fixed length. Letter case of a method's name does
// not matter.
#pragma once

#include <string>
#include <string_view>

int Shadowsocks2022KeyBytes(std::string_view method);  // 0 for every other method
bool Shadowsocks2022NoMultiUser(std::string_view method);  // such an inbound serves one client only

// In base64, or as it is when it isn't base64.
bool ValidShadowsocks2022Key(std::string_view method, std::string_view key);
std::string NewShadowsocks2022Key(std::string_view method);
