// Secrets at rest: texts encrypted with a key that the operator keeps outside the database.
//
// A sealed text says which key opens it, and opens only at the place it was sealed for. Without a key
// everything stays plain; plain and sealed texts may stand side by side. Any thread may use it.
#pragma once

#include <map>
#include <string>

#include "base/environment.h"

class Codec {
 public:
  Codec() = default;  // off
  Codec(std::string activeKey, std::map<std::string, std::string> keys)
      : active_(std::move(activeKey)), keys_(std::move(keys)) {}  // 32 bytes each

  // From NODE_TOKEN_ENCRYPTION, TOLVI_NODE_TOKEN_KEY and TOLVI_NODE_TOKEN_KEY_FILE.
  static Result<Codec> FromEnvironment(const Environment& environment);

  bool Enabled() const { return !active_.empty(); }
  static bool IsEncrypted(std::string_view value);
  bool EncryptedWithActive(std::string_view value) const;

  // `place` names where the value is stored, such as "settings/warp".
  Result<std::string> EncryptBound(std::string_view place, const std::string& value) const;
  Result<std::string> DecryptBound(std::string_view place, const std::string& value) const;

  // The API token of a node.
  Result<std::string> Encrypt(std::int64_t nodeId, const std::string& token) const;
  Result<std::string> Decrypt(std::int64_t nodeId, const std::string& stored) const;

 private:
  std::string active_;
  std::map<std::string, std::string> keys_;
};
