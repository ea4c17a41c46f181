// Digests, and the hash of login passwords.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

std::string Sha256(std::string_view bytes);  // 32 bytes
std::string Sha256Hex(std::string_view bytes);  // lower case
std::string Md5Hex(std::string_view bytes);
std::string HmacSha256(std::string_view key, std::string_view bytes);
bool EqualInConstantTime(std::string_view a, std::string_view b);

Result<std::string> HashPassword(std::string_view password);  // bcrypt, cost 10; refuses more than 72 bytes
bool CheckPassword(std::string_view password, const std::string& hash);
