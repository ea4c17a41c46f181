/*
 * Computes digests with OpenSSL and password hashes with crypt. SHA-256 is available in one call
 * or, through Sha256Sum, in pieces, with a context that lives from the constructor to Digest.
 * HashPassword makes a salted hash; CheckPassword hashes again with the setting that the stored
 * hash carries and compares the two.
 */
#include "base/encoding/hash.h"

#include <crypt.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"

namespace {

constexpr std::size_t longestPassword = 72;  // bcrypt ignores what follows

// bcrypt would also stop at a zero byte.
bool isHashable(std::string_view password) {
  return password.size() <= longestPassword && !password.contains('\0');
}

// Returns "" on failure, which crypt_r reports as null or as a string that begins with '*'.
// `setting` may be a new salt or a whole hash, as the cost and salt stand at its front.
std::string crypt(std::string_view password, const std::string& setting) {
  // Kept off the stack for its size. make_unique also zeroes it, which crypt_r needs before the
  // first use.
  const auto work = std::make_unique<crypt_data>();  // 32 KB
  const char* hash = crypt_r(std::string(password).c_str(), setting.c_str(), work.get());
  return hash && hash[0] != '*' ? hash : "";
}

}  // namespace

std::string Sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(BytesOf(bytes), bytes.size(), BytesOf(digest));
  return digest;
}

std::string Sha256Hex(std::string_view bytes) { return HexEncode(Sha256(bytes)); }

Sha256Sum::Sha256Sum() : state_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  EVP_DigestInit_ex(state_.get(), EVP_sha256(), nullptr);
}

void Sha256Sum::Add(std::string_view piece) { EVP_DigestUpdate(state_.get(), piece.data(), piece.size()); }

// Finishing uses up the context, so this can only be called on an rvalue, as in
// std::move(sum).Digest().
std::string Sha256Sum::Digest() && {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  EVP_DigestFinal_ex(state_.get(), BytesOf(digest), nullptr);
  return digest;
}

std::string Md5Hex(std::string_view bytes) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned int size = 0;
  EVP_Digest(bytes.data(), bytes.size(), digest, &size, EVP_md5(), nullptr);
  return HexEncode({reinterpret_cast<char*>(digest), size});
}

std::string HmacSha256(std::string_view key, std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), BytesOf(bytes), bytes.size(), BytesOf(digest),
       nullptr);
  return digest;
}

bool EqualInConstantTime(std::string_view a, std::string_view b) {
  // CRYPTO_memcmp reads the same number of bytes from both, so the sizes must be equal first.
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

Result<std::string> HashPassword(std::string_view password) {
  // Tested apart from isHashable to get its own message; after it, isHashable can only fail for
  // the length.
  if (password.contains('\0')) return Fail("password holds a zero byte");
  if (!isHashable(password)) return Fail("password is longer than {} bytes", longestPassword);
  char setting[CRYPT_GENSALT_OUTPUT_SIZE];
  // With null and 0 for the random bytes, the library gets them from the system.
  if (!crypt_gensalt_rn("$2a$", 10, nullptr, 0, setting, sizeof setting))
    return Fail("no salt for the password hash");
  std::string hash = crypt(password, setting);
  if (hash.empty()) return Fail("the password can't be hashed");
  return hash;
}

bool CheckPassword(std::string_view password, const std::string& hash) {
  if (!hash.starts_with("$2")) return false;
  // Also hashes what can't be the password, so that the time doesn't tell that there is a hash.
  const std::string found = crypt(password.substr(0, longestPassword), hash);
  // A password of 73 bytes whose first 72 are right gives the right hash after the cut, so
  // isHashable must still refuse it.
  return isHashable(password) && !found.empty() && EqualInConstantTime(found, hash);
}
