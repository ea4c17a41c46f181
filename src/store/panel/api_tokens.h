// Keys to the API. A token's text is shown once, when it is made; only its hash is stored.
//
// Any thread may use it. Nothing is cached: a token that was switched off is refused at once.
#pragma once

#include <optional>

#include "model/panel/users.h"
#include "store/writer.h"

namespace store {

class ApiTokens {
 public:
  ApiTokens(db::Database& database, Writer& writer, Clock clock)
      : database_(database), writer_(writer), clock_(std::move(clock)) {}

  // The token with this text, when it may be used now.
  Result<std::optional<ApiToken>> MatchToken(const std::string& text);

  Result<std::vector<ApiTokenView>> List();

  // No scope stands for "admin", an expiry of 0 for never.
  Result<ApiTokenView> Create(const std::string& name, const std::string& scope, UnixMs expiresAt);

  // These refuse a token whose scope is not the one that the caller saw.
  Result<void> DeleteExpectedScope(std::int64_t id, const std::string& expected);
  Result<void> SetEnabledExpectedScope(std::int64_t id, const std::string& expected, bool enabled);

 private:
  db::Database& database_;
  Writer& writer_;
  const Clock clock_;
};

Result<bool> AnyApiTokenEnabled(db::Handle& database);

}  // namespace store
