// Digests, and the hash of login passwords.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

struct evp_md_ctx_st;

// Returns the 32 raw bytes.
std::string Sha256(std::string_view bytes);

// Uses lower-case digits.
std::string Sha256Hex(std::string_view bytes);

// The SHA-256 of bytes that come in pieces.
class Sha256Sum {
 public:
  Sha256Sum();
  void Add(std::string_view piece);
  std::string Digest() &&;  // the 32 raw bytes

 private:
  std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> state_;
};

std::string Md5Hex(std::string_view bytes);
std::string HmacSha256(std::string_view key, std::string_view bytes);
bool EqualInConstantTime(std::string_view a, std::string_view b);

// Hashes with bcrypt at cost 10. Fails for a password that is longer than 72 bytes or contains a zero byte.
Result<std::string> HashPassword(std::string_view password);

// Takes as long for a wrong password, whatever it is, as for the right one.
bool CheckPassword(std::string_view password, const std::string& hash);
