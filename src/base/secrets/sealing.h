// Secrets at rest: texts encrypted with a key that the operator keeps outside the database.
//
// An encrypted ("sealed") value names its key, and decrypts only for the place that it was encrypted for.
// Without a key, values stay plain text; plain and encrypted values may coexist. Thread-safe.
#pragma once

#include <map>
#include <string>

#include "base/process/environment.h"

class Codec {
 public:
  // Encryption is disabled.
  Codec() = default;

  // `keys` maps key ids to keys of 32 bytes. `activeKey` is the id of the key that encrypts.
  Codec(std::string activeKey, std::map<std::string, std::string> keys)
      : active_(std::move(activeKey)), keys_(std::move(keys)) {}

  // From NODE_TOKEN_ENCRYPTION, TOLVI_NODE_TOKEN_KEY and TOLVI_NODE_TOKEN_KEY_FILE.
  static Result<Codec> FromEnvironment(const Environment& environment);

  bool Enabled() const { return !active_.empty(); }
  static bool IsEncrypted(std::string_view value);
  bool EncryptedWithActive(std::string_view value) const;

  // `place` names where the value is stored, such as "settings/warp". Returns the value unchanged if
  // encryption is disabled, or if the value is empty or already validly encrypted for this place.
  Result<std::string> EncryptBound(std::string_view place, const std::string& value) const;

  // Returns a plain value unchanged. Fails if the key is missing or `place` is not the one it was encrypted
  // for.
  Result<std::string> DecryptBound(std::string_view place, const std::string& value) const;

  // EncryptBound for the API token of a node.
  Result<std::string> Encrypt(std::int64_t nodeId, const std::string& token) const;

  // DecryptBound for the API token of a node.
  Result<std::string> Decrypt(std::int64_t nodeId, const std::string& stored) const;

 private:
  std::string active_;
  std::map<std::string, std::string> keys_;
};
