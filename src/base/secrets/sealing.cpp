/*
 * Encrypts values into texts such as "enc:v1:2026:...", where 2026 is the key's id and the rest is
 * nonce, ciphertext and tag in base64, and decrypts them. FromEnvironment builds a Codec from a
 * single key or a key file. Encrypt and Decrypt turn a node id into a place and go through
 * EncryptBound and DecryptBound, which pick the key and call seal and open. New values get the
 * active key, but old ones need the key that they name, so a replaced key has to stay in the key
 * file while values still use it.
 */
#include "base/secrets/sealing.h"

#include <openssl/evp.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/json/json.h"
#include "base/random.h"
#include "base/text/text.h"

namespace {

// Shorter than the scheme, so that an enabled Codec refuses a value of an unknown scheme instead
// of taking it for plain text.
constexpr std::string_view sealed = "enc:";
constexpr std::string_view scheme = "enc:v1:";
constexpr std::size_t keySize = 32;
constexpr std::size_t nonceSize = 12;
constexpr std::size_t tagSize = 16;

using Cipher = Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

// AES-256-GCM. Returns the nonce, the ciphertext and the tag, concatenated.
Result<std::string> seal(std::string_view key, std::string_view place, std::string_view text) {
  // GCM must not see a nonce twice under one key. The same text therefore encrypts differently
  // each time.
  std::string nonce = RandomBytes(nonceSize);
  std::string encrypted(text.size(), '\0');
  std::string tag(tagSize, '\0');
  const Cipher cipher(EVP_CIPHER_CTX_new());
  int size = 0;
  // The order is fixed: key and nonce, then the place, then the text, and the tag after the final
  // step. The place has no output buffer because it is only authenticated, not stored.
  const bool done =
      EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, BytesOf(key), BytesOf(nonce)) &&
      EVP_EncryptUpdate(cipher.get(), nullptr, &size, BytesOf(place), static_cast<int>(place.size())) &&
      EVP_EncryptUpdate(cipher.get(), BytesOf(encrypted), &size, BytesOf(text),
                        static_cast<int>(text.size())) &&
      EVP_EncryptFinal_ex(cipher.get(), BytesOf(encrypted) + size, &size) &&
      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagSize, tag.data());
  if (!done) return Fail("nodetoken: encryption failed");
  return nonce + encrypted + tag;
}

// `bytes` must hold at least a nonce, which DecryptBound checks before the call. If just the tag
// follows the nonce, the text is empty.
Result<std::string> open(std::string_view key, std::string_view place, std::string_view bytes) {
  const std::string_view nonce = bytes.substr(0, nonceSize);
  bytes.remove_prefix(nonceSize);
  if (bytes.size() < tagSize) return Fail("message too short");
  std::string tag(bytes.substr(bytes.size() - tagSize));
  bytes.remove_suffix(tagSize);
  std::string text(bytes.size(), '\0');
  const Cipher cipher(EVP_CIPHER_CTX_new());
  int size = 0;
  // The tag must be set before the final step, which compares it. Until then the decrypted text is
  // unproven, so it is returned only if the whole chain succeeds.
  const bool done =
      EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, BytesOf(key), BytesOf(nonce)) &&
      EVP_DecryptUpdate(cipher.get(), nullptr, &size, BytesOf(place), static_cast<int>(place.size())) &&
      EVP_DecryptUpdate(cipher.get(), BytesOf(text), &size, BytesOf(bytes), static_cast<int>(bytes.size())) &&
      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag.data()) &&
      EVP_DecryptFinal_ex(cipher.get(), BytesOf(text) + size, &size) > 0;
  if (!done) return Fail("wrong key, or sealed for another place");
  return text;
}

Result<std::string> readKey(std::string_view id, std::string_view text) {
  std::string key = TRY(Base64Decode(Trim(text)));
  // OpenSSL gets only a pointer and reads 32 bytes from it, whatever the string's size.
  if (key.size() != keySize)
    return Fail("key {} has {} bytes instead of {}", Quoted(id), key.size(), keySize);
  // DecryptBound ends the id at the first colon, and an empty active id would mean that encryption
  // is disabled.
  if (id.empty() || id.contains(':')) return Fail("key id {} is empty or holds a colon", Quoted(id));
  return key;
}

// {"active": "2026", "keys": {"2025": "...", "2026": "..."}}
Result<Codec> readKeyFile(const std::string& path) {
  const json::value document = TRY(ParseJson(TRY(ReadFile(path))));
  std::string active(FindText(document, "active"));
  std::map<std::string, std::string> keys;
  if (const json::object* members = FindObject(document, "keys")) {
    for (const auto& [id, key] : *members) {
      if (!key.is_string()) return Fail("key {} is not a text", Quoted(id));
      keys[id] = TRY(readKey(id, key.get_string()));
    }
  }
  if (!keys.contains(active)) return Fail("the key file holds no key {}", Quoted(active));
  return Codec(std::move(active), std::move(keys));
}

// Values carry the id "default", so a key file that replaces the single key must list it under
// that id to keep them readable.
Result<Codec> withOneKey(std::string_view key) {
  const auto bytes = TRY(readKey("default", key));
  return Codec("default", {{"default", bytes}});
}

// Tokens are bound to this text: if its format changes, those already stored no longer decrypt.
std::string placeOfToken(std::int64_t nodeId) { return fmt::format("nodes/api_token/{}", nodeId); }

}  // namespace

Result<Codec> Codec::FromEnvironment(const Environment& environment) {
  const std::string mode = Trim(environment.Get("NODE_TOKEN_ENCRYPTION"));
  if (mode.empty() || mode == "off") return Codec();
  if (mode != "migration" && mode != "required")
    return Fail("unknown mode {} in NODE_TOKEN_ENCRYPTION", Quoted(mode));
  const std::string file = environment.Get("TOLVI_NODE_TOKEN_KEY_FILE");
  const std::string key = environment.Get("TOLVI_NODE_TOKEN_KEY");
  if (file.empty() && key.empty()) return Fail("NODE_TOKEN_ENCRYPTION is {} but there is no key", mode);
  // The file wins if both variables are set.
  if (file.empty()) return Wrap(withOneKey(key), "TOLVI_NODE_TOKEN_KEY");
  return Wrap(readKeyFile(file), "TOLVI_NODE_TOKEN_KEY_FILE");
}

bool Codec::IsEncrypted(std::string_view value) { return value.starts_with(sealed); }

bool Codec::EncryptedWithActive(std::string_view value) const {
  // The closing colon keeps the active key "2025" from claiming values of a key "20251".
  return Enabled() && value.starts_with(fmt::format("{}{}:", scheme, active_));
}

Result<std::string> Codec::EncryptBound(std::string_view place, const std::string& value) const {
  if (!Enabled() || value.empty()) return value;
  // A second encryption would hide the first, so an encrypted value is kept as it is, even under a
  // key that is no longer active, once a trial decryption succeeds.
  if (IsEncrypted(value)) {
    TRY(Wrap(DecryptBound(place, value), "nodetoken: refusing to store undecryptable ciphertext"));
    return value;
  }
  const auto key = keys_.find(active_);
  if (key == keys_.end()) return Fail("nodetoken: no active key {}", Quoted(active_));
  const std::string bytes = TRY(seal(key->second, place, value));
  return fmt::format("{}{}:{}", scheme, active_, Base64Encode(bytes, Base64::UrlUnpadded));
}

Result<std::string> Codec::DecryptBound(std::string_view place, const std::string& value) const {
  if (!IsEncrypted(value)) return value;
  if (!value.starts_with(scheme)) {
    // Without a key, this is a plain text that merely begins with "enc:".
    if (!Enabled()) return value;
    return Fail("nodetoken: unsupported ciphertext scheme in {}", Quoted(value.substr(0, 12)));
  }
  if (!Enabled()) return Fail("nodetoken: encrypted token encountered but encryption is disabled (no key)");
  // In "enc:v1:2026:AbC" the search starts at 7 and finds the colon at 11; the id is the four
  // characters between.
  const std::size_t end = value.find(':', scheme.size());
  if (end == value.npos || end == scheme.size())
    return Fail("nodetoken: malformed ciphertext (missing key id)");
  const std::string id = value.substr(scheme.size(), end - scheme.size());
  const auto key = keys_.find(id);
  if (key == keys_.end()) return Fail("nodetoken: no key {} in keyring to decrypt token", Quoted(id));
  auto bytes = TRY(Wrap(Base64Decode(std::string_view(value).substr(end + 1), Base64::UrlUnpadded),
                        "nodetoken: base64 decode"));
  if (bytes.size() < nonceSize) return Fail("nodetoken: ciphertext too short");
  return Wrap(open(key->second, place, bytes), "nodetoken: authentication failed");
}

Result<std::string> Codec::Encrypt(std::int64_t nodeId, const std::string& token) const {
  return EncryptBound(placeOfToken(nodeId), token);
}

Result<std::string> Codec::Decrypt(std::int64_t nodeId, const std::string& stored) const {
  return Wrap(DecryptBound(placeOfToken(nodeId), stored), "nodetoken: node {}", nodeId);
}
