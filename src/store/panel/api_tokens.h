// API tokens. A token's text is returned once, when it is created; only its hash is stored.
//
// Thread-safe. Nothing is cached, so a disabled token is refused at once.
#pragma once

#include <optional>

#include "model/panel/users.h"
#include "store/writer.h"

namespace store {

class ApiTokens {
 public:
  ApiTokens(db::Database& database, Writer& writer, Clock clock)
      : database_(database), writer_(writer), clock_(std::move(clock)) {}

  // Returns the token with this text, or nullopt if it is unknown, disabled or expired, or has an unknown
  // scope.
  Result<std::optional<ApiToken>> MatchToken(const std::string& text);

  Result<std::vector<ApiTokenView>> List();

  // Returns the new token with its text. An empty scope means "admin"; an `expiresAt` of 0 means never.
  Result<ApiTokenView> Create(const std::string& name, const std::string& scope, UnixMs expiresAt);

  // Fails unless the token exists and has the scope `expected`.
  Result<void> DeleteExpectedScope(std::int64_t id, const std::string& expected);

  // Fails unless the token exists and has the scope `expected`.
  Result<void> SetEnabledExpectedScope(std::int64_t id, const std::string& expected, bool enabled);

 private:
  db::Database& database_;
  Writer& writer_;
  const Clock clock_;
};

Result<bool> AnyApiTokenEnabled(db::Handle& database);

}  // namespace store
