// Digests, and the hash of login passwords.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// Returns the 32 raw bytes.
std::string Sha256(std::string_view bytes);

// Uses lower-case digits.
std::string Sha256Hex(std::string_view bytes);

std::string Md5Hex(std::string_view bytes);
std::string HmacSha256(std::string_view key, std::string_view bytes);
bool EqualInConstantTime(std::string_view a, std::string_view b);

// Hashes with bcrypt at cost 10. Fails for a password that is longer than 72 bytes or contains a zero byte.
Result<std::string> HashPassword(std::string_view password);

// Takes as long for a wrong password, whatever it is, as for the right one.
bool CheckPassword(std::string_view password, const std::string& hash);
